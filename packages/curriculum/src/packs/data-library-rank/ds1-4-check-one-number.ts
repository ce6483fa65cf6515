import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { libraryData } from './context';
import { ds1Guidance } from './rules';
import { PAGE } from './shared';

const FILE = 'check.md';
const APPLY = {
  ko: 'check.md에 적은 바꿀 것만 새 답에 반영하고, 내가 확인한 것을 그 밑에 붙여 줘',
  en: 'Change only what check.md lists in the new answer, then pin my check under it',
};

const GUIDANCE = text(
  [
    '이 미션에서 학생은 페이지의 숫자 하나를 직접 셈해 보고, 새 답에서 정리할 것을 찾습니다.',
    'In this mission the student works out one number of the page by hand and finds what to tidy in the new answer.',
  ],
  BLANK,
  [
    '비교하고 찾는 일은 학생의 몫입니다. 먼저 짚거나 권하지 않습니다. 맞았냐고 물으면 맞고 틀림을 말하지 않고, 그 줄의 CSV 값과 `compare.md`의 식을 나란히 보여 줍니다. 셈하고 싶어 하면 그 줄의 값만 주고 나눈 값은 말하지 않습니다. 이 줄이 이상하냐고 물으면 `구분` 값, 도서관수 같은 사실만 답합니다. 기간을 물으면 `data/README.md`에 적힌 말 그대로 답합니다.',
    'Comparing and finding are the student’s work: point nothing out and suggest nothing first. Asked "did I get it right?", give no verdict; show the row’s CSV values beside the formula from `compare.md`. To a student who wants to calculate give the row’s values only, never the quotient. Asked whether a row is odd, answer with facts such as its `구분` value and its number of libraries. Asked about periods, answer in the words of `data/README.md`.',
  ],
  BLANK,
  [
    '반영해 달라고 하면 `compare.md`와 `check.md`를 함께 읽습니다. "바꿀 것" 줄에 적힌 것만 "ds-fair" 안에서 그 자리만 고칩니다. "없음"이면 "ds-fair"는 그대로 둡니다.',
    'Asked to apply the check, read `compare.md` and `check.md` together. In "ds-fair" change only what the "To change" line lists, in place. If it says "none", leave "ds-fair" as it is.',
  ],
  BLANK,
  [
    '그다음 "ds-fair" 바로 밑에 "ds-check" 구역을 더합니다: 제목 "확인한 것", `check.md`의 네 줄을 그대로 인용한 글, 결과 줄 "1등: (반영 전) → (반영 후)". 1등이 그대로면 "1등: ○○ (그대로)"라고 씁니다. 값은 페이지에 있거나 방금 CSV로 다시 센 것만 씁니다.',
    'Then add the section "ds-check" directly below "ds-fair": the heading "What I checked", the four lines of `check.md` quoted exactly, and the result line "Top spot: (before) → (after)", or "Top spot: ___ (unchanged)" if it did not move. Use only values that are on the page or were just counted again from the CSV.',
  ],
  BLANK,
  [
    '`check.md`의 셈이 CSV와 다르면 인용은 그대로 두고, 그 줄의 CSV 값을 대화에서 한 번만 말합니다.',
    'If the arithmetic in `check.md` differs from the CSV, leave the quote as it is and state the row’s CSV value once in the conversation.',
  ],
);

export const CHECK_ONE_NUMBER: Mission = {
  ...GROWING_PAGE,
  id: 'ds1-4-check-one-number',
  hintPolicy: 'guarded',
  title: { ko: '4. 숫자 하나 직접 셈하기', en: '4. Check one number yourself' },
  context: libraryData('verify-one-number'),
  targets: [
    { capabilityId: 'evaluation', targetLevel: 3, weight: 'primary', face: 'eval.analysis' },
    { capabilityId: 'evidence.eda', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '새 답에서 숫자 하나를 골라 계산기로 직접 셈해 봐요.',
    en: 'Pick one number from the new answer and work it out yourself.',
  },
  brief: text(
    [
      '새 답의 숫자는 아직 아무도 확인하지 않았어요. 하나를 골라 직접 셈해 봐요.',
      'Nobody has checked the numbers in the new answer yet. Pick one and work it out yourself.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고 새 답에서 아무 줄이나 하나 골라요.',
      '1. Press **Open my work** and pick any row in the new answer.',
    ],
    [
      '2. 화면 오른쪽의 **파일** 탭에서 `data` 폴더의 `seoul-library-usage-2018-2023.csv`를 열고 같은 줄을 찾아요.',
      '2. In the **Files** tab on the right, open `seoul-library-usage-2018-2023.csv` in the `data` folder and find the same row.',
    ],
    [
      '3. 미션 3의 수업에서 ‘직접 셈해 보기’를 했던 것처럼, `compare.md`에 적은 방법대로 계산기로 셈해요. 페이지와 같은 자리까지 반올림해요. 같은 수인가요?',
      '3. Take a calculator and work it out the way your `compare.md` says, as you did under “Work it out yourself” in mission 3’s lesson. Round to as many decimals as the page shows. Is it the same number?',
    ],
    [
      '4. 새 답을 한 번 더 읽으며 정리할 것을 찾아요.',
      '4. Read the new answer once more and look for things to tidy.',
    ],
    [
      '   ☐ `구분` 칸을 다시 읽어요. 모두 같은 종류의 줄인가요?',
      '   ☐ Go through the `구분` (name) column again. Are all rows of the same kind?',
    ],
    [
      '   ☐ 나눈 두 칸은 기간이 같나요? `data` 폴더의 `README.md`에 칸마다 적혀 있어요.',
      '   ☐ Do the two columns you divided cover the same period? `README.md` in the `data` folder tells you for each column.',
    ],
    [
      '   ☐ 표에 없는 칸 이름이 문장에 나오나요?',
      '   ☐ Does a sentence name a column that the table doesn’t have?',
    ],
    ['   ☐ 1등과 2등은 얼마나 차이 나나요?', '   ☐ How far apart are first and second place?'],
    [
      '5. 이 글 끝의 답 칸에 네 줄을 적고 **저장**을 눌러요.',
      '5. Write four lines in the answer box below and press **Save**.',
    ],
    ['   - **내 셈**: 고른 줄과 식', '   - **My calculation**: the row you picked and how you worked it out'],
    ['   - **페이지와 비교**: 같은지 다른지', '   - **Compared with the page**: the same or not'],
    ['   - **정리할 것**: 없으면 ‘없음’', '   - **To tidy**: “none” if there’s nothing'],
    [
      '   - **바꿀 것**: 그래서 무엇을 바꿀지. 없으면 ‘없음’과 까닭',
      '   - **To change**: what you’ll change because of it, or “none” and why',
    ],
    [
      '6. 채팅에 이 문장을 보내요. 바꿀 것이 없어도 보내요.',
      '6. Send this in the chat, even if nothing changes.',
    ],
    BLANK,
    quoted(APPLY),
    BLANK,
    [
      'AI가 그럴듯한 숫자를 지어내도 검사는 알아채지 못해요. 알아챌 수 있는 사람은 나뿐이에요.',
      'If the AI makes up a number that sounds right, the checks won’t notice. Only you can.',
    ],
  ),
  guidance: ds1Guidance(GUIDANCE.ko, GUIDANCE.en),
  answer: {
    file: FILE,
    label: { ko: '내가 확인한 것 (check.md)', en: 'What I checked (check.md)' },
    placeholder: text(
      ['내 셈:', 'My calculation:'],
      ['페이지와 비교:', 'Compared with the page:'],
      ['정리할 것:', 'To tidy:'],
      ['바꿀 것:', 'To change:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '확인한 것을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your check in the answer box, then ask here',
    },
    chips: [APPLY],
  },
  checks: [
    isAnswered({
      id: 'ds1-4-check-not-empty',
      capabilityId: 'evaluation',
      file: FILE,
      name: { ko: '확인한 것을 적었나요?', en: 'What you checked is written down' },
      whatToWrite: {
        ko: '숫자 하나를 직접 셈해 보고, 답 칸에 적은 다음 저장을 눌러요.',
        en: 'Work out one number yourself, write it in the answer box and press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds1-4-check-note',
      capabilityId: 'evidence.eda',
      pattern: PAGE.has('check'),
      name: { ko: '확인한 것이 페이지에 붙어 있나요?', en: 'Your check is pinned on the page' },
      whenFailed: {
        ko: `아직 붙어 있지 않아요. 답 칸을 저장했으면 채팅에 “${APPLY.ko}”를 보내요.`,
        en: `It isn’t there yet. Once your check is saved, send “${APPLY.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds1-4-fair-kept',
      capabilityId: 'evidence.statistics',
      pattern: PAGE.has('fair'),
      name: { ko: '새 답이 그대로 남아 있나요?', en: 'The new answer is still there' },
      whenFailed: {
        ko: '새 답이 사라졌어요. AI에게 새 답을 되돌려 달라고 해요.',
        en: 'The new answer is gone. Ask the AI to bring it back.',
      },
    },
  ],
};
