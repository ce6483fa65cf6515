import type { ConversationMessage, ToolResultMessage, ToolUseBlock } from '@zolt/agent-protocol/conversation';
import { isRecord } from '@zolt/agent-protocol/records';
import { buildExecutionMessage, buildPlanPromptAddendum } from '@zolt/runner-core/workflow/plan-mode';
import { callTool, type ModelRequest, type ReplyStep, text, usage } from '../model-reply';
import {
  answerMissionRequest,
  buildFromSpec,
  describeMissionPage,
  studentsTurn,
  whyNotPlayable,
} from './course/first-unit';
import {
  findFirstPage,
  type Language,
  listPages,
  makePage,
  makeRequestedPage,
  presentPage,
} from './first-pages';
import { MAZE_FILE, MAZE_GAME, MAZE_PLAN } from './maze-game';

/** A command that the student can type, the tool that it calls, and the agent's comment on the result. */
interface Command {
  pattern: RegExp;
  tool: string;
  /** `words` holds the trimmed groups of the pattern's match. */
  input(words: string[], messages: ConversationMessage[]): object;
  comment: Record<Language, string>;
  /** Matches the part of the result that the student should see. By default, that is the whole result. */
  shownPart?: RegExp;
}

const NOTHING = /^(?!)/;
const HANGUL = /\p{Script=Hangul}/u;

const COMMANDS: Command[] = [
  {
    pattern: /^list\b/i,
    tool: 'workspace_list_files',
    input: () => ({}),
    comment: { ko: '프로젝트를 살펴봤어요', en: 'I looked through your project' },
  },
  {
    pattern: /^read\s+(\S.*)/i,
    tool: 'workspace_read_file',
    input: ([path]) => ({ path }),
    comment: { ko: '파일을 열어 봤어요', en: 'I opened the file' },
  },
  {
    pattern: /^search\s+(\S.*)/i,
    tool: 'workspace_search',
    input: ([query]) => ({ query }),
    comment: { ko: '파일들을 검색했어요', en: 'I searched your files' },
  },
  {
    pattern: /^write\s+([^:]+):([\s\S]*)/i,
    tool: 'workspace_write',
    input: ([file_path, content]) => ({ ...forTheCard('Write a file'), file_path, content }),
    comment: { ko: '파일을 썼어요', en: 'I wrote the file' },
  },
  {
    pattern: /^edit\s+([^:]+):([\s\S]+?)=>([\s\S]*)/i,
    tool: 'workspace_edit',
    input: ([file_path, old_string, new_string]) => ({
      ...forTheCard('Edit a file'),
      file_path,
      old_string,
      new_string,
    }),
    comment: { ko: '파일을 고쳤어요', en: 'I edited the file' },
  },
  {
    pattern: /^(run|serve)\s+(\S[\s\S]*)/i,
    tool: 'terminal_run',
    input: ([verb, command]) => ({
      ...forTheCard('Run a command'),
      purpose: 'other',
      command,
      ...(verb?.toLowerCase() === 'serve' && { background: true }),
    }),
    comment: { ko: '명령을 실행했어요', en: 'I ran the command' },
  },
  {
    pattern: /^stop\b/i,
    tool: 'terminal_kill',
    input: (_words, messages) => ({ shellId: lastRunningShell(messages) }),
    comment: { ko: '서버를 멈췄어요', en: 'I stopped the server' },
  },
  {
    pattern: /^ask me\b/i,
    tool: 'ask_choice',
    input: () => ({ questions: QUESTIONS }),
    comment: { ko: '골라 주셔서 고마워요', en: 'Thank you for choosing' },
  },
  {
    pattern: /^worksheet\b/i,
    tool: 'fill_blanks',
    input: () => WORKSHEET,
    comment: { ko: '채워 주셔서 고마워요', en: 'Thank you for filling it in' },
  },
  {
    pattern: /^helper\s+(\S[\s\S]*)/i,
    tool: 'agent',
    input: ([prompt]) => ({ description: 'Look around', prompt, subagent_type: 'explore' }),
    comment: { ko: '도우미가 알아 왔어요', en: 'My helper found this' },
  },
  {
    pattern: /^publish\b/i,
    tool: 'platform_deploy',
    input: () => ({ summary: 'You asked for it in the chat.' }),
    comment: { ko: '인터넷에 올렸어요', en: 'Your project is online' },
    shownPart: /https?:\S+/,
  },
  {
    pattern: /^picture of\s+(\S[\s\S]*)/i,
    tool: 'generate_image',
    input: ([prompt]) => ({ prompt }),
    comment: { ko: '그림을 그렸어요', en: 'I drew a picture' },
    shownPart: /images\/\S+/,
  },
  {
    pattern: /^open\s+(\S.*)/i,
    tool: 'preview_open',
    input: ([path]) => ({ path }),
    comment: { ko: '옆에 열었어요', en: 'I opened it beside us' },
    shownPart: NOTHING,
  },
  {
    pattern: /^click\s+(\S.*)/i,
    tool: 'preview_click',
    input: ([selector]) => ({ selector }),
    comment: { ko: '눌러 봤어요', en: 'I clicked it' },
    shownPart: NOTHING,
  },
  {
    pattern: /^type\s+([^:]+):(.*)/i,
    tool: 'preview_type',
    input: ([selector, text]) => ({ selector, text }),
    comment: { ko: '입력해 봤어요', en: 'I typed it in' },
    shownPart: NOTHING,
  },
  {
    pattern: /^screenshot\b/i,
    tool: 'preview_screenshot',
    input: () => ({}),
    comment: { ko: '화면을 봤어요', en: 'I had a look at your page' },
    shownPart: NOTHING,
  },
];

const QUESTIONS = [
  {
    question: '어떤 게임을 만들까요? What shall we build?',
    header: 'Game',
    options: [
      { label: 'Maze (추천)', description: '미로에서 길을 찾아요. Find the way out.' },
      { label: 'Quiz', description: '문제를 맞혀요. Answer questions.' },
      { label: 'Memory', description: '같은 그림을 찾아요. Find the pairs.' },
    ],
  },
  {
    question: '무엇이 들어갈까요? What should it have?',
    header: 'Extras',
    options: [{ label: 'Sound' }, { label: 'Timer' }, { label: 'Score' }],
    multiSelect: true,
  },
];

const WORKSHEET = {
  title: '나의 게임 · My game',
  lines: [{ text: '내 게임의 이름은 {name} 입니다.' }, { text: 'It is a {kind} game for {players}.' }],
  blanks: [
    { id: 'name', type: 'text', placeholder: 'Maze King', suggestions: ['Maze King', '별 모으기'] },
    { id: 'kind', type: 'choice', options: ['calm', 'fast'], allowOther: true },
    { id: 'players', type: 'text', placeholder: 'two friends', optional: true },
  ],
};

const GREETING: Record<Language, string> = {
  ko:
    '안녕하세요! 저는 이 컴퓨터에서 돌아가는 **연습용 에이전트**라서 몇 가지만 할 수 있어요. 이렇게 입력해 보세요.\n\n' +
    '- `list`: 프로젝트의 파일 목록 보기\n- `read 파일`: 파일 하나 열기\n- `search 낱말`: 모든 파일에서 낱말 찾기\n' +
    '- `write 파일: 내용`: 파일 쓰기\n- `edit 파일: 지금 내용 => 새 내용`: 파일 일부 고치기\n' +
    '- `run 명령`: 명령 실행하기\n- `serve 명령`: 서버를 켜 두기\n- `stop`: 그 서버 멈추기\n' +
    '- `open 파일`: 옆에 페이지 열기\n- `click 선택자`, `type 선택자: 글`: 그 페이지를 써 보기\n- `screenshot`: 그 화면 보기\n' +
    '- `publish`: 인터넷에 올리기\n- `picture of a cat`: 그림 그리기\n' +
    '- `ask me`: 질문 받기\n- `worksheet`: 빈칸 채우기\n- `helper list`: 도우미를 보내 알아보기\n' +
    '- 계획 모드에서 `plan a maze game`: 미로 게임 계획하기',
  en:
    'Hello! I am a **practice agent** that runs on this computer, so I know only a few things. Try one of these:\n\n' +
    '- `list`: see the files of your project\n- `read FILE`: open one of them\n- `search WORD`: look for a word in all of them\n' +
    '- `write FILE: TEXT`: write a file\n- `edit FILE: OLD => NEW`: change a part of it\n' +
    '- `run COMMAND`: run a command\n- `serve COMMAND`: start a server that keeps running\n- `stop`: stop that server\n' +
    '- `open FILE`: see a page beside the chat\n- `click SELECTOR`, `type SELECTOR: TEXT`: try that page out\n- `screenshot`: look at it\n' +
    '- `publish`: put your project online\n- `picture of a cat`: get a picture\n' +
    '- `ask me`: get a question\n- `worksheet`: fill in some blanks\n- `helper list`: send a helper to look around\n' +
    '- `plan a maze game`, in plan mode: see a plan before anything happens',
};
/** Replies to the student in place of tool results that are worded for an agent. */
const REFUSALS: [RegExp, Record<Language, string>][] = [
  [
    /^(사용자가 질문을|학생이 워크시트를) 닫았습니다/,
    { ko: '괜찮아요, 대답하지 않아도 돼요.', en: 'That is fine, you need not answer.' },
  ],
  [/^User denied /, { ko: '알겠어요, 하지 않을게요.', en: "All right, I won't do it." }],
  [
    /^이 폴더는 ZOLT 프로젝트로 연결돼 있지 않아/,
    {
      ko:
        '위쪽의 프로젝트 메뉴 ▾에서 **새 프로젝트**를 누르고, 거기서 만들어 보세요. ' +
        '인터넷에는 프로젝트에서 만든 것만 올릴 수 있어요.',
      en:
        'Open the project menu ▾ at the top, choose **New project**, and build it there. ' +
        'Only what you build in a project can go online.',
    },
  ],
  [
    /^empty_output$/,
    {
      ko: '아직 올릴 파일이 없어요. 먼저 무언가를 만들어 보세요.',
      en: "There's nothing to publish yet. Make something first.",
    },
  ],
  [
    /^(Cannot|Failed to) read .*ENOENT|^파일을 찾을 수 없습니다/,
    {
      ko: '그런 파일이 없어요. `list`를 입력하면 어떤 파일이 있는지 볼 수 있어요.',
      en: "There's no such file. Type `list` to see which ones there are.",
    },
  ],
  [
    /^old_string was not found/,
    {
      ko: '파일에 그런 내용이 없어요. `read 파일`을 입력하면 지금 내용을 볼 수 있어요.',
      en: "The file doesn't say that. Type `read FILE` to see what it says now.",
    },
  ],
  [
    /^선택자와 맞는 요소가 없습니다/,
    { ko: '페이지에 그런 것이 없어요.', en: "There's nothing like that on the page." },
  ],
];
const FAILURE: Record<Language, string> = { ko: '잘 안 됐어요', en: 'That did not work' };

const PREVIEW_LINES = 8;
/** ID prefix of a call that reads a file again after a failed write. The ID of the failed call follows. */
const REREAD_CALL = 'changed_';
const [EXECUTION_ORDER = ''] = buildExecutionMessage('', '').split('\n');

/** Returns the practice agent's reply, which follows fixed rules instead of a model. */
export function practiceReply({ messages, tools, systemPrompt, learningContext }: ModelRequest): ReplyStep[] {
  const said = saidByStudent(messages);
  const question = said.at(-1) ?? '';
  const language = languageOf(said);
  const withoutPictures = JSON.stringify(messages, (key, value) => (key === 'data' ? undefined : value));
  const counts = usage({ inputTokens: Math.ceil(withoutPictures.length / 4), outputTokens: 50 });

  const isExecutionOrder = (message: ConversationMessage) => textOf(message).startsWith(EXECUTION_ORDER);
  const missionId = isRecord(learningContext) ? String(learningContext.missionId) : '';
  const last = messages.findLast((message) => !isMeta(message) || isExecutionOrder(message));
  const has = (tool: string) => tools.some(({ name }) => name === tool);
  if (last?.role === 'tool_result') {
    const call = callOf(last, messages);
    const hasWorked = last.content[0]?.type !== 'error';
    const missionWords = describeMissionPage(missionId, messages, language);
    const step =
      (call && retryAfterReading(call, last, messages)) ??
      (call && buildFromSpec(call, messages, language)) ??
      (call && hasWorked && makeRequestedPage(call, textOf(last), question)) ??
      (call && hasWorked && presentPage(call, has('preview_open'), language, missionWords));
    return [step || text(commentOn(last, call?.name, language)), counts];
  }
  if (last && isExecutionOrder(last)) return [makePage(MAZE_FILE, MAZE_GAME), counts];

  const missionReply = answerMissionRequest(missionId, question, language);
  if (missionReply) return [...missionReply, counts];

  for (const { pattern, tool, input } of COMMANDS) {
    const match = pattern.exec(question);
    if (match && has(tool)) {
      const words = match.slice(1).map((word) => word.trim());
      return [callTool(tool, input(words, messages)), counts];
    }
  }
  const order = textOf(messages.findLast(({ role }) => role === 'user'));
  if (systemPrompt.includes(buildPlanPromptAddendum())) return [text(planFor(order, language)), counts];

  const words = studentsTurn(missionId, language) ?? whyNotPlayable(missionId, language);
  if (words) return [text(words), counts];

  const page = findFirstPage(question);
  if (page && has('workspace_write')) {
    // A mission prescribes the file name, so the agent need not look for a free one.
    return [missionId ? makePage(page.file, page.content) : listPages(), counts];
  }
  return [text(GREETING[language]), counts];
}

/** If the student has changed the file, reads it again and then repeats the failed call. */
function retryAfterReading(
  { toolUseId, input }: ToolUseBlock,
  { content: [item] }: ToolResultMessage,
  messages: ConversationMessage[],
): ReplyStep | undefined {
  if (item?.type === 'error' && /^'.+' is not as you last read it/.test(item.message)) {
    const { file_path: path } = input as Record<string, string>;
    return callTool('workspace_read_file', { path }, REREAD_CALL + toolUseId);
  }
  const [, refused] = toolUseId.split(REREAD_CALL);
  const call = refused && callOf({ toolUseId: refused }, messages);
  return call ? callTool(call.name, call.input, `${refused}_again`) : undefined;
}

/** Returns the practice agent's only plan, with the student's feedback as an extra step. */
function planFor(order: string, language: Language): string {
  const [, feedback] = /^Review feedback:\n([\s\S]+)/m.exec(order) ?? [];
  return [
    ...MAZE_PLAN[language],
    ...(feedback ? [`${MAZE_PLAN[language].length + 1}. ${feedback}`] : []),
  ].join('\n');
}

/** Returns the texts that a tool call needs for its approval card. */
function forTheCard(title: string): object {
  return { title, summary: 'You asked for it in the chat.' };
}

/** Returns the id of the newest server that was not stopped, or `none`. */
function lastRunningShell(messages: ConversationMessage[]): string {
  const record = JSON.stringify(messages);
  const started = [...record.matchAll(/background shell (\w+) started/g)].map(([, id = '']) => id);
  return started.findLast((id) => !record.includes(`Shell ${id} terminated`)) ?? 'none';
}

function saidByStudent(messages: ConversationMessage[]): string[] {
  return messages.filter((message) => message.role === 'user' && !isMeta(message)).map(textOf);
}

/** Returns the language of the student's latest own words. A command counts only if it contains Korean text. */
function languageOf(said: string[]): Language {
  const isCommand = (words: string) => COMMANDS.some(({ pattern }) => pattern.test(words));
  const ownWords = said.findLast((words) => HANGUL.test(words) || !isCommand(words)) ?? '';
  return HANGUL.test(ownWords) ? 'ko' : 'en';
}

/** Returns the last text block. In the student's messages, the texts of attached files come before it. */
function textOf(message: ConversationMessage | undefined): string {
  const block = message?.content.findLast(({ type }) => type === 'text');
  return block?.type === 'text' ? block.text.trim() : '';
}

function isMeta(message: ConversationMessage): boolean {
  return message.role === 'user' && message.isMeta === true;
}

function callOf(
  { toolUseId }: Pick<ToolResultMessage, 'toolUseId'>,
  messages: ConversationMessage[],
): ToolUseBlock | undefined {
  const blocks = messages.flatMap((message) => message.content);
  return blocks.find((block) => block.type === 'tool_use' && block.toolUseId === toolUseId) as ToolUseBlock;
}

/** Comments on a tool result and quotes its first lines, of which the very first is a summary. */
function commentOn(
  { content: [item] }: ToolResultMessage,
  tool: string | undefined,
  language: Language,
): string {
  const command = COMMANDS.find((candidate) => candidate.tool === tool);
  const isFailure = item?.type === 'error';
  const comment = isFailure ? FAILURE[language] : command?.comment[language];
  const result = isFailure ? item.message : item?.type === 'text' ? item.text : '';
  const refusal = REFUSALS.find(([pattern]) => pattern.test(result));
  if (refusal) return refusal[1][language];
  // Shows only the error messages of terminal commands. All others are worded for an agent.
  const worthTelling = isFailure && tool !== 'terminal_run' ? NOTHING : command?.shownPart;
  const shownPart = worthTelling ? (worthTelling.exec(result)?.[0] ?? '') : result;
  const [summary = '', ...lines] = shownPart.split('\n');
  // A first line that ends with a colon only introduces the next lines.
  const shownSummary = summary === '' || summary.endsWith(':') ? '' : `: **${summary}**`;
  const opening = comment ? `${comment}${shownSummary}` : summary;
  const preview = lines.slice(0, PREVIEW_LINES).join('\n');
  return preview ? `${opening}\n\n\`\`\`\n${preview}\n\`\`\`` : opening;
}
