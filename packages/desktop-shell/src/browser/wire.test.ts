import { expect, it } from 'vitest';
import { createWire } from './wire';

it('does not split a large text in the middle of a character', () => {
  const wire = createWire({ encode: () => '', decode: () => new Uint8Array() });
  const text = '🙂'.repeat(5 * 1024 * 1024);
  // In one of the two messages, the cut would fall between the halves of a character.
  for (const message of [{ text }, { text: ` ${text}` }]) {
    const pieces = wire.pack(message);
    expect(pieces.map((piece) => /[\ud800-\udbff]$/.test(piece))).toEqual([false, false]);
    expect(pieces.map((piece) => wire.unpack(piece))).toEqual([undefined, message]);
  }
});
