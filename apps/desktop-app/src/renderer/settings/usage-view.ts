import type { UsageSummary } from '@zolt/agent-runtime/protocol/app';
import type { Translate } from '../page';

/** The texts about a month's usage, in credits. */
export interface UsageView {
  /** Such as "29%" or "Unlimited". */
  value: string;
  detail: string;
  /** Undefined if there is no limit. */
  meter?: { pct: number; level: 'ok' | 'warn' | 'over' };
  /** Set when few or no credits are left. */
  warning?: string;
}

const TOKENS_PER_CREDIT = 1000;
const WARN_RATIO = 0.8;

export function viewUsage(t: Translate, { used, cap, unlimited, remaining }: UsageSummary): UsageView {
  const usedText = creditsText(used);
  if (unlimited || cap === null) {
    return { value: t('usage.unlimited'), detail: t('usage.creditsUsed', { used: usedText }) };
  }
  const ratio = cap > 0 ? used / cap : 0;
  const pct = cap > 0 ? Math.min(Math.floor((used * 100) / cap), 100) : 0; // 0.29 * 100 would be less than 29
  const level = ratio >= 1 ? 'over' : ratio >= WARN_RATIO ? 'warn' : 'ok';
  const left = creditsText(remaining ?? 0);
  const hints = {
    ok: [],
    warn: [t('usage.remaining', { remaining: left }), t('usage.near')],
    over: [t('usage.reached')],
  };
  const amounts = t('usage.credits', { used: usedText, cap: creditsText(cap) });
  return {
    value: `${pct}%`,
    detail: [amounts, ...hints[level]].join(' · '),
    meter: { pct, level },
    ...(level !== 'ok' && { warning: t('usage.warning.chip', { remaining: left }) }),
  };
}

function creditsText(tokens: number): string {
  return Math.floor(tokens / TOKENS_PER_CREDIT).toLocaleString();
}
