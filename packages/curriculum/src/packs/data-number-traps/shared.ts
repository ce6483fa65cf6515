import { ON_PAGE } from '../../form/checks';
import type { Check } from '../../form/mission';
import { sectionPatterns } from '../../form/patterns';

/** The sections of missions 1 to 7, in page order. Mission 8 adds the card above them. */
const ADDED = ['sum', 'trap1', 'parks', 'area', 'trap2', 'count', 'trap3', 'manual'];
export const PAGE = sectionPatterns('def', ['card', ...ADDED, 'end']);
export const SECTIONS_OF_MISSIONS = ADDED.map(PAGE.has);

/** How far a check searches in a section that shows a whole table. */
export const TABLE_CHARS = 40_000;

/** The last park of the table. If it is missing on the page, the agent has cut the table short. */
export const LAST_PARK = '휘파람공원';
export const FIRST_AND_LAST_PARK = ['구름다리공원', LAST_PARK];

/** Two areas in an odd format, which would change if the agent tidied them up. */
export const ODD_AREAS = [String.raw`24,300㎡ \(연못 1,200㎡ 포함\)`, String.raw`41,750\.00㎡`] as const;

/** Checks that a section from an earlier mission is still there. */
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
