import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { SHARED } from './shared';

const STARTER = { ko: '마인크래프트 만들어줘', en: 'Make Minecraft' };

export const JUST_ASK: Mission = {
  ...SHARED,
  id: 'mb-1-just-ask',
  title: { ko: '1. 그냥 시켜보기', en: '1. Just ask' },
  context: minecraftContext('delegate-blind'),
  targets: [{ capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'primary' }],
  summary: {
    ko: '한 문장만 보내고, AI가 무엇을 만드는지 봐요.',
    en: 'Send one sentence and see what the AI makes of it.',
  },
  brief: text(
    ['한 문장만 보내면 AI는 무엇을 만들까요?', 'What does the AI build when it gets a single sentence?'],
    BLANK,
    ['1. 채팅에 이 문장을 그대로 보내요.', '1. Send this sentence in the chat, just as it is.'],
    BLANK,
    quoted(STARTER),
    BLANK,
    [
      '2. 다 만들어지면 게임을 해 봐요. 안 보이면 **결과물 열기**를 눌러요.',
      '2. When it’s built, play it. Can’t see it? Press **Open my work**.',
    ],
    BLANK,
    [
      '떠올렸던 게임이 맞나요? 무엇이 빠졌나요? 다음 미션은 거기서 시작해요.',
      'Is it the game you had in mind? What’s missing? The next mission starts there.',
    ],
  ),
  guidance: text(
    [
      '이 미션에서 학생은 한 문장만 맡겼을 때 무엇이 나오는지 봅니다.',
      'In this mission the student sees what a single sentence yields.',
    ],
    BLANK,
    [
      '만들어 달라고 하면 되묻지 않고 바로 만듭니다. 요청 전체를 한 번에, 프로젝트 맨 위의 `index.html` 파일 하나로 끝냅니다. 그 파일만 열면 게임이 돌아가야 합니다. 학생이 채울 자리(할 일 메모, 빈 함수)는 남기지 않습니다.',
      'When asked to build, ask nothing back and build at once. Finish the whole request in one go, as a single `index.html` at the top of the project that runs as soon as it is opened. Leave nothing for the student to fill in: no to-do notes, no empty functions.',
    ],
    BLANK,
    [
      '일부러 덜 만들지도, 말하지 않은 것을 더 넣지도 않습니다. 무엇이 빠졌는지는 학생이 찾습니다. 먼저 말해 주지 않습니다.',
      'Neither hold back nor add extras that nobody asked for. What is missing is for the student to find: do not point it out.',
    ],
  ),
  starter: STARTER,
  prompt: {
    placeholder: { ko: '미션의 문장을 그대로 보내 봐요', en: 'Send the mission’s sentence as it is' },
    chips: [STARTER],
  },
  artifact: '.history/mission-1/index.html',
  checks: [
    {
      id: 'made-something',
      capabilityId: 'workflow.prompt',
      type: 'artifact_exists',
      target: 'index.html',
      name: { ko: '게임 파일이 생겼나요?', en: 'The game file is there' },
      whenFailed: {
        ko: `아직 index.html이 없어요. 채팅에 “${STARTER.ko}”를 보내고 다 만들 때까지 기다려요.`,
        en: `There’s no index.html yet. Send “${STARTER.en}” in the chat and wait until it’s built.`,
      },
    },
    {
      id: 'made-something-real',
      capabilityId: 'workflow.prompt',
      type: 'file_state',
      target: 'index.html',
      pattern: String.raw`\S[\s\S]{199,}`,
      name: { ko: '게임 파일에 내용이 있나요?', en: 'The game file has something in it' },
      whenFailed: {
        ko: '아직 파일에 든 것이 거의 없어요. AI에게 게임을 끝까지 만들어 달라고 해요.',
        en: 'There’s next to nothing in the file yet. Ask the AI to finish building the game.',
      },
    },
  ],
};
