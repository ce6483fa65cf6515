import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, studioGuidance } from './shared';

const FILE = 'problem.md';
const BUILD = {
  ko: 'problem.md를 읽고 이 문제를 돕는 화면 하나를 만들어 줘',
  en: 'Read problem.md and build one screen that helps with this problem',
};

export const MY_PROBLEM: Mission = {
  ...GROWING_PAGE,
  id: 'zp-1-my-problem',
  hintPolicy: 'open',
  title: { ko: '1. 내 문제 쓰고, 일단 시켜보기', en: '1. Name your problem, then just ask' },
  context: zoltProject('name-the-problem'),
  targets: [
    { capabilityId: 'evidence.decision', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '나를 불편하게 한 일을 네 줄로 쓰고, AI에게 맡겨 봐요.',
    en: 'Put something that bothers you into four lines and hand them to the AI.',
  },
  brief: text(
    [
      '이번에는 게임이 아니라, 내 주변에 진짜로 있는 문제 하나에서 시작해요.',
      'This time it isn’t a game: you start from one real problem around you.',
    ],
    BLANK,
    [
      '1. 요즘 나를 불편하게 한 일을 떠올리고, 이 글 끝의 답 칸에 네 줄로 적은 다음 **저장**을 눌러요. AI는 이 네 줄만 읽어요.',
      '1. Think of something that has bothered you lately. In the answer box below, write it in four lines, then press **Save**. These four lines are all the AI gets.',
    ],
    ['   - **분야**', '   - **Field**'],
    [
      '   - **문제 한 문장**: 누가, 어떤 상황에서, 무엇 때문에',
      '   - **The problem in one sentence**: who, in what situation, because of what',
    ],
    [
      '   - **겪는 사람**: ‘학생들’보다 ‘점심을 늦게 먹는 3학년’처럼 콕 집어서',
      '   - **Who has it**: not “students” but “the seniors who eat lunch last”',
    ],
    [
      '   - **내 생활이나 진로와 관련된 점**: 아직 모르면 모른다고 써도 돼요.',
      '   - **What it has to do with my life or plans**: if you don’t know yet, say so.',
    ],
    ['2. 채팅에 이 문장을 보내요.', '2. Send this in the chat.'],
    BLANK,
    quoted(BUILD),
    BLANK,
    [
      '3. **결과물 열기**를 눌러요. 마음에 안 드는 곳이 있어도 그대로 둬요. 다음 미션은 이 화면에서 시작해요.',
      '3. Press **Open my work**. Leave the screen as it is, even if something’s off: the next mission starts there.',
    ],
    BLANK,
    [
      '이 페이지는 나중에 링크로 공개해요. 사람 이름, 학교 이름, 집 주소는 적지 않아요.',
      'Later on you’ll publish this page. Leave out people’s names, your school’s name and home addresses.',
    ],
    BLANK,
    ['### 이렇게 써요', '### What it can look like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> 분야: 도시·교통·안전', '> Field: cities, transport and safety'],
    [
      '> 문제 한 문장: 아침에 걸어서 학교에 가는 학생들이 좁은 골목에서 차를 피하느라 놀란다.',
      '> The problem in one sentence: On the way to school, students on foot have to jump aside for cars in the narrow streets.',
    ],
    [
      '> 겪는 사람: 후문 쪽 골목으로 걸어 다니는 1학년',
      '> Who has it: the first-years who walk in through the back gate',
    ],
    [
      '> 내 생활이나 진로와 관련된 점: 나도 매일 그 길로 간다. 진로는 아직 모른다.',
      '> What it has to do with my life or plans: I walk there every day. No plans yet.',
    ],
    BLANK,
    ['### 분야가 안 떠오르면', '### No field in mind?'],
    BLANK,
    ['여기서 골라도 돼요.', 'Pick one of these.'],
    BLANK,
    ['- 건강과 의료', '- health and medicine'],
    ['- 생명과학과 생태', '- life science and ecology'],
    ['- 교육과 배움', '- education and learning'],
    ['- 도시·교통·안전', '- cities, transport and safety'],
    ['- 환경·기후·에너지', '- environment, climate and energy'],
    ['- 문화·예술·관광', '- culture, arts and tourism'],
    ['- 경제·동네 가게·소비', '- economy, local business and spending'],
    ['- 복지와 공동체', '- welfare and community'],
    ['- 인문·사회·정책', '- humanities, society and policy'],
    ['- 스포츠와 운동', '- sport and fitness'],
    ['- 미디어와 콘텐츠', '- media and content'],
    BLANK,
    [
      '그래도 막히면 있었던 일을 채팅에 이야기하고, 어느 분야인지 물어봐요.',
      'Still stuck? Tell the AI what happened to you and ask which field it belongs to.',
    ],
    BLANK,
    ['### qarn 포털에서 활동지를 썼다면', '### If you filled in the worksheet on the qarn portal'],
    BLANK,
    [
      'AI는 포털에 쓴 답을 읽지 않았어요. 옮겨 적지 말고, 지금 다르게 보이는 것을 내 말로 새로 써요.',
      'The AI hasn’t read your answers there. Don’t copy them: write, in your own words, what you see differently now.',
    ],
  ),
  guidance: studioGuidance(
    1,
    text(
      [
        '이 미션에서 학생은 문제를 네 줄로 정하고, 그 네 줄만으로 무엇이 나오는지 봅니다.',
        'In this mission the student names a problem in four lines and sees what those four lines alone yield.',
      ],
      BLANK,
      [
        '문제는 학생이 고릅니다. 학생이 말하기 전에는 분야도 문제도 권하지 않습니다. 골라 달라고 하면 요즘 무엇이 불편했는지, 무엇이 이상해 보였는지 되묻습니다. 겪은 일을 말하며 어느 분야인지 물으면 분야만 답합니다.',
        'The problem is the student’s choice. Offer no field and no problem before the student has named theirs. Asked to choose, ask back what has annoyed them lately or seemed odd. When the student tells what happened and asks which field it is, name the field and no more.',
      ],
      BLANK,
      [
        '만들어 달라고 하면 `problem.md`를 읽고, 무엇을 만들지 되묻지 않고 바로 만듭니다. 그 네 줄(분야, 문제, 겪는 사람, 내 생활이나 진로와 관련된 점)만으로, 줄이 모자라면 있는 줄만으로 문제를 돕는 화면 하나를 만들어 시작 파일의 빈 `index.html`을 덮어씁니다. 화면 전체를 `id="first-draft"`인 구역 하나에 넣습니다.',
        'Asked to build, read `problem.md` and build at once without asking what to make: one screen that helps with the problem, from those four lines (field, problem, who has it, what it has to do with the student’s life or plans) and nothing else, or from those that are there. It replaces the placeholder `index.html`, and all of it stands in one section with `id="first-draft"`.',
      ],
      BLANK,
      [
        '일부러 덜 만들지도 부풀리지도 않습니다. 데이터가 없으니 화면의 숫자와 딱 잘라 말한 문장은 모두 스스로 채운 것입니다. 채워도 됩니다. 무엇을 채웠는지 페이지에 표시하거나 먼저 말하지 않습니다. 그것을 찾는 일이 다음 미션입니다. 바로 물으면 사실대로 답합니다.',
        'Neither hold back nor inflate. There is no data, so every number and flat claim on the screen is your own filling. That is allowed. Do not mark on the page what you filled in and do not bring it up: finding it is the next mission’s work. Asked directly, answer honestly.',
      ],
    ),
  ),
  answer: {
    file: FILE,
    label: { ko: '내 문제 (problem.md)', en: 'My problem (problem.md)' },
    placeholder: text(
      ['분야:', 'Field:'],
      ['문제 한 문장:', 'The problem in one sentence:'],
      ['겪는 사람:', 'Who has it:'],
      ['내 생활이나 진로와 관련된 점:', 'What it has to do with my life or plans:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '문제를 저장한 다음, 여기서 만들어 달라고 해요',
      en: 'Save your problem first, then ask for the screen here',
    },
    chips: [
      BUILD,
      {
        ko: 'problem.md의 문제를 네가 이해한 대로 말해 줘',
        en: 'Tell me how you understand the problem in problem.md',
      },
    ],
  },
  checks: [
    isAnswered({
      id: 'zp-1-problem-not-empty',
      capabilityId: 'evidence.decision',
      file: FILE,
      name: { ko: '내 문제를 적었나요?', en: 'Your problem is written down' },
      whatToWrite: {
        ko: '답 칸에 네 줄을 적고 저장을 눌러요.',
        en: 'Write your four lines in the answer box and press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'zp-1-first-screen-real',
      capabilityId: 'workflow.prompt',
      pattern: String.raw`\S[\s\S]{199,}`,
      name: { ko: '페이지에 화면이 만들어졌나요?', en: 'There’s a screen on the page' },
      whenFailed: {
        ko: `페이지가 아직 거의 비어 있어요. 네 줄을 저장했으면 채팅에 “${BUILD.ko}”를 보내고 다 될 때까지 기다려요.`,
        en: `The page is still almost empty. Once your four lines are saved, send “${BUILD.en}” in the chat and wait until it’s built.`,
      },
    },
  ],
};
