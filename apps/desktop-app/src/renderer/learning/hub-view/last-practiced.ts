import type { CapabilityProgress } from '@zolt/agent-runtime/protocol/learning';
import type { Locale } from '../../page-i18n';

/** The day on which the student last did something for any capability. */
export function formatLastPracticed(
  states: readonly CapabilityProgress[],
  locale: Locale,
  now: Date,
): string | undefined {
  const times = states
    .map(({ lastPracticedAt }) => Date.parse(lastPracticedAt ?? ''))
    .filter(Number.isFinite);
  if (times.length === 0) return undefined;
  const last = new Date(Math.min(Math.max(...times), now.getTime())); // a clock that is ahead is no future
  if (last.getFullYear() < 2000) return undefined;
  if (last.toDateString() === now.toDateString()) return { ko: '오늘', en: 'today' }[locale];
  const isThisYear = last.getFullYear() === now.getFullYear();
  return last.toLocaleDateString(locale === 'ko' ? 'ko-KR' : 'en-US', {
    ...(!isThisYear && { year: 'numeric' }),
    month: locale === 'ko' ? 'long' : 'short',
    day: 'numeric',
  });
}
