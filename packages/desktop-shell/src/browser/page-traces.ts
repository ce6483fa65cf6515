import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PAGE_ORIGIN } from './page-files';
import type { PageTarget } from './page-target';

/** Knows where pages in views may have stored something, and for whom: the browser lists neither. */
export interface PageTraces {
  /** A page of that address is about to be shown. */
  note(url: string): void;
  /** See `ShellWindows.setPerson`. Settles at once when nobody else has used the views. */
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

  /** In one step: the app may be killed meanwhile, or the computer lose its power. */
  function save(changed: Traces): void {
    traces = changed;
    mkdirSync(profileDir, { recursive: true }); // the browser may not have made it yet
    writeFileSync(`${file}.new`, JSON.stringify(traces), { flush: true });
    renameSync(`${file}.new`, file);
  }

  return {
    note(url) {
      const { origin, protocol } = new URL(url);
      if (!/^https?:$/.test(protocol)) return; // it has no storage
      if (traces.origins.includes(origin)) return;
      try {
        save({ ...traces, origins: [...traces.origins, origin] });
      } catch (error) {
        // The page is shown all the same, and the next save brings its address too.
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

/** What a site stores in a frame, the browser keeps apart for each site that the window's page can have. */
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
