import { expect, it } from 'vitest';
import { djb2 } from './hash';

it.each([
  ['', '1505'],
  ['abc', 'b885c8b'],
])('hashes %j', (text, hash) => {
  expect(djb2(text)).toBe(hash);
});

it('stays an unsigned 32-bit number for long texts', () => {
  let expected = 5381n;
  const text = '한글😀'.repeat(50);
  for (let index = 0; index < text.length; index += 1) {
    expected = (expected * 33n + BigInt(text.charCodeAt(index))) % 2n ** 32n;
  }
  expect(djb2(text)).toBe(expected.toString(16));
});
