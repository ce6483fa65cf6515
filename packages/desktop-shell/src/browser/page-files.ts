import { readFileSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';
import { contentTypeOf } from './content-types';
import type { WebResponse } from './web-request';

/**
 * Where the window's page lives for the browser. Nobody listens on the port: the shell itself answers every request
 * to it. The page keeps its storage only as long as the port stays the same.
 */
export const PAGE_ORIGIN = 'http://localhost:24316';

const DOCUMENT_HEADERS = [
  // Everything but new windows and leading the window elsewhere, for the page and the frames inside it.
  {
    name: 'Content-Security-Policy',
    value:
      'sandbox allow-downloads allow-forms allow-modals allow-pointer-lock allow-presentation ' +
      'allow-same-origin allow-scripts',
  },
  // Gives frames of other ports a process of their own.
  { name: 'Origin-Agent-Cluster', value: '?1' },
];

export function pageAddress(pageFile: string): string {
  return `${PAGE_ORIGIN}/${encodeURIComponent(basename(pageFile))}`;
}

/**
 * Answers a request of the page from its own folder; null when there is no such file. While the app starts, another
 * thread would have to wait for its turn longer than the reading takes.
 */
export function readPageFile(pageFile: string, url: string): WebResponse | null {
  const folder = dirname(pageFile);
  try {
    const file = join(folder, decodeURIComponent(new URL(url).pathname));
    if (!file.startsWith(folder + sep)) return null;
    const body = readFileSync(file).toString('base64'); // twice as quick as to read it in base64
    const type = contentTypeOf(file);
    return {
      responseCode: 200,
      responseHeaders: file === pageFile ? [type, ...DOCUMENT_HEADERS] : [type],
      body,
    };
  } catch {
    return null; // the address is malformed, or the file is not there
  }
}
