import type { ConversationMessage, ToolUseBlock } from '@zolt/agent-protocol/conversation';
import { expect, it } from 'vitest';
import { practiceReply } from '../guide';

/** The project's files by name, which the agent reads and writes. */
const files = new Map<string, string>();
/** A file that the student has changed since the agent last read it. */
let changedFile: string | undefined;
const tools = ['workspace_read_file', 'workspace_write', 'workspace_edit', 'preview_open'].map((name) => ({
  name,
}));

function run({ name, input }: ToolUseBlock): string | undefined {
  const {
    path = '',
    file_path = '',
    content = '',
    old_string = '',
    new_string = '',
  } = input as Record<string, string>;
  if (changedFile && changedFile === file_path) return undefined;
  if (changedFile === path) changedFile = undefined;
  if (name === 'workspace_write') files.set(file_path, content);
  if (name === 'workspace_edit')
    files.set(file_path, (files.get(file_path) ?? '').replace(old_string, new_string));
  if (name !== 'workspace_read_file') return 'Done';
  const lines = files
    .get(path)
    ?.split('\n')
    .map((line, index) => `${String(index + 1).padStart(4)}: ${line}`);
  return lines && [`${path} (lines 1-${lines.length} of ${lines.length})`, ...lines].join('\n');
}

/** Sends a message in a mission, runs the agent's tool calls and returns its final text. */
function say(missionId: string, question: string): string {
  const messages: ConversationMessage[] = [{ role: 'user', content: [{ type: 'text', text: question }] }];
  const request = {
    conversationId: 'c',
    model: 'm',
    systemPrompt: '',
    tools,
    learningContext: { missionId },
  };
  for (let turn = 0; turn < 9; turn += 1) {
    const reply = practiceReply({ ...request, messages });
    const calls = reply.filter((step) => step.type === 'tool_use');
    if (calls.length === 0) return reply.map((step) => ('text' in step ? step.text : '')).join('');
    messages.push({ role: 'assistant', content: calls });
    for (const call of calls) {
      const found = run(call);
      const item =
        found === undefined
          ? {
              type: 'error' as const,
              message: changedFile ? "'it' is not as you last read it" : 'No such file',
            }
          : { type: 'text' as const, text: found };
      messages.push({ role: 'tool_result', toolUseId: call.toolUseId, content: [item] });
    }
  }
  throw new Error('The agent never stops.');
}

it('takes a student through the first unit, and builds the game that their spec describes', () => {
  expect(say('mb-1-just-ask', 'Make Minecraft')).toContain('Play it!');
  const flat = files.get('index.html');
  files.set('index.html', 'mine');
  changedFile = 'index.html';
  expect(say('mb-1-just-ask', 'Make Minecraft')).toContain('Play it!');
  expect(flat).toContain('<canvas');

  expect(say('mb-2-what-is-missing', 'Make Minecraft in 3D')).toContain('Write it in the answer box');
  expect(files.get('index.html')).toBe(flat);

  files.clear();
  expect(say('mb-3-write-the-prd', 'Help me write the spec. Ask me one thing at a time')).toContain(
    'yours to decide',
  );
  expect(say('mb-3-write-the-prd', 'Read prd.md and build the game it describes')).toContain('still empty');
  files.set('prd.md', 'A block game.\n- Jump with space\n- Sand blocks');
  expect(say('mb-3-write-the-prd', 'Read prd.md and build the game it describes')).toContain(
    'Put in: sand blocks.',
  );
  const built = files.get('index.html')?.split('\n') ?? [];

  expect(say('mb-4-check-and-fix', '게임을 prd.md와 비교해서 다른 것만 고쳐 줘')).toContain('찾지 못했어요');
  files.set('prd.md', 'A block game.\n- Jump with space\n- Wood on key 4');
  expect(say('mb-4-check-and-fix', '게임을 prd.md와 비교해서 다른 것만 고쳐 줘')).toContain(
    '넣은 것: 나무 블록. 뺀 것: 모래 블록.',
  );
  const changed = files
    .get('index.html')
    ?.split('\n')
    .filter((line, index) => line !== built[index]);
  expect(changed).toEqual([expect.stringContaining("'wood'")]);
});

it.each([
  ['mb-5-any-style', 'Make the blocks look like candy', 'needs a real Zolt account'],
  ['ds1-1-which-shelf', '이 표로 순위 페이지를 만들어 줘', '진짜 Zolt 계정이 있어야 해요'],
  ['mb-1-just-ask', 'What can you do?', 'Try one of these'],
])('tells in mission %s whether it can be played without an account', (missionId, question, words) => {
  expect(say(missionId, question)).toContain(words);
});
