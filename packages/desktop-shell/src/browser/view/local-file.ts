import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { contentTypeOf } from '../content-types';
import type { WebResponse } from '../web-request';

/** Limit for one part of a video or audio file. The browser requests the next part in time. */
const PART_BYTES = 4 * 1024 * 1024;

/** Returns a file, or the part that a "Range" header requests. Rejects if the file cannot be read. */
export async function readLocalFile(file: string, range = ''): Promise<WebResponse> {
  // Without `O_NONBLOCK`, opening a pipe would block.
  const handle = await open(file, constants.O_RDONLY | constants.O_NONBLOCK);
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
      // For video and audio, the browser shows a player, which then requests the parts.
      const isMedia = /^(video|audio)\//.test(type.value);
      const body = isMedia ? '' : await handle.readFile('base64');
      return { responseCode: 200, responseHeaders: headers, body };
    }
    const start = Number(from);
    const end = Math.min(to ? Number(to) + 1 : stats.size, start + PART_BYTES, stats.size);
    const part = Buffer.alloc(Math.max(0, end - start));
    const { bytesRead } = await handle.read(part, 0, part.length, start);
    const contentRange = { name: 'Content-Range', value: `bytes ${start}-${end - 1}/${stats.size}` };
    return {
      responseCode: 206,
      responseHeaders: [...headers, contentRange],
      body: part.subarray(0, bytesRead).toString('base64'),
    };
  } finally {
    await handle.close();
  }
}
