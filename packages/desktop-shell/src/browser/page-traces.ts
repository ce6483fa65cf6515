import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PAGE_ORIGIN } from './page-files';
import type { PageTarget } from './page-target';

/** Remembers which origins may have stored data in views, and for which user. The browser lists neither. */
export interface PageTraces {
  /** Call this before a page is shown. */
  note(url: string): void;
  /** See `ShellWindows.setPerson`. Resolves at once if no other user has used the views. */
  setPerson(
    person: string | null,
    getPage: () => Promise<PageTarget>,
    isKept?: (origin: string) => boolean,
  ): Promise<void>;
}

interface Traces {
  person?: string;
  origins: string[];
}

export function openPageTraces(profileDir: string): PageTraces {
  const file = join(profileDir, 'pages.json');
  let traces = readTraces(file);

  /** Replaces the file in one step, so that a crash or a power failure cannot damage it. */
  function save(changed: Traces): void {
    traces = changed;
    mkdirSync(profileDir, { recursive: true }); // the browser may not have created the folder yet
    writeFileSync(`${file}.new`, JSON.stringify(traces), { flush: true });
    renameSync(`${file}.new`, file);
  }

  return {
    note(url) {
      const { origin, protocol } = new URL(url);
      if (!/^https?:$/.test(protocol)) return; // other pages have no storage
      if (traces.origins.includes(origin)) return;
      try {
        save({ ...traces, origins: [...traces.origins, origin] });
      } catch (error) {
        // The page is shown anyway, and the next save includes its origin.
        console.warn('What a page stores may outlast the person who used it:', error);
      }
    },
    async setPerson(person, getPage, isKept = () => false) {
      if (person === traces.person) return;
      if (traces.person !== undefined) {
        const page = await getPage();
        await page.ask('Storage.clearCookies');
        if (person === null) return;
        for (const origin of traces.origins) {
          if (isKept(origin)) continue;
          await page.ask('Storage.clearDataForStorageKey', {
            storageKey: storageKeyOf(origin),
            storageTypes: 'all',
          });
        }
      }
      if (person !== null) save({ person, origins: traces.origins.filter(isKept) });
    },
  };
}

/**
 * Returns the browser's storage key for an origin. For another site, the key also contains the site of the window's
 * page.
 */
function storageKeyOf(origin: string): string {
  const [own, site] = [origin, PAGE_ORIGIN].map((address) => address.replace(/:\d+$/, ''));
  return own === site ? `${origin}/` : `${origin}/^0${site}`;
}

function readTraces(file: string): Traces {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return { origins: [] }; // no page has been shown yet
  }
}
