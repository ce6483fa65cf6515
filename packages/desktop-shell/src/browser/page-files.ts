import { readFileSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';
import { contentTypeOf } from './content-types';
import type { WebResponse } from './web-request';

/**
 * Origin of the window's page. Nothing listens on the port: the shell itself answers all requests. The port must never
 * change, or the page would lose its stored data.
 */
export const PAGE_ORIGIN = 'http://localhost:24316';

const DOCUMENT_HEADERS = [
  // Keeps the page and its frames from opening windows, and the frames from navigating the window.
  {
    name: 'Content-Security-Policy',
    value:
      'sandbox allow-downloads allow-forms allow-modals allow-pointer-lock allow-presentation ' +
      'allow-same-origin allow-scripts',
  },
  // Keeps frames from other ports out of the page's process.
  { name: 'Origin-Agent-Cluster', value: '?1' },
];

export function pageAddress(pageFile: string): string {
  return `${PAGE_ORIGIN}/${encodeURIComponent(basename(pageFile))}`;
}

/**
 * Returns a file from the page's folder, or null if there is no such file. Reads synchronously: while the app starts,
 * waiting for another thread would take longer than reading.
 */
export function readPageFile(pageFile: string, url: string): WebResponse | null {
  const folder = dirname(pageFile);
  try {
    const file = join(folder, decodeURIComponent(new URL(url).pathname));
    if (!file.startsWith(folder + sep)) return null;
    const body = readFileSync(file).toString('base64'); // twice as fast as reading the file as base64
    const type = contentTypeOf(file);
    return {
      responseCode: 200,
      responseHeaders: file === pageFile ? [type, ...DOCUMENT_HEADERS] : [type],
      body,
    };
  } catch {
    return null; // the URL is malformed, or the file does not exist
  }
}
