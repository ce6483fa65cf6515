import { expect, it } from 'vitest';
import { base64ByteLength, mergeRestoredAttachments } from './attachment-utils';

it.each(['', 'a', 'ab', 'abc', 'abcd'])('computes the length of %j from its Base64 text', (text) => {
  expect(base64ByteLength(btoa(text))).toBe(text.length);
});

it('puts unsent attachments back in order, without one that was added again', () => {
  const file = (fileName: string, data: string) => ({ fileName, mediaType: 'text/plain', data });
  const sent = [file('a', '1'), file('b', '2'), file('c', '3')];
  const pending = [file('b', '2'), file('c', '4')];
  expect(mergeRestoredAttachments(sent, pending)).toEqual([sent[0], sent[2], ...pending]);
});
