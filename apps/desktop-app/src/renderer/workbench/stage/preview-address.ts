/** Local host names in the form that `URL` returns. */
const LOCAL_HOSTS = new Set(['localhost', '127.0.0.1', '0.0.0.0', '[::1]']);

export function isLocalhostUrl(address: string): boolean {
  const url = URL.parse(address);
  return url !== null && /^https?:$/.test(url.protocol) && LOCAL_HOSTS.has(url.hostname);
}

/** Replaces `0.0.0.0`: servers that listen on all interfaces print it, but no browser can open it. */
export function normalizePreviewUrl(address: string): string {
  const url = URL.parse(address);
  if (url?.hostname !== '0.0.0.0') return address;
  url.hostname = '127.0.0.1';
  return url.href;
}

export function previewHostLabel(address: string): string {
  return URL.parse(address)?.host || address;
}
