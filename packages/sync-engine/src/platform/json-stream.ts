import { StringDecoder } from 'node:string_decoder';
import { createPacer } from '../main-thread';

const [QUOTE, BACKSLASH, OPEN_BRACKET, CLOSE_BRACKET, OPEN_BRACE, CLOSE_BRACE] = [
  34, 92, 91, 93, 123, 125,
] as const;
/** The answer is level 1, and a list in it level 2. */
const LIST_LEVEL = 2;
const BATCH_LENGTH = 48 * 1024;

/**
 * Gives the records that an answer lists under `member`. They are parsed in batches as they come in: a long list all at
 * once would hold the main thread.
 */
export async function readRecordList<T>(chunks: AsyncIterable<Uint8Array>, member: string): Promise<T[]> {
  const decoder = new StringDecoder(); // much faster than a TextDecoder
  const pacer = createPacer();
  const batches: T[][] = [];
  let frame = ''; // the answer with the number of a batch in the place of its records
  let batch: string | undefined; // the records of the batch that is coming in
  let level = 0;
  let isList = false;
  let isInText = false;
  let backslashes = 0; // right before the next character

  for await (const chunk of chunks) {
    read(decoder.write(Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength)));
    if (pacer.isPauseDue()) await pacer.pause();
  }
  const numbers = (JSON.parse(frame) as Record<string, number[] | undefined>)[member] ?? [];
  return numbers.flatMap((number) => batches[number] ?? []);

  function read(text: string) {
    let start = 0; // of what is neither in the frame nor in a batch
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

  /** Gives the place of the quote that ends the text, or of the last character. */
  function skipText(text: string, from: number): number {
    const quote = text.indexOf('"', from);
    const end = quote === -1 ? text.length : quote;
    let plainEnd = end;
    while (plainEnd > from && text.charCodeAt(plainEnd - 1) === BACKSLASH) plainEnd--;
    backslashes = end - plainEnd + (plainEnd === from ? backslashes : 0);
    if (quote === -1) return end;
    isInText = backslashes % 2 === 1; // such a quote belongs to the text
    backslashes = 0;
    return end;
  }
}
