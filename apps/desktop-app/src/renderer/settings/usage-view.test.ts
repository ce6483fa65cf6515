import { translate } from '@zolt/agent-runtime/i18n/catalog';
import { expect, test } from 'vitest';
import type { Translate } from '../page';
import { viewUsage } from './usage-view';

const t: Translate = (key, params) => translate('en', key, params);
const LIMIT = { cap: 100_000, unlimited: false };

test.each([
  [{ ...LIMIT, used: 29_000, remaining: 71_000 }, '29%', 'ok', '29 / 100 credits', undefined],
  [{ ...LIMIT, used: 79_999, remaining: 20_001 }, '79%', 'ok', '79 / 100 credits', undefined],
  [
    { ...LIMIT, used: 80_000, remaining: 20_000 },
    '80%',
    'warn',
    '80 / 100 credits · 20 left · near limit',
    '20 credits left',
  ],
  [
    { ...LIMIT, used: 120_000, remaining: null },
    '100%',
    'over',
    '120 / 100 credits · limit reached',
    '0 credits left',
  ],
  [{ ...LIMIT, cap: 0, used: 999, remaining: 0 }, '0%', 'ok', '0 / 0 credits', undefined],
  [
    { ...LIMIT, unlimited: true, used: 1_000, remaining: null },
    'Unlimited',
    undefined,
    '1 credits used',
    undefined,
  ],
])(
  'shows the percentage, the credits and a warning near the limit: %o',
  (usage, value, level, detail, warning) => {
    const view = viewUsage(t, usage);
    expect([view.value, view.meter?.level, view.detail, view.warning]).toEqual([
      value,
      level,
      detail,
      warning,
    ]);
  },
);
