import { fileURLToPath } from 'node:url';

/** Where the browser finds the files that a view shows. Nobody listens there: the shell answers. */
export const FILE_ORIGIN = 'http://localhost:24317';

/** What the browser would reach under the name of this computer as well. */
const LOOPBACK_HOSTS = ['127.0.0.1', '0.0.0.0', '[::1]'];

/**
 * Translates between the addresses that the app uses and those that the browser loads. Servers of this computer
 * are loaded by its name, the only one under which their cookies work beside the window's page.
 */
export interface ViewAddresses {
  toBrowser(url: string): string;
  /** Names each server the way it was named last. */
  toApp(url: string): string;
}

/** Pages that run apart keep their numbers instead: to the browser, that is another site. */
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

/** The path of the file behind an address of `FILE_ORIGIN`. */
export function fileOf(url: string): string {
  return fileURLToPath(`file://${new URL(url).pathname}`);
}
