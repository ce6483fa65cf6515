import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE, WHAT_GOES_ONLINE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { holdsAll } from '../../form/patterns';
import { BLANK, quoted, text } from '../../form/text';
import { definingData } from './context';
import { ds3Guidance } from './rules';
import { ODD_AREAS, PAGE, SECTIONS_OF_MISSIONS, TABLE_CHARS } from './shared';

const FILE = 'notebook.md';
const PIN = {
  ko: 'notebook.md로 페이지 맨 위에 마무리 카드를 만들어 줘',
  en: 'Make a closing card from notebook.md at the top of the page',
};

const GUIDANCE = text(
  [
    '이 미션에서 학생은 셈 기계의 마지막 셈 하나를 표에서 직접 세어 확인하고, 처음 합계 줄을 다시 본 다음 수첩을 닫습니다.',
    'In this mission the student checks one of the machine’s last counts against the table by hand, looks at the first totals row again and closes the notebook.',
  ],
  BLANK,
  [
    '확인하는 셈은 학생이 합니다. 대신 세거나, 맞는지 판정하거나, 어느 셈을 확인하면 좋은지 고르지 않습니다. 학생이 이름을 댄 칸이나 공원만 `data/seoul-parks.csv`의 값을 그대로 보여 줍니다. 처음 합계 줄에서 무엇이 잘못됐는지 먼저 말하지 않습니다.',
    'The student does the checking. Neither count in their place, nor say whether it is right, nor choose which count to check. Show the values of `data/seoul-parks.csv` only for a column or park that the student names. Never say first what is wrong with the first totals row.',
  ],
  [
    '학생이 셈이 틀렸다고 하면 그 칸을 CSV에서 다시 셉니다. 정말 틀렸으면 def-manual의 결과를 고치고, 무엇을 고쳤는지 한 줄로 말합니다.',
    'When the student says that a count is wrong, count that column of the CSV again. If it is, correct the result in def-manual and say in one line what you corrected.',
  ],
  BLANK,
  [
    '마무리 카드를 만들어 달라고 하면 제목과 차례 바로 밑에 `id="def-card"` 구역을 만들고 두 가지만 넣습니다: 제목 "수첩을 닫으며", `notebook.md` 전체를 한 글자도 바꾸지 않고 인용한 글. 설명이나 평을 붙이지 않습니다. `notebook.md`가 비어 있으면 먼저 답 칸을 채워 달라고 합니다.',
    'Asked for the closing card, make the section `id="def-card"` directly below the title and the contents list with exactly two things: the heading "Closing the notebook" and the whole of `notebook.md`, quoted without changing a character. Add no explanation or comment. When `notebook.md` is empty, ask for the box to be filled in first.',
  ],
  BLANK,
  [
    '마지막으로 앞의 여덟 구역이 모두 있고, def-parks와 def-area의 `면적`이 CSV의 글자 그대로인지 확인합니다. 다르면 CSV대로 되돌립니다.',
    'Last, confirm that all eight earlier sections are there and that `면적` in def-parks and def-area is still letter for letter as in the CSV. Restore it from the CSV if not.',
  ],
);

export const CLOSE_NOTEBOOK: Mission = {
  ...GROWING_PAGE,
  id: 'ds3-8-close-notebook',
  hintPolicy: 'guarded',
  title: { ko: '8. 확인하고 수첩 닫기', en: '8. Close the notebook' },
  context: definingData('check-and-close', 'seoul-parks'),
  targets: [
    { capabilityId: 'evaluation', targetLevel: 3, weight: 'primary', face: 'eval.analysis' },
    { capabilityId: 'evidence.decision', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '셈 기계의 마지막 셈을 표와 맞춰 보고 함정 수첩을 닫아요.',
    en: 'Check the machine’s last count against the table and close your notebook.',
  },
  brief: text(
    [
      '마지막이에요. 셈 기계가 센 것 하나를 직접 세어 보고 수첩을 닫아요.',
      'This is the last step: count one of the machine’s results yourself, then close the notebook.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고 ‘셈 기계 마지막 판’에서 결과 하나를 골라요. 페이지의 공원 표에서 직접 세거나 더해 봐요.',
      '1. Press **Open my work** and pick one result of the machine’s last round. Count it or add it up yourself from the park table on the page.',
    ],
    [
      '2. 맨 위로 올라가 처음 합계 줄을 다시 봐요. 지금은 무엇이 보이나요?',
      '2. Go up to the very first totals row. What do you see in it now?',
    ],
    [
      '3. **수업 보기**를 다시 눌러요. 설명서가 있을 때와 없을 때, 같은 표가 어떻게 달라 보였나요?',
      '3. Press **Open lesson** again. How did the same table look with a guide and without one?',
    ],
    [
      '4. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요.',
      '4. Write five lines in the answer box below and press **Save**.',
    ],
    ['   - **직접 세어 본 것**', '   - **What I counted myself**'],
    [
      '   - **기계와 같았나**: 다르면 어디서 달라졌는지',
      '   - **Same as the machine**: if not, where you differ',
    ],
    ['   - **처음 합계 줄에 해 줄 말**', '   - **What I’d tell the first totals row**'],
    ['   - **아직 모르는 것**', '   - **What I still don’t know**'],
    ['   - **새 표를 받으면 먼저 물을 것**', '   - **What I’ll ask first about a new table**'],
    ['5. 채팅에 이 문장을 보내요.', '5. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    [
      '**다음에 누가 합계를 보여 주면, 무엇부터 물어볼 건가요?**',
      '**Next time somebody shows you a total, what will you ask first?**',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> 직접 세어 본 것: 초록 화분이 몇 개인지', '> What I counted myself: how many pots are green'],
    [
      '> 기계와 같았나: 하나 달랐다. 연두색을 나는 초록으로 셌다.',
      '> Same as the machine: off by one. I counted lime as green.',
    ],
    [
      '> 처음 합계 줄에 해 줄 말: 물은 컵으로만 더하자.',
      '> What I’d tell the first totals row: only add up water in cups.',
    ],
    [
      '> 아직 모르는 것: 주말에 누가 물을 줬는지',
      '> What I still don’t know: who watered them at the weekend',
    ],
    [
      '> 새 표를 받으면 먼저 물을 것: 이 색은 누가 정했어?',
      '> What I’ll ask first about a new table: who decided on these colours?',
    ],
    BLANK,
    ['## 링크로 공개하고 싶다면', '## If you want to publish the page'],
    BLANK,
    WHAT_GOES_ONLINE,
  ),
  guidance: ds3Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'def-column-manual',
  answer: {
    file: FILE,
    label: { ko: '수첩을 닫으며 (notebook.md)', en: 'Closing the notebook (notebook.md)' },
    placeholder: text(
      ['직접 세어 본 것:', 'What I counted myself:'],
      ['기계와 같았나:', 'Same as the machine:'],
      ['처음 합계 줄에 해 줄 말:', 'What I’d tell the first totals row:'],
      ['아직 모르는 것:', 'What I still don’t know:'],
      ['새 표를 받으면 먼저 물을 것:', 'What I’ll ask first about a new table:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '마지막 글을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your last page in the box, then ask here',
    },
    chips: [PIN],
  },
  checks: [
    isAnswered({
      id: 'ds3-8-notebook-not-empty',
      capabilityId: 'evaluation',
      file: FILE,
      name: { ko: '수첩의 마지막 글을 적었나요?', en: 'The last page of the notebook is written' },
      whatToWrite: {
        ko: '답 칸에 직접 세어 본 것과 새 표를 받으면 물을 것을 적고 저장을 눌러요.',
        en: 'In the answer box, write what you counted yourself and what you’ll ask about a new table. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds3-8-card-pinned',
      capabilityId: 'evidence.decision',
      pattern: PAGE.has('card'),
      name: { ko: '마무리 카드가 페이지에 있나요?', en: 'The closing card is on the page' },
      whenFailed: {
        ko: `아직 마무리 카드가 없어요. 답 칸을 저장했으면 채팅에 “${PIN.ko}”를 보내요.`,
        en: `There’s no closing card yet. Once your answer is saved, send “${PIN.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds3-8-pages-kept',
      capabilityId: 'workflow.prompt',
      pattern: holdsAll(...SECTIONS_OF_MISSIONS),
      name: {
        ko: '앞에서 만든 여덟 부분이 모두 남아 있나요?',
        en: 'All eight parts from the earlier missions are still there',
      },
      whenFailed: {
        ko: '앞 미션에서 만든 부분이 사라졌어요. 페이지를 보고 무엇이 없는지 찾아서 AI에게 되돌려 달라고 해요.',
        en: 'Something from an earlier mission is gone. Look through the page, find what’s missing and ask the AI to bring it back.',
      },
    },
    {
      ...ON_PAGE,
      id: 'ds3-8-raw-still-kept',
      capabilityId: 'evidence.literacy',
      pattern: holdsAll(
        ...['parks', 'area'].map((section) => PAGE.holds(section, ODD_AREAS[0], TABLE_CHARS)),
      ),
      name: {
        ko: '공원 표와 셈 기계가 세운 순서에 면적의 원래 값이 아직 있나요?',
        en: 'The park table and the line-up still show the areas as written in the file',
      },
      whenFailed: {
        ko: '면적의 원래 값이 바뀌었어요. AI에게 공원 표와 셈 기계가 세운 순서의 면적을 파일에 적힌 글자 그대로 되돌려 달라고 해요.',
        en: 'Some areas have been changed. Ask the AI to restore the 면적 column in the park table and in the line-up, exactly as in the file.',
      },
    },
  ],
};
