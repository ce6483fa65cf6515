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

/** Closes the last brief of a pack, where students may want to publish. */
export const WHAT_GOES_ONLINE: Line = [
  '공개하면 페이지와 거기 붙인 글, `data` 폴더를 누구나 볼 수 있어요.',
  'Once it’s published, anyone can see the page, what it quotes, and the `data` folder.',
];
