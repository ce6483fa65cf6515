import { expect, test } from 'vitest';
import { formatLastPracticed } from './last-practiced';

const NOW = new Date(2026, 4, 10, 9);

test.each([
  [[new Date(2026, 2, 5), new Date(2025, 1, 1)], 'Mar 5', '3월 5일'],
  [[new Date(2024, 2, 5)], 'Mar 5, 2024', '2024년 3월 5일'],
  [[new Date(2026, 4, 10, 0, 1)], 'today', '오늘'],
  [[new Date(2027, 0, 1)], 'today', '오늘'],
  [[new Date(0)], undefined, undefined],
  [[], undefined, undefined],
])('formats the latest day of %j', (days, en, ko) => {
  const times = [...days.map((day) => day.toISOString()), '', 'soon'];
  const states = times.map((lastPracticedAt) => ({
    capabilityId: 'evaluation',
    level: 1,
    xp: 0,
    xpToNext: 0,
    lastPracticedAt,
  }));
  expect(formatLastPracticed(states, 'en', NOW)).toBe(en);
  expect(formatLastPracticed(states, 'ko', NOW)).toBe(ko);
});
