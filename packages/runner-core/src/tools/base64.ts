/** Decodes standard base64. Throws for damaged text, which `Buffer` would decode without an error. */
export function base64ToBytes(text: string): Uint8Array {
  const padded = text.replace(/[\r\n]/g, '');
  if (padded.length % 4 !== 0 || padded.endsWith('===')) {
    throw new Error('invalid base64: bad length or padding');
  }
  const digits = padded.replace(/={1,2}$/, '');
  const stray = /[^A-Za-z0-9+/]/u.exec(digits);
  if (stray) throw new Error(`invalid base64: unexpected character '${stray[0]}'`);
  return new Uint8Array(Buffer.from(digits, 'base64'));
}
