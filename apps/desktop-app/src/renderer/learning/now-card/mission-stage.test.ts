import { expect, test } from 'vitest';
import {
  clearStageFlags,
  DEFAULT_FLAGS,
  missionStage,
  readStageFlags,
  type StageInput,
  writeStageFlags,
} from './mission-stage';

const checked = { hasLesson: true, lessonOpened: true, checkCount: 2, passedCount: 2 };

test.each<[Partial<StageInput>, string]>([
  [{ lessonOpened: false }, 'lesson'],
  [{}, 'complete'],
  [{ passedCount: 1 }, 'check'],
  [{ turnCompletedSinceCheck: true }, 'check'],
  [{ checkCount: 0, passedCount: 0, turnCompletedSinceCheck: true }, 'complete'],
])('a mission with %j is at the stage "%s"', (given, stage) => {
  expect(missionStage({ ...checked, turnCompletedSinceCheck: false, ...given })).toBe(stage);
});

test('stores the flags of one run only, and ignores malformed ones', () => {
  const stored = new Map<string, string>();
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  writeStageFlags(storage, 'a', { lessonOpened: true, turnCompletedSinceCheck: false });
  expect(readStageFlags(storage, 'a')).toEqual({ lessonOpened: true, turnCompletedSinceCheck: false });
  expect(readStageFlags(storage, 'b')).toEqual(DEFAULT_FLAGS);
  for (const broken of ['{', 'null', '{"runId":"a","lessonOpened":"true"}']) {
    stored.set('zolt-now-card-stage', broken);
    expect(readStageFlags(storage, 'a')).toEqual(DEFAULT_FLAGS);
  }
  clearStageFlags(storage);
  expect(stored.size).toBe(0);
});
