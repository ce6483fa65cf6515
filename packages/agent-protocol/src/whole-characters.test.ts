/*
 * Checks that both functions cut at a character boundary, and that the ellipsis of `shortenText`
 * counts towards the limit.
 */
import { expect, test } from 'vitest';
import { cutText, shortenText } from './whole-characters';

test.each([
  ['abcd', 4, 'abcd', 'abcd'],
  ['abcde', 4, 'abcd', 'abc…'],
  ['ab😀cd', 3, 'ab', 'ab…'],
  ['a👩‍🚀b', 5, 'a', 'a…'],
  ['한국어 글자', 3, '한국어', '한국…'],
])('cuts %j to at most %i code units', (text, max, cut, shortened) => {
  expect([cutText(text, max), shortenText(text, max)]).toEqual([cut, shortened]);
});
