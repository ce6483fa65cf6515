const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** Returns the URL if the text is a web address, otherwise undefined. */
export function parseWebUrl(text: string): URL | undefined {
  const url = URL.canParse(text) ? new URL(text) : undefined;
  return url && ['http:', 'https:'].includes(url.protocol) ? url : undefined;
}

/** Whether the connection is protected from others: it is encrypted, or stays on this computer. */
export function isProtectedUrl(text: string): boolean {
  const { protocol, hostname } = parseWebUrl(text) ?? {};
  return protocol === 'https:' || (hostname !== undefined && LOOPBACK_HOSTS.includes(hostname));
}
