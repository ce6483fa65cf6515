import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { contentTypeOf } from '../content-types';
import type { WebResponse } from '../web-request';

/** A film is handed over in parts of this size; the browser asks for the next one in time. */
const PART_BYTES = 4 * 1024 * 1024;

/** Answers with a file, or with the part of it that a "Range" header asks for. Rejects when it cannot be read. */
export async function readLocalFile(file: string, range = ''): Promise<WebResponse> {
  const handle = await open(file, constants.O_RDONLY | constants.O_NONBLOCK); // a pipe would never open
  try {
    const stats = await handle.stat();
    if (!stats.isFile()) throw new Error(`${file} is no file.`);
    const type = contentTypeOf(file);
    const headers = [
      type,
      { name: 'Accept-Ranges', value: 'bytes' },
      { name: 'Cache-Control', value: 'no-store' },
    ];
    const [, from, to] = range.match(/^bytes=(\d+)-(\d*)$/) ?? [];
    if (from === undefined) {
      // The browser makes a player of a film's address, which then asks for the parts.
      const isFilm = /^(video|audio)\//.test(type.value);
      const body = isFilm ? '' : await handle.readFile('base64');
      return { responseCode: 200, responseHeaders: headers, body };
    }
    const start = Number(from);
    const end = Math.min(to ? Number(to) + 1 : stats.size, start + PART_BYTES, stats.size);
    const part = Buffer.alloc(Math.max(0, end - start));
    const { bytesRead } = await handle.read(part, 0, part.length, start);
    const place = { name: 'Content-Range', value: `bytes ${start}-${end - 1}/${stats.size}` };
    return {
      responseCode: 206,
      responseHeaders: [...headers, place],
      body: part.subarray(0, bytesRead).toString('base64'),
    };
  } finally {
    await handle.close();
  }
}
