import { randomUUID } from 'node:crypto';
import type { ConversationMessage, ToolUseBlock } from '@zolt/agent-protocol/conversation';
import { callTool, type ReplyStep, text } from '../../model-reply';
import { type Language, makePage, PAGE_CALL } from '../first-pages';
import { makeWorld, readWishes, wishesLine } from './block-world';

type Words = Record<Language, string>;

const GAME = 'index.html';
const SPEC = 'prd.md';

/** Features that the practice agent recognises in a spec, by the names that the game uses for them. */
const WISHES: Record<string, Words & { pattern: RegExp }> = {
  wood: { pattern: /나무|\bwood|\blogs?\b/i, ko: '나무 블록', en: 'wood blocks' },
  leaves: { pattern: /잎|\b(leaf|leaves)\b/i, ko: '나뭇잎 블록', en: 'leaf blocks' },
  sand: { pattern: /모래|\bsand\b/i, ko: '모래 블록', en: 'sand blocks' },
  brick: { pattern: /벽돌|\bbrick/i, ko: '벽돌 블록', en: 'brick blocks' },
  snow: { pattern: /눈 ?블록|\bsnow/i, ko: '눈 블록', en: 'snow blocks' },
  gold: { pattern: /황금|금 ?블록|\bgold/i, ko: '금 블록', en: 'gold blocks' },
  night: { pattern: /밤|\bnight/i, ko: '밤하늘', en: 'a night sky' },
  higher: {
    pattern: /(더 )?(높이|높게) ?(점프|뛰)|더 높은 점프|\bhigher/i,
    ko: '더 높은 점프',
    en: 'higher jumps',
  },
  faster: { pattern: /빨리|빠르게|빠른|\bfaster/i, ko: '더 빠른 걸음', en: 'faster steps' },
};

/** Files that the agent reads before it builds or changes the game, by mission. */
const FILES_TO_READ: Record<string, string[]> = {
  'mb-3-write-the-prd': [SPEC],
  'mb-4-check-and-fix': [SPEC, GAME],
};
const READING_CALL = 'course_';
const OPEN_WISH = /다시 열어|\bopen the game\b/i;
const PLAY_QUESTION = /어떻게 하는|how do i play/i;
const BUILD_WISH = /prd|설명서|만들|바꿔|바꾸|고쳐|반영|적용|build|make|change|update|apply|fix/i;
const ADVICE_WISH = /도와|어떻게|\b(help|how)\b/i;

/** The agent's reply, by mission, when the student has to write something and the agent changes nothing. */
const STUDENTS_TURN: Record<string, Words> = {
  'mb-2-what-is-missing': {
    ko: '이번에는 제가 게임을 고치지 않아요. 해 보니 무엇이 아쉬웠나요? 한 줄이라도 답 칸에 적고 **저장**을 눌러요. 다시 만드는 건 다음 미션에서 해요.',
    en: 'I leave the game as it is this time. What did you miss when you played? Write it in the answer box, even if it’s one line, and press **Save**. We build again in the next mission.',
  },
  'mb-3-write-the-prd': {
    ko: `설명서에 무엇을 적을지는 직접 정해요. 여기서 시작해 봐요. 게임 안에서 무엇을 할 수 있나요? 답 칸에 적고 **저장**을 누른 다음, \`${SPEC}\`대로 만들어 달라고 말해요.`,
    en: `What goes into the spec is yours to decide. Start here: what can you do in the game? Write it in the answer box, press **Save**, and then ask me to build what \`${SPEC}\` says.`,
  },
  'mb-4-check-and-fix': {
    ko: `게임을 해 보니 무엇이 마음에 걸렸나요? 어떻게 바뀌면 되는지 답 칸에 한 줄 더 적고 **저장**을 누른 다음, \`${SPEC}\`에 맞게 바꿔 달라고 말해요.`,
    en: `What bothered you when you played? Add a line to the answer box that says what should change, press **Save**, and then ask me to change the game to match \`${SPEC}\`.`,
  },
};

const FIRST_MISSION = 'mb-1-just-ask';
const NOT_PLAYABLE: Words = {
  ko: '저는 **연습용 에이전트**라서 이 미션은 도와줄 수 없어요. 진짜 Zolt 계정이 있어야 해요. 계정 없이는 **마인크래프트 만들기**의 미션 1~4를 할 수 있어요.',
  en: 'I’m a **practice agent** and can’t help with this mission: it needs a real Zolt account. Without one, you can play missions 1 to 4 of **Make Minecraft**.',
};

const CONTROLS: Words = {
  ko: 'WASD로 걷고, 마우스로 둘러보고, 스페이스로 점프해요. 클릭하면 부수고, 오른쪽 클릭하면 놓아요. 블록은 숫자 키로 고르고, 마우스는 Esc로 꺼내요.',
  en: 'Walk with WASD, look with the mouse, jump with space. Click to break, right-click to place. Number keys choose a block, Esc frees the mouse.',
};
const FLAT_CONTROLS: Words = {
  ko: '화살표 키로 걷고 스페이스로 점프해요. 블록을 클릭하면 부수고, 빈 곳을 클릭하면 놓아요.',
  en: 'Walk with the arrow keys and jump with space. Click a block to break it, and an empty place to fill it.',
};
const FLAT_GAME_READY: Words = {
  ko: '게임을 만들어서 옆에 열었어요. 해 봐요!',
  en: 'I made the game and opened it beside us. Play it!',
};
const NO_SPEC: Words = {
  ko: `\`${SPEC}\`가 아직 비어 있어요. 답 칸에 적고 **저장**을 누른 다음 다시 말해요.`,
  en: `\`${SPEC}\` is still empty. Write in the answer box, press **Save**, and ask me again.`,
};
const NOTHING_NEW: Words = {
  ko: `\`${SPEC}\`에서 새로 바꿀 것을 찾지 못했어요.`,
  en: `I found nothing new to change in \`${SPEC}\`.`,
};
const ABILITIES: Words = {
  ko: '저는 연습용 에이전트라서 설명서에서 블록 종류, 밤, 점프 높이, 걷는 속도만 알아들어요.',
  en: 'I’m a practice agent: in a spec I only understand kinds of blocks, night, jump height and walking speed.',
};

export function studentsTurn(missionId: string, language: Language): string | undefined {
  return STUDENTS_TURN[missionId]?.[language];
}

/** Returns an explanation if the mission needs a real model. */
export function whyNotPlayable(missionId: string, language: Language): string | undefined {
  const isPlayable = missionId === '' || missionId === FIRST_MISSION || missionId in STUDENTS_TURN;
  return isPlayable ? undefined : NOT_PLAYABLE[language];
}

/** Handles the requests that a mission suggests. Reads the spec first if the game should follow it. */
export function answerMissionRequest(
  missionId: string,
  question: string,
  language: Language,
): ReplyStep[] | undefined {
  if (!studentsTurn(missionId, language)) return undefined;
  if (OPEN_WISH.test(question)) return [callTool('preview_open', { path: GAME })];
  if (PLAY_QUESTION.test(question)) {
    return [text((missionId === 'mb-2-what-is-missing' ? FLAT_CONTROLS : CONTROLS)[language])];
  }
  if (!BUILD_WISH.test(question) || ADVICE_WISH.test(question)) return undefined;
  return FILES_TO_READ[missionId]?.map((path) =>
    callTool('workspace_read_file', { path }, `${READING_CALL}${randomUUID()}`),
  );
}

/** After the agent has read the spec: builds the game, or updates an existing game to match the spec. */
export function buildFromSpec(
  { toolUseId }: ToolUseBlock,
  messages: ConversationMessage[],
  language: Language,
): ReplyStep | undefined {
  if (!toolUseId.startsWith(READING_CALL)) return undefined;
  const spec = lastRead(messages, SPEC);
  if (!spec.trim()) return text(NO_SPEC[language]);

  const wishes = Object.keys(WISHES).filter((name) => WISHES[name]?.pattern.test(spec));
  const built = readWishes(lastRead(messages, GAME));
  if (!built) return makePage(GAME, makeWorld(wishes, CONTROLS[language]));
  const [old_string, new_string] = [wishesLine(built), wishesLine(wishes)];
  if (old_string === new_string) return text(`${NOTHING_NEW[language]} ${ABILITIES[language]}`);
  const forTheCard = { title: 'Change the game', summary: `It follows ${SPEC}.` };
  const change = { ...forTheCard, file_path: GAME, old_string, new_string };
  return callTool('workspace_edit', change, `${PAGE_CALL}${randomUUID()}`);
}

/** Describes what was done to the page of a mission, but never what the page still lacks. */
export function describeMissionPage(
  missionId: string,
  messages: ConversationMessage[],
  language: Language,
): string | undefined {
  if (missionId === FIRST_MISSION) return FLAT_GAME_READY[language];
  const changes = callsOf(messages).filter(({ name }) => /^workspace_(write|edit)$/.test(name));
  const { content, new_string, old_string = '' } = (changes.at(-1)?.input ?? {}) as Record<string, string>;
  const wishes = readWishes(content ?? new_string ?? '');
  if (!wishes) return undefined;

  const before = readWishes(old_string) ?? [];
  const name = (wish: string) => WISHES[wish]?.[language] ?? wish;
  const added = wishes.filter((wish) => !before.includes(wish)).map(name);
  const removed = before.filter((wish) => !wishes.includes(wish)).map(name);
  const [opening, put, taken] = {
    ko: [`\`${SPEC}\`대로 했어요.`, '넣은 것', '뺀 것'],
    en: [`I followed \`${SPEC}\`.`, 'Put in', 'Taken out'],
  }[language];
  const sentences = [
    added.length > 0 && `${put}: ${added.join(', ')}.`,
    removed.length > 0 && `${taken}: ${removed.join(', ')}.`,
  ];
  return `${[opening, ...sentences].filter(Boolean).join(' ')}\n\n${ABILITIES[language]}`;
}

/** Returns the text that the agent last read from a file, or an empty string if there is none. */
function lastRead(messages: ConversationMessage[], path: string): string {
  const call = callsOf(messages).findLast(
    ({ toolUseId, input }) => toolUseId.startsWith(READING_CALL) && (input as { path: string }).path === path,
  );
  const answer = messages.find(
    (message) => message.role === 'tool_result' && message.toolUseId === call?.toolUseId,
  );
  const [item] = answer?.content ?? [];
  const [, ...lines] = item?.type === 'text' ? item.text.split('\n') : [];
  return lines.map((line) => line.replace(/^ *\d+: /, '')).join('\n');
}

function callsOf(messages: ConversationMessage[]): ToolUseBlock[] {
  return messages.flatMap(({ content }) => content).filter((block) => block.type === 'tool_use');
}
