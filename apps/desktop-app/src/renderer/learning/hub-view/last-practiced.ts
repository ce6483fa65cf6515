import type { CapabilityProgress } from '@zolt/agent-runtime/protocol/learning';
import type { Locale } from '../../page-i18n';

/** Returns the day on which the student last practised, such as "today" or "Mar 5". */
export function formatLastPracticed(
  states: readonly CapabilityProgress[],
  locale: Locale,
  now: Date,
): string | undefined {
  const times = states
    .map(({ lastPracticedAt }) => Date.parse(lastPracticedAt ?? ''))
    .filter(Number.isFinite);
  if (times.length === 0) return undefined;
  // If a clock is wrong, the latest time may be in the future.
  const last = new Date(Math.min(Math.max(...times), now.getTime()));
  if (last.getFullYear() < 2000) return undefined;
  if (last.toDateString() === now.toDateString()) return { ko: '오늘', en: 'today' }[locale];
  const isThisYear = last.getFullYear() === now.getFullYear();
  return last.toLocaleDateString(locale === 'ko' ? 'ko-KR' : 'en-US', {
    ...(!isThisYear && { year: 'numeric' }),
    month: locale === 'ko' ? 'long' : 'short',
    day: 'numeric',
  });
}
