import { expect, it } from 'vitest';
import { base64ToBytes } from './base64';

it('decodes every byte value at every padding, with and without line breaks', () => {
  for (const length of [0, 254, 255, 256]) {
    const bytes = Uint8Array.from({ length }, (_, index) => 255 - index);
    const text = Buffer.from(bytes).toString('base64');
    expect(base64ToBytes(text)).toEqual(bytes);
    expect(base64ToBytes(text.replace(/.{76}/g, '$&\r\n'))).toEqual(bytes);
  }
});

it('ignores spare bits after the last byte', () => {
  expect(base64ToBytes('TWF=')).toEqual(base64ToBytes('TWE='));
});

it.each([
  ['TWE', 'invalid base64: bad length or padding'],
  ['T===', 'invalid base64: bad length or padding'],
  ['TWFu TWFu', 'invalid base64: bad length or padding'],
  ['TW u', "invalid base64: unexpected character ' '"],
  ['TW=uTWFu', "invalid base64: unexpected character '='"],
  ['TW-_', "invalid base64: unexpected character '-'"],
])('refuses %j', (text, message) => {
  expect(() => base64ToBytes(text)).toThrow(message);
});
