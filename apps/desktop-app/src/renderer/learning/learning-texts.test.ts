import { expect, test } from 'vitest';
import { humanizeLearningError, levelUpToastText } from './learning-texts';

test.each([
  ['Error invoking remote method: Error: no_workspace', 'Open a project first.', false],
  ['mission_already_active:mb-1-just-ask', 'A mission is already in progress — picking it back up.', true],
  ['learning_timeout after not_signed_in', 'The server is slow to respond. Try again in a moment.', false],
  ['', 'Something went wrong. Try again.', false],
  [
    { code: 'ENOSPC' },
    "This computer's disk is full. Delete something you don't need, then try again.",
    false,
  ],
])('explains the error %j to the student', (error, text, resync) => {
  expect(humanizeLearningError(error, 'en')).toEqual({ text, resync });
});

test('lists the new levels, or else confirms that the mission is complete', () => {
  const levelUps = [
    { capabilityId: 'workflow.prompt', previousLevel: 2, nextLevel: 3 },
    { capabilityId: 'new.one', previousLevel: 0, nextLevel: 1 },
  ];
  expect(levelUpToastText({ levelUps }, 'en')).toBe('Level up! Prompt Lv.2 → 3, new.one Lv.0 → 1');
  expect(levelUpToastText({ levelUps: [] }, 'ko')).toBe('미션 완료! 증거가 기록됐어요.');
});
