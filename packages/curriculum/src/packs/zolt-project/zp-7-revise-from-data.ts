/*
 * Defines the mission in which a student reads a fact, its meaning and a judgement off the chart
 * and revises the AI's design because of them. It goes on with the design file of an earlier
 * mission instead of starting a new one: the student appends a fixed heading and four lines, then
 * asks the AI to carry the change over to the card on the page. The heading ties the steps
 * together, as the student types it, the AI looks below it and the first check searches for it.
 * The second check looks for the marker that the AI leaves on the page.
 */
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, hasSection, studioGuidance } from './shared';
import { DESIGN_FILE } from './zp-3-design-one-ai';

/**
 * The student copies this line, the AI reads what stands below it, and the first check finds it,
 * so the brief, placeholder, guidance and messages all take it from here. The pattern of that
 * check spells both wordings out by hand and has to change along with it. It accepts either
 * language whatever the student's own, and any amount of space after the two hash signs, so ##What
 * the data changed passes as well. The spaces between the words must be single, so a doubled space
 * there fails.
 */
const HEADING = { ko: '## 데이터를 보고 바꾼 것', en: '## What the data changed' };
/**
 * Points the AI to the end of the file, which fits because the brief has the student add the
 * heading and four lines there. Keeping the first design beside the new one is part of the
 * request, since the brief then asks the student to compare the two; overwriting the card would
 * leave nothing to compare. The request for a mark leads to the element with the id revised that
 * the guidance prescribes and the second check is given. The failure message of that check quotes
 * this sentence again, on condition that the lines have been saved.
 */
const UPDATE_CARD = {
  ko: 'solution.md의 맨 끝을 읽고 AI 카드를 고쳐 줘. 처음 설계는 지우지 말고 나란히 두고, 바뀐 곳을 표시해 줘',
  en: 'Read the end of solution.md and update the AI card. Keep my first design beside it and mark what changed',
};

/**
 * The file name comes from zp-3-design-one-ai, so both missions work on one design. As the answer
 * box already holds that design, content alone would prove nothing, and the first check searches
 * for the added heading instead. Deciding that nothing changes is a valid outcome: the guidance
 * still has the AI place the marker, now carrying the student's reason, so the page check can
 * pass. The example shows what a fact needs, a number and a comparison: 32 accidents at 4 pm,
 * twice as many as at 8 am, which means 16 in the morning.
 */
export const REVISE_FROM_DATA: Mission = {
  ...GROWING_PAGE,
  id: 'zp-7-revise-from-data',
  hintPolicy: 'guarded',
  title: {
    ko: '7. 그래프가 말한 것 읽고, 설계 고치기',
    en: '7. Read what the chart says, then revise your design',
  },
  context: zoltProject('revise-from-data', 'public-csv'),
  targets: [
    { capabilityId: 'evidence.decision', targetLevel: 4, weight: 'primary' },
    { capabilityId: 'model.foundation', targetLevel: 4, weight: 'secondary' },
  ],
  summary: {
    ko: '그래프에서 읽은 것으로 AI의 설계를 다시 봐요.',
    en: 'Look at your AI’s design again with what you read off the chart.',
  },
  brief: text(
    [
      '처음 설계는 데이터를 보기 전에 썼어요. 이제 그래프가 있어요. 설계는 그대로여도 될까요?',
      'You wrote your design before you had any data. Now there’s a chart. Does the design still hold?',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고 그래프에서 눈에 띄는 곳을 찾아요. 무엇과 비교해서 크거나 작은가요?',
      '1. Press **Open my work** and find a spot on the chart that stands out. Large or small compared with what?',
    ],
    [
      `2. 이 글 끝의 답 칸에 지난번 설계가 들어 있어요. 지우지 말고 맨 끝에 \`${HEADING.ko}\`이라고 쓴 다음, 그 밑에 네 줄을 채우고 **저장**을 눌러요.`,
      `2. Your design is in the answer box below. Don’t delete it: add the line \`${HEADING.en}\` at the end, fill in four lines under it and press **Save**.`,
    ],
    BLANK,
    '```',
    [HEADING.ko, HEADING.en],
    ['사실:', 'Fact:'],
    ['해석:', 'Reading:'],
    ['도구를 사용하는 사람이 판단할 수 있어야 하는 것:', 'What the user has to be able to judge:'],
    ['설계에서 바뀐 것:', 'What changed in the design:'],
    '```',
    BLANK,
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(UPDATE_CARD),
    BLANK,
    [
      '4. **결과물 열기**를 눌러요. 처음 설계와 새 설계가 나란히 있나요? 바뀐 곳에 표시가 있나요?',
      '4. Press **Open my work**. Are the first design and the new one side by side? Is the change marked?',
    ],
    BLANK,
    ['### 세 가지는 서로 달라요', '### Three different things'],
    BLANK,
    [
      '헷갈리면 **수업 보기**를 눌러 사실, 해석, 판단을 다시 골라 봐요.',
      'Not sure which is which? Press **Open lesson** and climb from fact to reading to judgement again.',
    ],
    BLANK,
    [
      '- **사실**: 데이터에 보이는 것. ‘많다’로는 모자라요. 무엇에 비해 얼마나 많은지 써요.',
      '- **Fact**: what the data shows. “A lot” isn’t enough: say how much more, and than what.',
    ],
    ['- **해석**: 그게 내 문제에서 뜻하는 것', '- **Reading**: what that means for your problem'],
    [
      '- **판단**: 그래서 도구를 사용하는 사람이 정할 수 있어야 하는 것',
      '- **Judgement**: what people who use your tool need to be able to decide because of that',
    ],
    BLANK,
    ['### 무엇을 바꿀 수 있나요', '### What could change?'],
    BLANK,
    ['하나만 바꿔도 돼요.', 'One change is enough.'],
    BLANK,
    [
      '- **받는 것**: 쓸모없는 칸을 빼거나, 새로 필요해진 값을 넣어요.',
      '- **What it takes in**: drop a column that’s no use, or add a value you now need.',
    ],
    ['- **규칙**: 먼저 볼 것을 바꿔요.', '- **The rule**: put something else first.'],
    [
      '- **알려 주는 결과**: 데이터로 뒷받침할 수 없는 말은 약하게 고쳐요.',
      '- **What it gives back**: tone down what the data doesn’t support.',
    ],
    BLANK,
    [
      '바꿀 것이 없다고 정해도 괜찮아요. 그럴 때는 처음 설계를 뒷받침하는 숫자를 적어요.',
      'You may also decide that nothing changes. Then write down the numbers that back up your first design.',
    ],
    BLANK,
    ['### 이렇게 써요', '### What it can look like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 사실: 걷다가 난 사고는 오후 4시에 32건으로, 아침 8시의 두 배다.',
      '> Fact: There were 32 pedestrian accidents at 4 in the afternoon, twice as many as at 8 in the morning.',
    ],
    [
      '> 해석: 학교에 갈 때보다 집에 갈 때가 더 위험하다.',
      '> Reading: The way home is more dangerous than the way there.',
    ],
    [
      '> 도구를 사용하는 사람이 판단할 수 있어야 하는 것: 집에 갈 때 어느 길로 걸을지',
      '> What the user has to be able to judge: which way to walk home',
    ],
    [
      '> 설계에서 바뀐 것: 규칙에 시간을 넣었다. 오후에는 오후 사고가 많은 길을 먼저 보여 준다.',
      '> What changed in the design: The rule now looks at the time. In the afternoon, streets with many afternoon accidents come first.',
    ],
  ),
  guidance: studioGuidance(
    7,
    text(
      [
        '이 미션에서 학생은 그래프에서 사실, 해석, 판단을 나눠 읽고, 그것 때문에 설계를 고칩니다.',
        'In this mission the student reads fact, reading and judgement off the chart, and revises the design because of them.',
      ],
      BLANK,
      [
        '데이터가 무엇을 뜻하는지는 학생이 읽습니다. 사실과 해석을 쓰기 전에는 결론을 말하지 않습니다. 그래프가 무슨 뜻이냐고 물으면 대신 읽어 주지 않고, 눈에 띄는 곳 두 군데를 가리키며 무엇과 비교해서 큰지 묻습니다. 학생이 쓴 사실이 그래프와 맞는지 물으면 맞는지만 답합니다.',
        'What the data means is for the student to read. State no conclusion before the student has written the fact and the reading. Asked what a chart means, do not read it for them: point at two places that stand out and ask what they are large compared with. Asked whether the student’s fact matches the chart, say only whether it does.',
      ],
      BLANK,
      [
        `고쳐 달라고 하면 \`solution.md\`의 "${HEADING.ko}" 밑을 읽고 "ai-card" 구역을 새 설계(받는 것, 규칙, 알려 주는 결과)로 고칩니다. 처음 설계는 하나도 지우지 않고, 데이터를 보고 바뀐 것과 나란히 둡니다. 바뀐 곳에는 "ai-card" 안에 \`id="revised"\`인 표시를 넣습니다. 학생이 쓰지 않은 것은 바꾸지 않습니다. 바꿀 것이 없다고 썼으면 표시에 그 이유를 그대로 넣습니다.`,
        `Asked for the update, read what stands under "${HEADING.en}" in \`solution.md\` and bring the section "ai-card" to the revised design (input, rule, output). Delete nothing of the first design: keep it side by side with what the data changed. Put a marker with \`id="revised"\` inside "ai-card" at what changed. Change nothing that the student did not write. If the student decided that nothing changes, the marker carries their reason as written.`,
      ],
    ),
  ),
  lesson: 'insight-ladder',
  answer: {
    file: DESIGN_FILE,
    label: { ko: '내 AI 설계 고치기 (solution.md)', en: 'Revise your AI’s design (solution.md)' },
    placeholder: text(
      [
        '설계 맨 끝에 이 줄을 쓰고, 그 밑에 네 줄을 적어요.',
        'Add this line at the end of your design and write four lines under it.',
      ],
      [HEADING.ko, HEADING.en],
    ),
  },
  prompt: {
    placeholder: {
      ko: '읽은 것을 저장한 다음, 여기서 카드를 고쳐요',
      en: 'Save what you read first, then ask for the card here',
    },
    chips: [
      UPDATE_CARD,
      {
        ko: 'solution.md에 쓴 사실이 그래프의 숫자와 맞아?',
        en: 'Does the fact I wrote in solution.md match the numbers on the chart?',
      },
    ],
  },
  checks: [
    {
      id: 'zp-7-revised-the-design',
      capabilityId: 'evidence.decision',
      type: 'file_state',
      target: DESIGN_FILE,
      pattern: String.raw`##\s*데이터를 보고 바꾼 것|##\s*What the data changed`,
      name: {
        ko: `설계에 “${HEADING.ko}” 줄이 있나요?`,
        en: `The design has the line “${HEADING.en}”`,
      },
      whenFailed: {
        ko: `${DESIGN_FILE}에 “${HEADING.ko}” 줄이 없어요. 답 칸의 맨 끝에 이 줄을 그대로 쓰고, 그 밑에 네 줄을 적은 다음 저장을 눌러요.`,
        en: `${DESIGN_FILE} doesn’t have the line “${HEADING.en}”. Add it at the end of the answer box, exactly like that, write four lines under it and press Save.`,
      },
    },
    hasSection('revised', {
      id: 'zp-7-revision-on-page',
      capabilityId: 'model.foundation',
      name: { ko: '페이지에 고친 설계의 표시가 있나요?', en: 'The page marks the revised design' },
      whenFailed: {
        ko: `고친 설계가 아직 페이지에 없어요. 답 칸을 저장했으면 채팅에 “${UPDATE_CARD.ko}”를 보내요.`,
        en: `The revised design isn’t on the page yet. Once your lines are saved, send “${UPDATE_CARD.en}” in the chat.`,
      },
    }),
  ],
};
