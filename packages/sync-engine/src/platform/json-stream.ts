import { StringDecoder } from 'node:string_decoder';
import { createPacer } from '../main-thread';

const [QUOTE, BACKSLASH, OPEN_BRACKET, CLOSE_BRACKET, OPEN_BRACE, CLOSE_BRACE] = [
  34, 92, 91, 93, 123, 125,
] as const;
/** Nesting depth of a list in the response. The response's outermost object is level 1. */
const LIST_LEVEL = 2;
const BATCH_LENGTH = 48 * 1024;

/**
 * Returns the records that a JSON response lists under `member`. Parses them in batches as they arrive, because parsing
 * a long list at once would block the main thread.
 */
export async function readRecordList<T>(chunks: AsyncIterable<Uint8Array>, member: string): Promise<T[]> {
  const decoder = new StringDecoder(); // much faster than a TextDecoder
  const pacer = createPacer();
  const batches: T[][] = [];
  let frame = ''; // JSON of the response, with the index of each batch in place of its records
  let batch: string | undefined; // JSON of the records in the current batch
  let level = 0;
  let isList = false;
  let isInText = false;
  let backslashes = 0; // number of backslashes right before the next character

  for await (const chunk of chunks) {
    read(decoder.write(Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength)));
    if (pacer.isPauseDue()) await pacer.pause();
  }
  const numbers = (JSON.parse(frame) as Record<string, number[] | undefined>)[member] ?? [];
  return numbers.flatMap((number) => batches[number] ?? []);

  function read(text: string) {
    let start = 0; // everything before this index is in `frame` or `batch` already
    const endBatch = (end: number) => {
      frame += batches.push(JSON.parse(`[${batch}${text.slice(start, end)}]`)) - 1;
      batch = undefined;
      start = end;
    };
    for (let at = 0; at < text.length; at++) {
      if (isInText) {
        at = skipText(text, at);
        continue;
      }
      const char = text.charCodeAt(at);
      if (char === QUOTE) isInText = true;
      else if (char === OPEN_BRACE || char === OPEN_BRACKET) {
        level += 1;
        if (level === LIST_LEVEL) isList = char === OPEN_BRACKET;
        if (level <= LIST_LEVEL || !isList || batch !== undefined) continue;
        frame += text.slice(start, at);
        start = at;
        batch = '';
      } else if (char === CLOSE_BRACE || char === CLOSE_BRACKET) {
        level -= 1;
        if (batch === undefined) continue;
        if (level < LIST_LEVEL) endBatch(at);
        else if (level === LIST_LEVEL && batch.length + at - start > BATCH_LENGTH) endBatch(at + 1);
      }
    }
    if (batch === undefined) frame += text.slice(start);
    else batch += text.slice(start);
  }

  /** Returns the index of the next quote, or the length of `text` if there is none. */
  function skipText(text: string, from: number): number {
    const quote = text.indexOf('"', from);
    const end = quote === -1 ? text.length : quote;
    let plainEnd = end;
    while (plainEnd > from && text.charCodeAt(plainEnd - 1) === BACKSLASH) plainEnd--;
    backslashes = end - plainEnd + (plainEnd === from ? backslashes : 0);
    if (quote === -1) return end;
    isInText = backslashes % 2 === 1; // an escaped quote does not end the string
    backslashes = 0;
    return end;
  }
}
