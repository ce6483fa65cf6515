import { expect, test } from 'vitest';
import { mergeTexts } from './merge-texts';

test.each([
  ['a letter beside what has grown elsewhere', 'A\nB', 'A\nB\nC', 'A!\nB', 'A!\nB\nC'],
  ['the other way round', 'A\nB', 'A!\nB', 'A\nB\nC', 'A!\nB\nC'],
  ['a line above the one that is written on', 'A\nB', 'A\nnew\nB', 'A\nB!', 'A\nnew\nB!'],
  ['a deleted line', 'A\nB\nC', 'A\nB\nC\nD', 'A\nC', 'A\nC\nD'],
  ['the same line changed twice', 'A\nB\nC', 'A\ntheirs\nC', 'A\nmine\nC', 'A\ntheirs\nmine\nC'],
  ['lines that both have added', 'A', 'A\nB\nC', 'A\nB\nD', 'A\nB\nC\nD'],
  ['a text that went out without anybody hearing of it', 'A', 'A\nmi', 'A\nmine', 'A\nmine'],
  ['nothing in common', '', 'theirs', 'mine', 'theirs\nmine'],
  ['nothing new on this side', 'A', 'A\nB', 'A', 'A\nB'],
])('%s', (_, base, theirs, mine, merged) => {
  expect(mergeTexts(base, theirs, mine)).toBe(merged);
});
