/*
 * Defines the mission in which a student writes a short spec and has the AI turn the project page
 * into a working tool fed by the dataset. The spec is saved first, because the guidance lets the
 * AI build nothing before that. The AI then reads the spec, computes the values from the whole CSV
 * and takes the limits of the data from the notes of the earlier mission. The tool goes to the top
 * with its source right below, and the older sections move down without being deleted. The checks
 * cover the spec, the tool and the source.
 */
import { isAnswered } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, hasSection, studioGuidance } from './shared';

/**
 * The answer box saves the spec here, the first check reads it, and the AI builds from it. The
 * build request, the guidance and the label of the answer write the name out literally, so a
 * rename has to reach them as well. The five placeholder lines repeat the five bullets in the
 * brief, and the worked example fills in the same five, so a line added to one belongs in all
 * three. The last line should be something visible on the page, as in the example: choose 4 pm and
 * the streets with the most accidents come first.
 */
const FILE = 'product.md';
/**
 * Packs the whole change into one message: what to read, where the values come from, where the
 * tool and its source go, and what happens to the rest. Without the part about the source, the
 * check for that section would stay failed after a successful build. Without the part about moving
 * things down, the AI might replace the page, and with it the sections data, chart and revised
 * that the checks of the earlier missions are given. The brief, the first chip and the failure
 * message of the tool check share this object, so the wording stays the same in all of them.
 */
const BUILD = {
  ko: 'product.md를 읽고 data/dataset.csv의 값으로 페이지 맨 위에 도구를 만들어 줘. 바로 밑에 출처를 적고, 전에 만든 것은 지우지 말고 그 아래로 내려 줘',
  en: 'Read product.md and build the tool at the very top of the page, with values from data/dataset.csv. Put the source right under it, and move what’s there below without deleting any of it',
};

/**
 * The ids tool and source in the guidance are the words passed to hasSection, so each pair has to
 * change together. If the source is missing, the message asks for that section alone instead of
 * quoting the build request again, so a finished tool need not be built twice. For a sample file
 * the source line must say that the data is made up and name the dataset it stands for; the brief
 * and the guidance both spell that wording out. Inputs are wrapped in their label, which connects
 * the two without giving the input an id.
 */
export const BUILD_THE_TOOL: Mission = {
  ...GROWING_PAGE,
  id: 'zp-8-build-the-tool',
  hintPolicy: 'open',
  title: {
    ko: '8. 설계서 쓰고, 내 데이터로 도는 도구 만들기',
    en: '8. Write the spec, build a tool that runs on my data',
  },
  context: zoltProject('build-the-tool', 'public-csv'),
  targets: [
    { capabilityId: 'workflow.prompt', targetLevel: 4, weight: 'primary' },
    { capabilityId: 'workflow.agent', targetLevel: 4, weight: 'secondary' },
  ],
  summary: {
    ko: '누가 언제 열지부터 정하고, 내 데이터로 도는 도구를 만들어요.',
    en: 'Decide who opens it and when, then have a tool built that runs on your data.',
  },
  brief: text(
    [
      '지금 페이지는 프로젝트를 설명해요. 이제 누구든 열면 바로 무언가를 정할 수 있는 도구로 바꿔요.',
      'So far your page describes a project. Now it becomes a tool: whoever opens it can decide something.',
    ],
    BLANK,
    [
      '1. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요.',
      '1. Write five lines in the answer box below and press **Save**.',
    ],
    [
      '   - **누가 언제 여는 도구인가**: ‘모두’ 말고 한 사람, 한 순간을 떠올려요.',
      '   - **Who opens it, when, and what it is**: not “everyone”. Picture one person at one moment.',
    ],
    ['   - **형태**: 아래에서 하나만 골라요.', '   - **Kind of tool**: choose just one from below'],
    [
      '   - **화면 두세 개**: 도구를 이루는 부분이에요. 꼭 봐야 하는 것만 넣어요.',
      '   - **Two or three screens**: the parts of your tool, with only what people have to see',
    ],
    [
      '   - **핵심 기능**: 한 개에서 세 개. 이름과, 어떤 판단을 돕는지',
      '   - **Key features**: one to three, each with a name and the judgement it helps with',
    ],
    [
      '   - **완성 조건**: 페이지를 열어 보면 알 수 있는 것',
      '   - **Done when**: something you can tell by opening the page',
    ],
    ['2. 채팅에 이 문장을 보내요.', '2. Send this in the chat.'],
    BLANK,
    quoted(BUILD),
    BLANK,
    [
      '3. **결과물 열기**를 눌러요. 완성 조건대로 되나요? 도구 바로 밑에 출처가 있나요?',
      '3. Press **Open my work**. Is your “done when” true? Is the source right under the tool?',
    ],
    BLANK,
    [
      '출처가 없으면, 데이터에서 온 숫자도 미션 1에서 AI가 채운 숫자와 똑같아 보여요. 준비된 데이터를 썼다면 연습용이라는 말도 있어야 해요. 이렇게요.',
      'Without a source, numbers from data look just like the ones the AI filled in back in mission 1. If you used ready-made data, the line also has to say that it’s made up for practice, like this.',
    ],
    BLANK,
    [
      '> 연습용으로 지어낸 데이터. 원래 데이터: 서울특별시, 서울 열린데이터광장, 시간별 대기질, 2025년 3월',
      '> Made-up practice data, standing in for: Seoul Metropolitan Government, Seoul Open Data Plaza, hourly air quality, March 2025',
    ],
    BLANK,
    [
      '전에 만든 것은 도구 아래에 남아서, 왜 이런 도구가 됐는지 보여 줘요.',
      'What you made before stays below the tool. It shows why the tool looks the way it does.',
    ],
    BLANK,
    ['### 도구의 형태 여섯 가지', '### Six kinds of tool'],
    BLANK,
    ['- 한눈에 보는 데이터 화면', '- a dashboard of the data'],
    ['- 구간마다 알려 주는 안내', '- a guide to each stretch of a route'],
    ['- 골라 주는 추천 화면', '- a screen that recommends'],
    ['- 조심하라고 알려 주는 화면', '- a warning of risks'],
    ['- 여러 곳을 비교하는 화면', '- a comparison of places'],
    ['- 찾는 것을 돕는 화면', '- a search aid'],
    BLANK,
    ['### 이렇게 써요', '### What it can look like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 누가 언제 여는 도구인가: 1학년이 교문을 나서기 전에 여는 길 안내',
      '> Who opens it, when, and what it is: first-years, before they leave through the gate, a guide to the streets',
    ],
    ['> 형태: 구간마다 알려 주는 안내', '> Kind of tool: a guide to each stretch of a route'],
    [
      '> 화면 두세 개: 길 고르기, 고른 길의 시간별 사고',
      '> Two or three screens: choosing a street, its accidents by the hour',
    ],
    [
      '> 핵심 기능: 시간 고르기 (지금 어느 길을 피할지 정한다)',
      '> Key features: choosing the hour (which street to avoid right now)',
    ],
    [
      '> 완성 조건: 오후 4시를 고르면 사고가 많은 길부터 나온다.',
      '> Done when: I choose 4 pm and the streets with the most accidents come first.',
    ],
    BLANK,
    [
      '‘AI 기능’이라고만 쓰면 AI도 무엇을 만들지 몰라요. 무엇을 고르고 무엇이 나오는지 써요.',
      'Write just “AI feature” and not even the AI knows what to build. Say what people choose and what comes out.',
    ],
  ),
  guidance: studioGuidance(
    8,
    text(
      [
        '이 미션에서 학생은 도구의 설계서를 쓰고, 자기 데이터로 도는 도구를 만들게 합니다.',
        'In this mission the student writes the spec of a tool and has it built to run on their own data.',
      ],
      BLANK,
      [
        '형태, 화면, 기능은 학생이 정합니다. `product.md`를 저장하기 전에는 만들지 않습니다. 그냥 만들어 달라고 해도 누가 언제 여는 도구인지 한 문장을 먼저 받습니다.',
        'Kind of tool, screens and features are the student’s decisions. Build nothing before `product.md` is saved. Even told to just make something, first get one sentence: who opens it, when, and what it is.',
      ],
      BLANK,
      [
        '`product.md`에 적힌 것을 만듭니다. 화면의 모든 값은 `data/dataset.csv`를 끝까지 읽고 계산합니다. 값을 지어내지 않습니다. 이 파일로 할 수 없는 기능이 있으면 채우지 말고 말합니다. 필요한 값은 페이지 안에 넣어 두고, 파일 전체를 옮기지 않습니다.',
        'Build what `product.md` says. Compute every value on the screen from all of `data/dataset.csv`. Invent nothing; report a feature that the file cannot feed instead of filling it. Put the values that the tool needs into the page itself, not the whole file.',
      ],
      BLANK,
      [
        '`data-notes.md`의 조심할 것과 알 수 없는 것을 읽습니다. 데이터가 받쳐 주지 않는 말(안전해요, 괜찮아요, 문제없어요)을 화면에 쓰지 않습니다.',
        'Read in `data-notes.md` what to watch out for and what the data cannot tell. Put no claim on the screen that the data does not support, such as safe, fine or no problem.',
      ],
      BLANK,
      [
        '페이지를 새로 만들지 말고 자리만 바꿉니다. 맨 위에 `id="tool"`인 구역, 바로 밑에 `id="source"`인 구역, 그 아래에 앞 미션의 구역을 순서대로 내립니다. 하나도 지우지 않습니다. "source"에는 데이터의 이름, 낸 곳, 시기를 적습니다. `data/samples`의 파일이면 이렇게 적습니다: "연습용으로 지어낸 데이터. 원래 데이터: 서울특별시, 서울 열린데이터광장, (이름과 시기)". 입력 칸과 이름표는 id 없이 `label`로 감쌉니다.',
        'Do not rebuild the page, only rearrange it: at the very top a section with `id="tool"`, directly under it one with `id="source"`, and below them the sections of earlier missions in their order, none deleted. "source" names the data, its publisher and its date. For a file of `data/samples` it reads: "Made-up practice data, standing in for: Seoul Metropolitan Government, Seoul Open Data Plaza, (name and date)". Wrap inputs in their `label` instead of joining them by an id.',
      ],
    ),
  ),
  answer: {
    file: FILE,
    label: { ko: '도구 설계서 (product.md)', en: 'The tool’s spec (product.md)' },
    placeholder: text(
      ['누가 언제 여는 도구인가:', 'Who opens it, when, and what it is:'],
      ['형태:', 'Kind of tool:'],
      ['화면 두세 개:', 'Two or three screens:'],
      ['핵심 기능:', 'Key features:'],
      ['완성 조건:', 'Done when:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '설계서를 저장한 다음, 여기서 만들어 달라고 해요',
      en: 'Save the spec first, then ask for the tool here',
    },
    chips: [
      BUILD,
      {
        ko: '도구의 숫자 하나를 골라, 어떻게 계산했는지 보여 줘',
        en: 'Pick one of the tool’s numbers and show me how you worked it out',
      },
    ],
  },
  checks: [
    isAnswered({
      id: 'zp-8-spec-not-empty',
      capabilityId: 'workflow.prompt',
      file: FILE,
      name: { ko: '도구 설계서를 적었나요?', en: 'The tool’s spec is written' },
      whatToWrite: {
        ko: '답 칸에 다섯 줄을 적고 저장을 눌러요. 누가 언제 열지부터 써요.',
        en: 'Write five lines in the answer box, beginning with who opens it and when, and press Save.',
      },
    }),
    hasSection('tool', {
      id: 'zp-8-tool-on-page',
      capabilityId: 'workflow.agent',
      name: { ko: '페이지에 도구가 있나요?', en: 'The tool is on the page' },
      whenFailed: {
        ko: `도구가 아직 페이지에 없어요. 설계서를 저장했으면 채팅에 “${BUILD.ko}”를 보내요.`,
        en: `The tool isn’t on the page yet. Once your spec is saved, send “${BUILD.en}” in the chat.`,
      },
    }),
    hasSection('source', {
      id: 'zp-8-shows-the-source',
      capabilityId: 'workflow.agent',
      name: { ko: '페이지에 출처 구역이 있나요?', en: 'The page has a section for the source' },
      whenFailed: {
        ko: '출처 구역이 없어요. AI에게 도구 바로 밑에 데이터의 이름, 낸 곳, 시기를 적은 구역을 더해 달라고 해요.',
        en: 'There’s no section for the source. Ask the AI to add one right under the tool, with the data’s name, publisher and date.',
      },
    }),
  ],
};
