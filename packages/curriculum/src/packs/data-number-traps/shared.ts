import { ON_PAGE } from '../../form/checks';
import type { Check } from '../../form/mission';
import { sectionPatterns } from '../../form/patterns';

/** The sections that missions make, in the order of the page but for the card, which stands first. */
const MADE = ['sum', 'trap1', 'parks', 'area', 'trap2', 'count', 'trap3', 'manual'];
export const PAGE = sectionPatterns('def', ['card', ...MADE, 'end']);
export const SECTIONS_OF_MISSIONS = MADE.map(PAGE.has);

/** A table with all rows of a file, and more beside it. */
export const TABLE_CHARS = 40_000;

/** The last park stands there too when no row is left out. */
export const LAST_PARK = '휘파람공원';
export const FIRST_AND_LAST_PARK = ['구름다리공원', LAST_PARK];

/** Two areas that somebody who tidies up would write in another way. */
export const ODD_AREAS = [String.raw`24,300㎡ \(연못 1,200㎡ 포함\)`, String.raw`41,750\.00㎡`] as const;

/** Fails when a section that an earlier mission made is gone. */
export function isKept(check: Pick<Check, 'id' | 'capabilityId' | 'name'> & { section: string }): Check {
  const { section, ...rest } = check;
  return {
    ...ON_PAGE,
    ...rest,
    pattern: PAGE.has(section),
    whenFailed: {
      ko: '셈 기계가 센 것이 사라졌어요. 함정과 나란히 봐야 하니 AI에게 되돌려 달라고 해요.',
      en: 'The machine’s count is gone, and you need it beside the trap. Ask the AI to bring it back.',
    },
  };
}
