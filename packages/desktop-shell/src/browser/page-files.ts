import { readFile } from 'node:fs/promises';
import { basename, dirname, extname, join, sep } from 'node:path';

/**
 * Where the window's page lives for the browser. Nobody listens on the port: the shell itself answers every request
 * to it. The page keeps its storage only as long as the port stays the same.
 */
export const PAGE_ORIGIN = 'http://localhost:24316';

export interface PageResponse {
  responseCode: number;
  responseHeaders: { name: string; value: string }[];
  /** In Base64. */
  body: string;
}

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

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

/** Answers a request of the page from its own folder; null when there is no such file. */
export async function readPageFile(pageFile: string, url: string): Promise<PageResponse | null> {
  const folder = dirname(pageFile);
  try {
    const file = join(folder, decodeURIComponent(new URL(url).pathname));
    if (!file.startsWith(folder + sep)) return null;
    const body = await readFile(file, 'base64');
    const type = { name: 'Content-Type', value: CONTENT_TYPES[extname(file)] ?? 'application/octet-stream' };
    return {
      responseCode: 200,
      responseHeaders: file === pageFile ? [type, ...DOCUMENT_HEADERS] : [type],
      body,
    };
  } catch {
    return null; // the address is malformed, or the file is not there
  }
}
