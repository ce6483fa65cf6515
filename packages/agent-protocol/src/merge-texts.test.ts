/*
 * Checks mergeTexts on small texts, including overlapping edits, where the lines of `theirs` come
 * before those of `mine`.
 */
import { expect, test } from 'vitest';
import { mergeTexts } from './merge-texts';

// The columns are title, base, theirs, mine and result. When both sides add lines below 'A', both
// changes cover the empty range from 1 to 1, so the whole texts are united: the shared 'A' and 'B'
// appear once, then 'C' and 'D'.
test.each([
  ['merges an edited line with a line added below', 'A\nB', 'A\nB\nC', 'A!\nB', 'A!\nB\nC'],
  ['merges a line added below with an edited line', 'A\nB', 'A!\nB', 'A\nB\nC', 'A!\nB\nC'],
  ['merges a new line with an edit of the line below', 'A\nB', 'A\nnew\nB', 'A\nB!', 'A\nnew\nB!'],
  ['merges a deleted line with a line added below', 'A\nB\nC', 'A\nB\nC\nD', 'A\nC', 'A\nC\nD'],
  [
    'keeps both versions of a line that both sides changed',
    'A\nB\nC',
    'A\ntheirs\nC',
    'A\nmine\nC',
    'A\ntheirs\nmine\nC',
  ],
  ['keeps the lines that both sides added', 'A', 'A\nB\nC', 'A\nB\nD', 'A\nB\nC\nD'],
  ['does not repeat text that the other side already has', 'A', 'A\nmi', 'A\nmine', 'A\nmine'],
  ['keeps both texts if they have nothing in common', '', 'theirs', 'mine', 'theirs\nmine'],
  ['takes the other text if this side has not changed', 'A', 'A\nB', 'A', 'A\nB'],
])('%s', (_, base, theirs, mine, merged) => {
  expect(mergeTexts(base, theirs, mine)).toBe(merged);
});
