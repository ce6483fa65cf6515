import { ON_PAGE } from '../../form/checks';
import type { Check } from '../../form/mission';
import { holdsAll, sectionPatterns } from '../../form/patterns';

/** The heading of each section, in the order of the missions. */
export const HEADINGS = {
  first: { ko: '처음 답', en: 'The first answer' },
  line: { ko: '줄 세우기', en: 'Lining them up' },
  middle: { ko: '세 가지 대푯값', en: 'Three typical values' },
  aside: { ko: '빼고 다시 셈하기', en: 'With days set aside' },
  shape: { ko: '3월과 8월의 모양', en: 'The shapes of March and August' },
  pairs: { ko: '두 칸씩 짝짓기', en: 'Two columns at a time' },
  chance: { ko: '주말과 평일', en: 'Weekends and weekdays' },
  conclusion: { ko: '결론 카드', en: 'Conclusion card' },
} as const;
export type Section = keyof typeof HEADINGS;

export const SECTIONS = Object.keys(HEADINGS);
export const PAGE = sectionPatterns('stat', SECTIONS);

/** Matches the sum of March's dust values, but not inside a longer number. */
export const MARCH_TOTAL = String.raw`(?<![\d.,])1,?471(?!\d|[.,]\d)`;

/** Looks for the heading "My note", which the page uses only for the student's own answers. */
export function isPinned(
  check: Pick<Check, 'id' | 'capabilityId'> & {
    section: Section;
    request: Check['name'];
    /** How far into the section the check searches for the note. */
    windowChars?: number;
  },
): Check {
  const { section, request, windowChars, ...rest } = check;
  return {
    ...ON_PAGE,
    ...rest,
    pattern: PAGE.holds(section, String.raw`(?:내\s*메모|[Mm]y\s+[Nn]otes?)`, windowChars),
    name: { ko: '내 메모가 페이지에 붙어 있나요?', en: 'Your note is pinned on the page' },
    whenFailed: {
      ko: `아직 메모가 없어요. 답 칸을 저장했으면 채팅에 “${request.ko}”를 보내요. 붙은 글 위에는 “내 메모”라는 제목이 있어야 해요.`,
      en: `There’s no note yet. Once your answer is saved, send “${request.en}” in the chat. The heading above it must be “My note”.`,
    },
  };
}

/** Checks that a section from an earlier mission is still there. */
export function isKept(check: Pick<Check, 'id' | 'capabilityId'> & { section: Section }): Check {
  const { section, ...rest } = check;
  const heading = HEADINGS[section];
  return {
    ...ON_PAGE,
    ...rest,
    pattern: PAGE.has(section),
    name: {
      ko: `‘${heading.ko}’ 부분이 그대로 남아 있나요?`,
      en: `“${heading.en}” is still on the page`,
    },
    whenFailed: {
      ko: `앞에서 만든 ‘${heading.ko}’ 부분이 사라졌어요. AI에게 그 부분을 되돌려 달라고 해요.`,
      en: `“${heading.en}” from an earlier mission is gone. Ask the AI to bring it back.`,
    },
  };
}

/** Checks that the page has no script, because the page must show how each number was worked out. */
export function hasNoScript(check: Pick<Check, 'id' | 'capabilityId'>): Check {
  return {
    ...ON_PAGE,
    ...check,
    pattern: String.raw`${holdsAll(PAGE.has('first'))}(?![\s\S]*<[Ss][Cc][Rr][Ii][Pp][Tt][\s>/])`,
    name: {
      ko: '처음 답이 있고, 페이지에 스크립트가 없나요?',
      en: 'The first answer is there, and the page has no script',
    },
    whenFailed: {
      ko: '처음 답이 없거나, 페이지에 스크립트(페이지가 열리면 혼자 도는 코드)가 들어 있어요. 처음 답이 있으면 AI에게 스크립트를 빼고 숫자와 그림을 HTML에 그대로 적어 달라고 해요.',
      en: 'The first answer is missing, or the page has a script in it: code that runs by itself. If the answer is there, ask the AI to take the script out and write the numbers and pictures into the HTML.',
    },
  };
}

/** The message that asks the agent to add the student's answer to the page. */
export const pinRequest = (file: string) => ({
  ko: `${file}를 내 메모로 그대로 붙여 줘`,
  en: `Pin ${file} as my note, word for word`,
});
