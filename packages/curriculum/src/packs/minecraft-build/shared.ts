import type { Mission } from '../../form/mission';

/** What every mission of the pack has in common. A student without words stalls here, so hints may lead the way. */
export const SHARED = {
  specVersion: 1,
  hintPolicy: 'open',
  scaffold: { maxLevel: 'S2', autonomy: 'A3' },
} as const satisfies Partial<Mission>;
