import type { Mission } from '../../form/mission';
import { sectionPatterns } from '../../form/patterns';

/** What every mission of the pack has in common. All of them grow the same page. */
export const SHARED = {
  specVersion: 1,
  scaffold: { maxLevel: 'S2', autonomy: 'A3' },
  artifact: 'index.html',
} as const satisfies Partial<Mission>;

export const SECTIONS = ['first', 'doubt', 'fair', 'check', 'shapes', 'source', 'ai-map', 'conclusion'];
export const PAGE = sectionPatterns('ds', SECTIONS);

/** The dataset for which the practice table stands. */
export const DATASET = '「서울시 공공도서관 도서구성 및 이용현황(2018~2023)」';
