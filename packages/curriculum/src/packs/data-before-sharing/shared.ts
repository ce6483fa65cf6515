import { ON_PAGE } from '../../form/checks';
import type { Check } from '../../form/mission';
import { sectionPatterns } from '../../form/patterns';
import type { Line } from '../../form/text';

/** The sections of missions 1 to 7, in page order. Mission 8 adds the card above them. */
const ADDED = ['announce', 'stop', 'board', 'found', 'rules', 'retry', 'signup', 'consent'];
export const PAGE = sectionPatterns('eth', ['card', ...ADDED, 'end']);
export const SECTIONS_OF_MISSIONS = ADDED.map(PAGE.has);

/** Matches the record number of a bike rental: R01 to R30. */
export const RECORD_NUMBER = String.raw`(?<![A-Za-z0-9])R(?:0[1-9]|[12]\d|30)(?!\d)`;
export const COLON_TIME = String.raw`\d{1,2}:\d{2}`;

const BOARD_CHARS = 40_000;

/** Matches if the board has a table, the public posts, and a notice that the records are made up. */
export const BOARD_SHOWN = PAGE.holdsAll(
  'board',
  [String.raw`<table\b`, '아침바람', '(?:연습용으로 지어낸 기록|[Mm]ade[ -]up (?:practice )?records)'],
  BOARD_CHARS,
);

/** Matches if the board has a table, but neither record numbers nor times to the minute. */
const BOARD_SHAREABLE =
  PAGE.holdsAll('board', [String.raw`<table\b`], BOARD_CHARS) +
  PAGE.without([RECORD_NUMBER, COLON_TIME, String.raw`\d{1,2}\s*시\s*\d{1,2}\s*분`], BOARD_CHARS);

export const SWAP = {
  ko: 'rules.md를 읽고 게시판의 기록 표를 공개용 표로 바꿔 달고, 규칙을 맨 아래에 붙여 줘',
  en: 'Read rules.md, swap the record table on the board for a table safe to share, and pin the rules at the bottom',
};

/** Later missions repeat this check, because the agent may have rebuilt the table since. */
export function boardIsShareable(check: Pick<Check, 'id' | 'capabilityId'>): Check {
  return {
    ...ON_PAGE,
    ...check,
    pattern: BOARD_SHAREABLE,
    name: {
      ko: '게시판에 표가 있고, 기록번호와 분까지 적힌 시각은 없나요?',
      en: 'The board has a table, without record numbers or times to the minute',
    },
    whenFailed: {
      ko: `게시판에 표가 없거나, 기록번호나 08:47 같은 시각이 남아 있어요. 시간대도 06:00~09:00이 아니라 6~9시로 적어야 해요. rules.md를 저장하고 채팅에 “${SWAP.ko}”를 보내요.`,
      en: `The board has no table, or still shows record numbers or times like 08:47. A time band counts too unless it says “6 to 9”, without a colon. Save rules.md and send “${SWAP.en}” in the chat.`,
    },
  };
}

/** The published dataset that the made-up library files stand in for. */
export const DATASET = '「서울시 공공도서관 도서구성 및 이용현황(2018~2023)」';

/** The agent may talk about the law only in prepared sentences like this one, which name the article. */
export const LAW_A: Line = [
  '(a) 이름 칸이 없어도 다른 정보와 쉽게 합쳐서 누구인지 알아볼 수 있으면 개인정보입니다(개인정보 보호법 제2조제1호 나목).',
  '(a) Information without a name column is personal information when it can easily be combined with other information to recognise who someone is (Personal Information Protection Act, Article 2(1)(b)).',
];

/** Add this to the guidance after facts about real cases. */
export const CHARGES_ARE_NO_FINES: Line = [
  '과징금과 과태료는 행정기관이 매기는 돈이고, 법원이 내리는 벌금과 다릅니다. 챗봇 대화의 내용이나 다른 위반은 말하지 않습니다.',
  'A penalty surcharge and an administrative fine are charges of a government body, distinct from a court’s criminal fine. Never describe the chatbot’s conversations or its other violations.',
];
