import { expect, test } from 'vitest';
import { testMission, testPack } from '../../testing/test-course';
import { selectHeroPack } from './hero-pick';

const PACKS = [testPack('soon', 0), testPack('a', 2), testPack('b', 2), testPack('c', 2)];

test.each([
  ['the first pack for a new student', [], undefined, undefined, 'a fresh a-1 0'],
  ['a pack in progress before a new one', ['b-1'], undefined, undefined, 'b progress b-2 1'],
  ['a pack that has a folder before a new one', [], undefined, undefined, 'c progress c-1 0', 'c'],
  ['a pack with progress before one with a folder', ['c-1'], undefined, undefined, 'c progress c-2 1', 'a'],
  ['a new pack before a finished one', ['a-1', 'a-2'], undefined, undefined, 'b fresh b-1 0'],
  ['the pack of the open folder', ['a-1', 'b-2'], 'b', undefined, 'b progress b-1 1'],
  ['the pack of the open folder, even if it is finished', ['c-1', 'c-2'], 'c', undefined, 'c complete - 2'],
  ['the pack of the running mission, even if that is a repetition', ['c-1'], 'a', 'c-1', 'c active c-1 1'],
  ['a new pack if the running mission belongs to no pack', [], undefined, 'practice', 'a fresh a-1 0'],
  [
    'the first pack if all are finished',
    ['a-1', 'a-2', 'b-1', 'b-2', 'c-1', 'c-2'],
    undefined,
    undefined,
    'a complete - 2',
  ],
])('picks %s', (_case, completed, folderPackId, activeId, expected, begun = '') => {
  const active = activeId === undefined ? undefined : testMission(activeId);
  const pick = selectHeroPack({
    packs: PACKS,
    completed: new Set(completed),
    packsWithFolder: new Set([begun]),
    folderPackId,
    active,
  });
  expect(`${pick?.pack.id} ${pick?.status} ${pick?.next?.id ?? '-'} ${pick?.done}`).toBe(expected);
});
