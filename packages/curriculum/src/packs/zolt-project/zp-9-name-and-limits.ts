import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, hasSection, studioGuidance } from './shared';

const FILE = 'about.md';
/** The page must contain these words. The check accepts only small variations. */
const REFERENCE = { ko: '참고용 도구예요', en: 'This is a reference tool' };
const UNCHECKED = {
  ko: '확인하기 전에 AI가 만든 첫 화면',
  en: 'the first screen the AI made before anything was checked',
};
const NAME_IT = {
  ko: `about.md를 읽고 이름과 한 줄 소개를 페이지 맨 위에 넣어 줘. 도구 바로 밑에는 id가 limits인 구역을 만들어 ‘${REFERENCE.ko}’라고 쓰고, 틀릴 수 있는 곳과 사람이 확인할 것을 내가 쓴 그대로 넣어 줘. 첫 화면 위에는 ‘${UNCHECKED.ko}’이라고 적어 줘`,
  en: `Read about.md and put the name and the one-line intro at the very top of the page. Right under the tool add a section with the id limits: it says ‘${REFERENCE.en}’, then where it can be wrong and what a person must check, just as I wrote them. Above the first screen write ‘${UNCHECKED.en}’`,
};

export const NAME_AND_LIMITS: Mission = {
  ...GROWING_PAGE,
  id: 'zp-9-name-and-limits',
  hintPolicy: 'guarded',
  title: {
    ko: '9. 이름 붙이고, 어디까지 믿어도 되는지·사람이 판단할 것 적기',
    en: '9. Name it, and write down its limits and what stays human',
  },
  context: zoltProject('name-and-limits', 'public-csv', 'self'),
  targets: [
    { capabilityId: 'evaluation', targetLevel: 3, weight: 'primary', face: 'eval.model' },
    { capabilityId: 'evidence.decision', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '도구에 이름을 붙이고, 어디까지 믿어도 되는지 화면에 적어요.',
    en: 'Give your tool a name and say on the screen how far people can trust it.',
  },
  brief: text(
    ['# 처음 온 사람도 알 수 있게', '# Make it clear to a newcomer'],
    BLANK,
    [
      '도구는 돌아가는데 이름이 없어요. 처음 연 사람은 이게 무엇인지, 얼마나 믿어도 되는지 몰라요.',
      'Your tool works, but it has no name. Someone who opens it for the first time can’t tell what it is or how far to trust it.',
    ],
    BLANK,
    [
      '1. 이 글 끝의 답 칸에 네 줄을 적고 **저장**을 눌러요.',
      '1. Write four lines in the answer box below and press **Save**.',
    ],
    ['   - **이름**: 무엇을 돕는지 보이게', '   - **Name**: one that shows what it helps with'],
    [
      '   - **한 줄 소개**: ‘___가 ___할 때 ___를 돕는 도구’',
      '   - **One-line intro**: “Helps ___ to ___ when ___”',
    ],
    [
      '   - **틀릴 수 있는 곳**: ‘___가 없어서 ___는 맞지 않을 수 있어요.’',
      '   - **Where it can be wrong**: “It doesn’t know ___, so ___ may be off.”',
    ],
    [
      '   - **사람이 확인할 것**: ‘___는 ___가 직접 보고 정해요.’',
      '   - **What a person must check**: “___ looks at ___ and decides.”',
    ],
    ['2. 채팅에 이 문장을 보내요.', '2. Send this in the chat.'],
    BLANK,
    quoted(NAME_IT),
    BLANK,
    [
      '**id**는 페이지의 구역에 붙은 이름표예요. 화면에는 안 보이지만, AI도 검사도 그걸로 구역을 찾아요.',
      'An **id** is the label of a section. You don’t see it on the page, but the AI and the checks use it to find the section.',
    ],
    BLANK,
    ['3. **결과물 열기**를 누르고 확인해요.', '3. Press **Open my work** and check.'],
    ['   ☐ 이름만 봐도 무엇을 돕는지 알 수 있어요.', '   ☐ The name alone says what it helps with.'],
    [
      '   ☐ 틀릴 수 있는 곳은 ‘완벽하지 않아요’가 아니라, 무엇이 왜 빠졌는지 말해요.',
      '   ☐ The limit doesn’t just say “not perfect”: it says what’s missing and why.',
    ],
    ['   ☐ 사람이 정해야 하는 것이 하나 있어요.', '   ☐ There’s one thing that a person has to decide.'],
    ['   ☐ 도구 바로 밑에 그 두 줄이 보여요.', '   ☐ Both lines show right under the tool.'],
    [
      '   ☐ 미션 1의 화면 위에 확인하기 전이라는 말이 있어요.',
      '   ☐ The screen from mission 1 is marked as made before anything was checked.',
    ],
    BLANK,
    [
      '검사는 페이지에서 ‘참고용’이라는 말을 찾아요. 다른 말로 바꾸면 통과하지 못해요.',
      'The checks look for the words “reference tool” on the page. Other words won’t pass.',
    ],
    BLANK,
    ['### 왜 첫 화면에도 적나요', '### Why mark the first screen?'],
    BLANK,
    [
      '미션 1의 화면은 데이터를 보기 전에 만들었어요. 그런데 지금 읽어도 다 확인한 말처럼 보여요. 다음 미션에서는 이 페이지를 공개해요. 이제 보니 틀린 문장이 있으면 AI에게 지워 달라고 해도 돼요.',
      'The screen from mission 1 was made before you had any data, yet it still reads as if all of it had been checked. In the next mission this page goes public. If you know by now that a sentence is wrong, you can ask the AI to delete it.',
    ],
    BLANK,
    ['### 사람이 정할 것은 어디에 있나요', '### Where does a person decide?'],
    BLANK,
    [
      '안전, 건강, 법, 누군가의 앞날, 돈, 개인 정보와 관련된 문제에는 꼭 사람이 정해야 하는 것이 하나 있어요. 그게 무엇인지는 이 문제를 고른 내가 제일 잘 알아요.',
      'Problems that involve safety, health, the law, someone’s future, money or private information always have one call that a person must make. You know the problem best, so you know which.',
    ],
    BLANK,
    ['### 이렇게 써요', '### What it can look like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> 이름: 집에 가는 길', '> Name: The Way Home'],
    [
      '> 한 줄 소개: 1학년이 학교를 나설 때 덜 위험한 길을 고르게 돕는 도구',
      '> One-line intro: Helps first-years to choose a safer street when they leave school',
    ],
    [
      '> 틀릴 수 있는 곳: 신고된 사고만 있어서, 아슬아슬하게 피한 일은 안 보여요.',
      '> Where it can be wrong: It only knows reported accidents, so near misses don’t show.',
    ],
    [
      '> 사람이 확인할 것: 오늘 공사하는 길인지는 걷는 사람이 직접 보고 정해요.',
      '> What a person must check: Whoever is walking looks for roadworks and decides.',
    ],
  ),
  guidance: studioGuidance(
    9,
    text(
      [
        '이 미션에서 학생은 도구의 이름을 정하고, 어디까지 믿어도 되는지와 사람이 정할 것을 화면에 적습니다.',
        'In this mission the student names the tool and says on the screen how far it can be trusted and what a person decides.',
      ],
      BLANK,
      [
        '이름, 소개, 한계, 사람이 정할 것은 학생이 정합니다. `about.md`를 저장하기 전에는 이름 후보도 한계 목록도 쓰지 않습니다. 막히면 무엇을 정해야 하는지만 다시 말합니다.',
        'Name, intro, limit and the human call are the student’s decisions. Before `about.md` is saved, offer no names and write no list of limits. If the student is stuck, say again only what has to be decided.',
      ],
      BLANK,
      [
        '안전, 건강, 법, 누군가의 앞날, 돈, 개인 정보에 닿는 도구에는 사람이 정해야 하는 것이 꼭 하나 있습니다. 대신 골라 주지 않습니다. 학생이 정말 못 찾으면 한 번만 묻습니다: 이 도구가 틀렸는데 믿으면 누가 무엇을 잃나요?',
        'A tool that touches safety, health, the law, someone’s future, money or private information always has one call that a person must make. Do not choose it for the student. If they truly find none, ask once: who loses what when the tool is wrong and people trust it?',
      ],
      BLANK,
      ['부탁하면 세 가지만 더합니다.', 'On the request add exactly three things:'],
      [
        '① 맨 위에 `about.md`의 이름과 한 줄 소개. id는 붙이지 않습니다.',
        '① at the very top, the name and the one-line intro of `about.md`, without an id',
      ],
      [
        `② "tool" 바로 밑, "source" 위에 \`id="limits"\`인 구역: "${REFERENCE.ko}"라는 말, 틀릴 수 있는 곳, 사람이 확인할 것`,
        `② directly under "tool", ahead of "source", a section with \`id="limits"\`: the words "${REFERENCE.en}", where it can be wrong, what a person must check`,
      ],
      [
        `③ "first-draft" 안의 맨 위에 한 줄: "${UNCHECKED.ko}". 이 구역은 지우지 않습니다. 학생이 짚은 문장만 지울 수 있습니다.`,
        `③ inside "first-draft", at its top, the line "${UNCHECKED.en}". Never delete that section; only a sentence that the student names may go.`,
      ],
    ),
  ),
  answer: {
    file: FILE,
    label: { ko: '이름과 한계 (about.md)', en: 'Name and limits (about.md)' },
    placeholder: text(
      ['이름:', 'Name:'],
      ['한 줄 소개:', 'One-line intro:'],
      ['틀릴 수 있는 곳:', 'Where it can be wrong:'],
      ['사람이 확인할 것:', 'What a person must check:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '네 줄을 저장한 다음, 여기서 넣어 달라고 해요',
      en: 'Save your four lines first, then ask for them here',
    },
    chips: [
      NAME_IT,
      {
        ko: 'about.md에 쓴 한계를 처음 보는 사람이 읽으면 무엇이 궁금할까?',
        en: 'What would a newcomer still wonder after reading my limits in about.md?',
      },
    ],
  },
  checks: [
    isAnswered({
      id: 'zp-9-about-not-empty',
      capabilityId: 'evidence.decision',
      file: FILE,
      name: { ko: '이름과 한계를 적었나요?', en: 'The name and limits are written down' },
      whatToWrite: {
        ko: '답 칸에 네 줄을 적고 저장을 눌러요.',
        en: 'Write your four lines in the answer box and press Save.',
      },
    }),
    hasSection('limits', {
      id: 'zp-9-limits-section',
      capabilityId: 'evaluation',
      name: { ko: '페이지에 한계를 적은 구역이 있나요?', en: 'The page has a section for the limits' },
      whenFailed: {
        ko: '한계를 적은 구역이 없어요. AI에게 도구 바로 밑에 id가 limits인 구역을 만들고 about.md의 마지막 두 줄을 넣어 달라고 해요.',
        en: 'There’s no section for the limits. Ask the AI to add one with the id limits right under the tool, with the last two lines of about.md.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'zp-9-says-its-a-reference',
      capabilityId: 'evaluation',
      pattern: '참고용|참고 도구|[Rr]eference tool',
      name: { ko: '페이지에 참고용이라는 말이 있나요?', en: 'The page says that it’s a reference tool' },
      whenFailed: {
        ko: `페이지에 ‘참고용’이라는 말이 없어요. AI에게 도구 바로 밑에 “${REFERENCE.ko}”라고 써 달라고 해요.`,
        en: `The words “reference tool” aren’t on the page. Ask the AI to write “${REFERENCE.en}” right under the tool.`,
      },
    },
  ],
};
