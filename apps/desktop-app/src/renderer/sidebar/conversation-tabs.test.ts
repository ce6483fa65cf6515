import { expect, test } from 'vitest';
import { closeTab, cycle, EMPTY_TABS, openTab, retainExisting } from './conversation-tabs';

const open = (ids: string, activeId?: string) => ({ openIds: [...ids], activeId });

test('opening a tab activates it, and closing or dropping the active one activates another', () => {
  const abc = ['a', 'b', 'c'].reduce(openTab, EMPTY_TABS);
  expect(abc).toEqual(open('abc', 'c'));
  expect(openTab(abc, 'c')).toBe(abc);
  expect(openTab(abc, 'a')).toEqual(open('abc', 'a'));
  expect(closeTab(abc, 'x')).toBe(abc);
  expect(closeTab(abc, 'a')).toEqual(open('bc', 'c'));
  expect(closeTab(abc, 'c')).toEqual(open('ab', 'b'));
  expect(closeTab(open('abc', 'b'), 'b')).toEqual(open('ac', 'c'));
  expect(closeTab(open('a', 'a'), 'a')).toEqual(EMPTY_TABS);
  expect(retainExisting(abc, ['c', 'b', 'a', 'x'])).toBe(abc);
  expect(retainExisting(abc, ['a', 'b'])).toEqual(open('ab', 'b'));
  expect(retainExisting(abc, ['a', 'c'])).toEqual(open('ac', 'c'));
});

test.each([
  [EMPTY_TABS, 1, undefined],
  [open('abc'), 1, 'a'],
  [open('abc', 'c'), 1, 'a'],
  [open('abc', 'a'), -1, 'c'],
  [open('abc', 'a'), 1, 'b'],
])('from %j, a step of %i leads to %s', (state, step, expected) => {
  expect(cycle(state, step)).toBe(expected);
});
