import { fileURLToPath } from 'node:url';

/** Origin from which a view loads local files. Nothing listens there: the shell itself answers. */
export const FILE_ORIGIN = 'http://localhost:24317';

/** Hosts whose servers the browser also reaches as `localhost`. */
const LOOPBACK_HOSTS = ['127.0.0.1', '0.0.0.0', '[::1]'];

/**
 * Translates between the URLs that the app uses and those that the browser loads. Local servers are loaded from
 * `localhost`: with any other host, their cookies would not work inside the window's page.
 */
export interface ViewAddresses {
  toBrowser(url: string): string;
  /** Restores the host that was last used for the server. */
  toApp(url: string): string;
}

/** With `runsApart`, keeps hosts such as 127.0.0.1, which the browser treats as a different site from `localhost`. */
export function createViewAddresses(runsApart: boolean): ViewAddresses {
  const hostOfPort = new Map<string, string>();

  return {
    toBrowser(url) {
      if (!URL.canParse(url)) return url;
      const address = new URL(url);
      if (address.protocol === 'file:') return `${FILE_ORIGIN}${address.pathname}${address.hash}`;
      const isTranslated = !runsApart && address.protocol === 'http:';
      if (!isTranslated || !LOOPBACK_HOSTS.includes(address.hostname)) return url;
      hostOfPort.set(address.port, address.hostname);
      address.hostname = 'localhost';
      return address.href;
    },
    toApp(url) {
      if (!URL.canParse(url)) return url;
      const address = new URL(url);
      if (leadsToFile(url)) return `file://${address.pathname}${address.hash}`;
      const host = hostOfPort.get(address.port);
      if (!host || address.protocol !== 'http:' || address.hostname !== 'localhost') return url;
      address.hostname = host;
      return address.href;
    },
  };
}

export function leadsToFile(browserUrl: string): boolean {
  return URL.canParse(browserUrl) && new URL(browserUrl).origin === FILE_ORIGIN;
}

/** Returns the path of the file behind a URL of `FILE_ORIGIN`. */
export function fileOf(url: string): string {
  return fileURLToPath(`file://${new URL(url).pathname}`);
}
