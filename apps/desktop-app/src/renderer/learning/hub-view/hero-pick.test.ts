import { expect, test } from 'vitest';
import { testMission, testPack } from '../../testing/test-course';
import { selectHeroPack } from './hero-pick';

const PACKS = [testPack('soon', 0), testPack('a', 2), testPack('b', 2), testPack('c', 2)];

test.each([
  ['a newcomer', [], undefined, undefined, 'a fresh a-1 0'],
  ['begun before new', ['b-1'], undefined, undefined, 'b progress b-2 1'],
  ['a mission that waits in a folder', [], undefined, undefined, 'c progress c-1 0', 'c'],
  ['what is done before what only waits', ['c-1'], undefined, undefined, 'c progress c-2 1', 'a'],
  ['new before finished', ['a-1', 'a-2'], undefined, undefined, 'b fresh b-1 0'],
  ['where the student stands', ['a-1', 'b-2'], 'b', undefined, 'b progress b-1 1'],
  ['a finished pack where the student stands', ['c-1', 'c-2'], 'c', undefined, 'c complete - 2'],
  ['what runs, though it was done before', ['c-1'], 'a', 'c-1', 'c active c-1 1'],
  ['a running mission of no pack here', [], undefined, 'practice', 'a fresh a-1 0'],
  ['all finished', ['a-1', 'a-2', 'b-1', 'b-2', 'c-1', 'c-2'], undefined, undefined, 'a complete - 2'],
])('puts first: %s', (_case, completed, folderPackId, activeId, expected, begun = '') => {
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
