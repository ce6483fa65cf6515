import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, hasSection, studioGuidance } from './shared';
import { DESIGN_FILE } from './zp-3-design-one-ai';

const HEADING = { ko: '## 못 하는 것', en: "## What it can't do" };
const DRY_RUN = {
  ko: 'solution.md의 규칙을 이 세 상황으로 시험 가동하고 결과를 페이지에 보여 줘:',
  en: 'Dry-run the rule in solution.md on these three situations and show the results on the page:',
};

export const DRY_RUN_IT: Mission = {
  ...GROWING_PAGE,
  id: 'zp-4-dry-run',
  hintPolicy: 'guarded',
  title: {
    ko: '4. 시험 가동하고, 못 하는 일 적기',
    en: "4. Dry-run it, then write down what it can't do",
  },
  context: zoltProject('dry-run'),
  targets: [
    { capabilityId: 'evaluation', targetLevel: 4, weight: 'primary', face: 'eval.model' },
    { capabilityId: 'model.foundation', targetLevel: 4, weight: 'secondary' },
  ],
  summary: {
    ko: '아직 없는 AI를 세 가지 상황에 돌려 보고, 알게 된 것을 설계에 더해요.',
    en: 'Try your AI in three situations before it exists, and add what you find to its design.',
  },
  brief: text(
    [
      'AI를 만들기 전에도 규칙은 돌려 볼 수 있어요. 세 가지 상황을 줘 봐요.',
      'You can run an AI’s rule before the AI exists. Give it three situations.',
    ],
    BLANK,
    ['1. 상황 세 가지를 떠올려요.', '1. Think of three situations.'],
    ['   - **평범한 것**: 늘 있는 일', '   - **An ordinary one**: what usually happens'],
    [
      '   - **아슬아슬한 것**: 규칙을 적용해 봐도 이쪽인지 저쪽인지 헷갈리는 일',
      '   - **A borderline one**: you apply the rule and still aren’t sure',
    ],
    [
      '   - **이상한 것**: 데이터가 없거나, 값이 말이 안 되는 일',
      '   - **A strange one**: there’s no data, or a value makes no sense',
    ],
    [
      '2. 채팅에 이 문장을 쓰고, 뒤에 세 상황을 이어서 적어 보내요.',
      '2. Write this in the chat, add your three situations after it, and send it.',
    ],
    BLANK,
    quoted(DRY_RUN),
    BLANK,
    [
      '3. **결과물 열기**를 눌러요. 결과마다 어떤 규칙을 따랐는지 한 줄로 나와 있나요? 규칙만으로 정할 수 없는 곳은 어디인가요?',
      '3. Press **Open my work**. Does each result have a line that names the rule it used? Where couldn’t the rule decide?',
    ],
    [
      `4. 이 글 끝의 답 칸에 지난번 설계가 들어 있어요. 지우지 말고 맨 끝에 \`${HEADING.ko}\`이라고 쓴 다음, 그 밑에 두 줄을 채우고 **저장**을 눌러요.`,
      `4. Your design is in the answer box below. Don’t delete it: add the line \`${HEADING.en}\` at the end, fill in two lines under it and press **Save**.`,
    ],
    BLANK,
    '```',
    [HEADING.ko, HEADING.en],
    ['⑥ 이 AI가 못 하는 것:', "⑥ What this AI can't do:"],
    ['⑦ 사람이 직접 확인하거나 최종 판단해야 할 것:', '⑦ What a person has to check or decide:'],
    '```',
    BLANK,
    [
      '규칙이 막히는 곳을 찾았다면 실패가 아니라 발견이에요. 어디까지 되는 규칙인지는 돌려 봐야 보여요.',
      'Found a spot where the rule gets stuck? That’s a discovery, not a failure: you only see how far a rule reaches when you run it.',
    ],
    BLANK,
    ['### 세 상황은 이렇게', '### Three situations can look like this'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['- 평범한 것: 비 안 오는 월요일 아침 8시', '- Ordinary: Monday, 8 in the morning, no rain'],
    [
      '- 아슬아슬한 것: 두 길의 사고 수가 똑같은 날',
      '- Borderline: two streets with exactly the same number of accidents',
    ],
    ['- 이상한 것: 새로 생겨서 기록이 없는 길', '- Strange: a new street without any records'],
  ),
  guidance: studioGuidance(
    4,
    text(
      [
        '이 미션에서 학생은 규칙을 세 상황에 돌려 보고, 규칙이 정할 수 없는 곳을 스스로 찾습니다.',
        'In this mission the student runs the rule on three situations and finds for themselves where it cannot decide.',
      ],
      BLANK,
      [
        '상황은 학생이 줍니다. 빠진 상황이 있으면 지어내지 말고 어떤 상황이 빠졌는지만 말합니다. `solution.md`의 ④를 적힌 그대로 적용합니다. 규칙을 더 좋게 고치거나 빠진 경우를 채우지 않습니다. 규칙으로 정할 수 없으면 그 자리에 "정할 수 없음"이라고 씁니다.',
        'The student gives the situations. If one is missing, invent none and say only which kind is missing. Apply ④ of `solution.md` exactly as written: strengthen nothing and add no missing case. Where the rule cannot decide, print "can\'t decide" in that spot.',
      ],
      BLANK,
      [
        '결과는 "ai-card" 밑에 `id="dry-run"`인 구역 하나로 더합니다. 문서처럼 적지 말고 진짜 화면처럼 카드, 목록, 버튼으로 그립니다. 결과마다 밑에 어떤 규칙을 썼는지 한 줄을 붙입니다.',
        'Add the results as one section with `id="dry-run"` below "ai-card". Draw them in the shape of a real screen, with cards, lists and buttons, not as a written report. Under each result one line names the rule that was used.',
      ],
      BLANK,
      [
        '무엇을 못 하는지 먼저 말하지 않습니다. 물으면 아슬아슬한 상황에서 무엇이 나왔는지 되묻습니다. ⑥과 ⑦은 학생이 씁니다.',
        'Name no limit first. Asked for one, ask back what came out in the borderline situation. ⑥ and ⑦ are for the student to write.',
      ],
    ),
  ),
  lesson: 'ai-io',
  answer: {
    file: DESIGN_FILE,
    label: { ko: '내 AI 설계에 더하기 (solution.md)', en: 'Add to your AI’s design (solution.md)' },
    placeholder: text(
      [
        '설계 맨 끝에 이 줄을 쓰고, 그 밑에 ⑥과 ⑦을 적어요.',
        'Add this line at the end of your design and write ⑥ and ⑦ under it.',
      ],
      [HEADING.ko, HEADING.en],
    ),
  },
  prompt: {
    placeholder: {
      ko: '세 상황은 여기서 보내고, 찾은 것은 답 칸에 더해요',
      en: 'Situations go here, what you find in the answer box',
    },
    chips: [
      DRY_RUN,
      {
        ko: '시험 가동 결과 하나를 골라, 규칙을 어떻게 적용했는지 차례로 보여 줘',
        en: 'Take one result of the dry run and show me step by step how the rule was used',
      },
    ],
  },
  checks: [
    hasSection('dry-run', {
      id: 'zp-4-dry-run-on-page',
      capabilityId: 'evaluation',
      name: { ko: '페이지에 시험 가동 결과가 있나요?', en: 'The dry run is on the page' },
      whenFailed: {
        ko: `시험 가동 결과가 아직 없어요. 채팅에 “${DRY_RUN.ko}”라고 쓰고, 뒤에 세 상황을 적어서 보내요.`,
        en: `There’s no dry run yet. Write “${DRY_RUN.en}” in the chat, add your three situations and send it.`,
      },
    }),
    {
      id: 'zp-4-named-the-limits',
      capabilityId: 'model.foundation',
      type: 'file_state',
      target: DESIGN_FILE,
      pattern: String.raw`##\s*못 하는 것|##\s*What it can.?t do`,
      name: {
        ko: `설계에 “${HEADING.ko}” 줄이 있나요?`,
        en: `The design has the line “${HEADING.en}”`,
      },
      whenFailed: {
        ko: `${DESIGN_FILE}에 “${HEADING.ko}” 줄이 없어요. 답 칸의 맨 끝에 이 줄을 그대로 쓰고, 그 밑에 ⑥과 ⑦을 적은 다음 저장을 눌러요.`,
        en: `${DESIGN_FILE} doesn’t have the line “${HEADING.en}”. Add it at the end of the answer box, exactly like that, write ⑥ and ⑦ under it and press Save.`,
      },
    },
  ],
};
