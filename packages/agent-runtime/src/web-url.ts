const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** The address when it leads to a page on the web; nothing for any other text. */
export function parseWebUrl(text: string): URL | undefined {
  const url = URL.canParse(text) ? new URL(text) : undefined;
  return url && ['http:', 'https:'].includes(url.protocol) ? url : undefined;
}

/** Whether nobody on the way can read or change what is sent: the connection is encrypted, or stays on this computer. */
export function isProtectedUrl(text: string): boolean {
  const { protocol, hostname } = parseWebUrl(text) ?? {};
  return protocol === 'https:' || (hostname !== undefined && LOOPBACK_HOSTS.includes(hostname));
}
