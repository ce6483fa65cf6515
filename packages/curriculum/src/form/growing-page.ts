import type { Mission } from './mission';
import type { Line } from './text';

/** What the missions of a pack have in common that all grow the same page. */
export const GROWING_PAGE = {
  specVersion: 1,
  scaffold: { maxLevel: 'S2', autonomy: 'A3' },
  artifact: 'index.html',
} as const satisfies Partial<Mission>;

/** How a brief introduces an example answer. */
export const ONLY_THE_SHAPE: Line = [
  '다른 이야기로 쓴 예예요. 모양만 가져와요.',
  'This one is about something else. Borrow only its shape.',
];
