/*
 * Checks which closing answers count as putting off a fix, using one table of English and Korean
 * sentences that must match and one of near misses that must not.
 */
import { expect, test } from 'vitest';
import { isDeferralStall } from './nudges';

test.each([
  "I'll fix the remaining tests in the next session.",
  "I'll tackle the header,\nthen the footer, as a follow up.",
  'The cause is clear. I will patch it in a Follow-up.',
  'Done. Leave it for later if you like.',
  '원인을 찾았습니다. 다음에 로그인 버튼을 수정하겠습니다.',
  '다음 대화에서 이어서 작업할게요.',
  '나중에 고치면 됩니다.',
  '추후 반영하겠습니다.',
  '다음 번에 할게요.',
])('recognises an answer that puts off a fix: %s', (answer) => {
  expect(isDeferralStall(answer)).toBe(true);
});

// With 41 filler characters, the gap exceeds the 40 allowed before 수정.
test.each([
  '  \n ',
  "I'll fix it next time.",
  'Should I fix this in a follow-up? ',
  '다음에 수정할까요？',
  '로그인 버튼을 수정했습니다. 테스트도 모두 통과합니다.',
  `다음에${'가'.repeat(41)}수정`,
  'In the next step I fixed the tests.',
])('accepts any other answer: %s', (answer) => {
  expect(isDeferralStall(answer)).toBe(false);
});
