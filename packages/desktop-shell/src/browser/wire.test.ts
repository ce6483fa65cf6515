import { expect, it } from 'vitest';
import { createWire } from './wire';

it('cuts a large text into whole characters', () => {
  const wire = createWire({ encode: () => '', decode: () => new Uint8Array() });
  const text = '🙂'.repeat(5 * 1024 * 1024);
  // One of the two messages has its cut between the halves of a character.
  for (const message of [{ text }, { text: ` ${text}` }]) {
    const pieces = wire.pack(message);
    expect(pieces.map((piece) => /[\ud800-\udbff]$/.test(piece))).toEqual([false, false]);
    expect(pieces.map((piece) => wire.unpack(piece))).toEqual([undefined, message]);
  }
});
