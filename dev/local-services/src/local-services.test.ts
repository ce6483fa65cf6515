import { CLOUD_V2_PROTOCOL_HEADER, isCloudV2StreamEvent } from '@zolt/agent-protocol/cloud-stream';
import type { ConversationMessage } from '@zolt/agent-protocol/conversation';
import { buildExecutionMessage, buildPlanPromptAddendum } from '@zolt/runner-core/workflow/plan-mode';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { type LocalServices, startLocalServices } from './local-services';
import { callTool, text } from './model-reply';

let services: LocalServices;
beforeEach(async () => {
  services = await startLocalServices();
});
afterEach(() => services.close());

const TOOLS = [
  'workspace_list_files',
  'workspace_read_file',
  'workspace_search',
  'workspace_write',
  'workspace_edit',
  'terminal_run',
  'terminal_kill',
  'preview_open',
  'ask_choice',
  'fill_blanks',
  'agent',
].map((name) => ({ name }));

function ask(
  messages: ConversationMessage[],
  headers: Record<string, string> = {},
  systemPrompt = '',
): Promise<Response> {
  return fetch(`${services.cloudUrl}/v2/agent/stream`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${services.token}`, [CLOUD_V2_PROTOCOL_HEADER]: '2', ...headers },
    body: JSON.stringify({ conversationId: 'conv_1', model: 'm', systemPrompt, tools: TOOLS, messages }),
  });
}

async function eventsOf(response: Response) {
  const events = (await response.text())
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));
  expect(events.every(isCloudV2StreamEvent)).toBe(true);
  return events;
}

const say = (value: string): ConversationMessage => ({
  role: 'user',
  content: [{ type: 'text', text: value }],
});

describe('the scripted model', () => {
  it('sends the replies in order, and pauses one until its promise settles', async () => {
    let open = () => {};
    const gate = new Promise<void>((resolve) => {
      open = resolve;
    });
    services.script(
      [text('Wait'), { type: 'wait', until: gate }, callTool('git_diff', {}, 'call_1')],
      'Done',
    );

    const response = await ask([say('go')]);
    const reader = response.body?.pipeThrough(new TextDecoderStream()).getReader();
    expect(JSON.parse((await reader?.read())?.value ?? '')).toEqual({
      type: 'assistant_text_delta',
      text: 'Wait',
    });
    open();
    let rest = '';
    for (let part = await reader?.read(); part && !part.done; part = await reader?.read()) rest += part.value;
    expect(rest).toContain('"toolUseId":"call_1"');
    expect(rest).toContain('"reason":"tool_use"');

    expect(await eventsOf(await ask([say('on')]))).toMatchObject([{ text: 'Done' }, { reason: 'end_turn' }]);
    expect(services.modelRequests().map(({ messages }) => messages)).toEqual([[say('go')], [say('on')]]);
  });

  it('cuts the connection or responds with an error if the script says so', async () => {
    services.script([text('half'), { type: 'cut' }], { status: 429, body: 'quota_exceeded' });
    await expect((await ask([say('a')])).text()).rejects.toThrow();
    const refused = await ask([say('b')]);
    expect([refused.status, await refused.text()]).toEqual([429, 'quota_exceeded']);
  });
});

it.each([
  [401, { Authorization: 'Bearer someone-else' }],
  [400, { [CLOUD_V2_PROTOCOL_HEADER]: '1' }],
])('refuses with %i what the real service refuses: %o', async (status, headers) => {
  expect((await ask([say('hi')], headers)).status).toBe(status);
});

describe('the practice agent', () => {
  it.each([
    ['list', { name: 'workspace_list_files', input: {} }],
    ['read src/a b.ts', { name: 'workspace_read_file', input: { path: 'src/a b.ts' } }],
    ['Search hello', { name: 'workspace_search', input: { query: 'hello' } }],
    [
      'write hi.html: <a href="http://x">\nHi</a>',
      { name: 'workspace_write', input: { file_path: 'hi.html', content: '<a href="http://x">\nHi</a>' } },
    ],
    [
      'edit a.js: x => x + 1 => 2',
      { input: { file_path: 'a.js', old_string: 'x', new_string: 'x + 1 => 2' } },
    ],
    ['run ls -a', { name: 'terminal_run', input: { command: 'ls -a' } }],
    ['serve node app.js', { name: 'terminal_run', input: { command: 'node app.js', background: true } }],
    ['ask me', { name: 'ask_choice' }],
    ['worksheet', { name: 'fill_blanks' }],
    ['helper read a.js', { name: 'agent', input: { prompt: 'read a.js', subagent_type: 'explore' } }],
    ['클릭하면 색이 바뀌는 버튼', { name: 'workspace_glob' }],
    ['What can you do?', { text: expect.stringContaining('Hello!') }],
    ['무엇을 할 수 있어?', { text: expect.stringContaining('안녕하세요') }],
  ])('answers "%s"', async (question, event) => {
    expect((await eventsOf(await ask([say(question)])))[0]).toMatchObject(event);
  });

  it.each([
    ['list', 'workspace_list_files', '1 entries\nindex.html', /project: \*\*1 entries\*\*[\s\S]*index\.html/],
    [
      'ask me',
      'ask_choice',
      '사용자가 질문을 닫았습니다(답하지 않음).',
      /^That is fine, you need not answer\.$/,
    ],
  ])('comments on the result of "%s"', async (question, name, result, comment) => {
    const answer = await ask([
      say(question),
      { role: 'assistant', content: [{ type: 'tool_use', toolUseId: 't', name, input: {} }] },
      { role: 'tool_result', toolUseId: 't', content: [{ type: 'text', text: result }] },
    ]);
    expect((await eventsOf(answer))[0].text).toMatch(comment);
  });

  const notConnected = '이 폴더는 ZOLT 프로젝트로 연결돼 있지 않아 배포할 수 없어요. 안내하세요.';
  it.each([
    ['간단한 미로 게임', 'platform_deploy', notConnected, /^위쪽의 프로젝트 메뉴 .*새 프로젝트/],
    ['A simple maze game', 'platform_deploy', notConnected, /^Open the project menu .*New project.*build it/],
    ['간단한 미로 게임', 'platform_deploy', 'empty_output', /^아직 올릴 파일이 없어요/],
    ['A simple maze game', 'preview_click', '창이 없어 웹 페이지를 열 수 없습니다.', /^That did not work$/],
    ['A simple maze game', 'terminal_run', '$ cat a\n(exit=1)', /^That did not work: [\s\S]*exit=1/],
  ])('explains a failed call in the language of "%s": %s', async (wish, name, message, comment) => {
    const answer = await ask([
      say(wish),
      say('publish'),
      { role: 'assistant', content: [{ type: 'tool_use', toolUseId: 't', name, input: {} }] },
      { role: 'tool_result', toolUseId: 't', content: [{ type: 'error', message }] },
    ]);
    expect((await eventsOf(answer))[0].text).toMatch(comment);
  });

  it('does not count the data of pictures as text', async () => {
    const picture = { type: 'image', mediaType: 'image/png', data: 'A'.repeat(100_000) } as const;
    const events = await eventsOf(await ask([{ role: 'user', content: [picture] }]));
    expect(events.find(({ type }) => type === 'usage').inputTokens).toBeLessThan(100);
  });

  it('makes a suggested page under a free file name, opens it, and says how to go on', async () => {
    const messages = [say('Make a page about me')];
    const told: unknown[] = [];
    for (let step = 0; step < 4; step += 1) {
      const [event] = await eventsOf(await ask(messages));
      told.push(event.input?.file_path ?? event.input?.path ?? event.text);
      if (event.type !== 'tool_use') break;
      messages.push(
        { role: 'assistant', content: [event] },
        {
          role: 'tool_result',
          toolUseId: event.toolUseId,
          content: [{ type: 'text', text: 'Done\nIndex.html' }],
        },
      );
    }
    const made = 'index-2.html';
    expect(told).toEqual([undefined, made, made, expect.stringContaining('Try it out')]);
  });

  it('plans a game, revises the plan on request, and builds the game', async () => {
    const asked = say('plan a maze game');
    const order = (value: string): ConversationMessage => ({ ...say(value), role: 'user', isMeta: true });
    const plan = async (...messages: ConversationMessage[]) =>
      (await eventsOf(await ask(messages, {}, buildPlanPromptAddendum())))[0].text;
    expect(await plan(asked)).toMatch(/^1\. Create `maze\.html`/);
    expect(await plan(asked, order('Revise the plan.\n\nReview feedback:\nAdd music.'))).toMatch(
      /\n4\. Add music\.$/,
    );
    const approved = [asked, order(buildExecutionMessage('1. Create it.', ''))];
    expect((await eventsOf(await ask(approved)))[0]).toMatchObject({
      name: 'workspace_write',
      input: { file_path: 'maze.html' },
    });
  });

  it('stops the newest server that still runs', async () => {
    const results = ['background shell a1 started', 'background shell b2 started', 'Shell b2 terminated'].map(
      (text): ConversationMessage => ({
        role: 'tool_result',
        toolUseId: 't',
        content: [{ type: 'text', text }],
      }),
    );
    expect((await eventsOf(await ask([...results, say('stop')])))[0]).toMatchObject({
      name: 'terminal_kill',
      input: { shellId: 'a1' },
    });
  });
});

it('keeps the log of a conversation until it is deleted', async () => {
  const call = async (path: string, method = 'GET'): Promise<Record<string, Record<string, string>[]>> => {
    const headers = { Authorization: `Bearer ${services.token}` };
    const response = await fetch(`${services.cloudUrl}/v2/conversations${path}`, { method, headers });
    return JSON.parse(await response.text());
  };
  services.script('One', 'Two');
  const question = say('First question');
  await ask([question]);
  await ask([question, { role: 'assistant', content: [{ type: 'text', text: 'One' }] }, say('Second')]);

  const { conversations } = await call('');
  expect(conversations).toMatchObject([{ client_conversation_id: 'conv_1', title: 'First question' }]);
  const path = `/${conversations?.[0]?.id}`;
  const { messages } = await call(`${path}/messages`);
  expect(messages?.map(({ content }) => content)).toEqual(['First question', 'One', 'Second', 'Two']);
  await call(path, 'DELETE');
  expect(await call('')).toEqual({ conversations: [] });
});

it('accepts an unknown token only with `takesAnyToken`', async () => {
  const lenient = await startLocalServices({ takesAnyToken: true });
  const headers = { Authorization: 'Bearer of-other-services' };
  const [known, refused] = await Promise.all(
    [lenient, services].map(({ cloudUrl }) => fetch(`${cloudUrl}/v2/me`, { headers })),
  );
  expect([await known?.json(), refused?.status]).toEqual([expect.objectContaining({ name: 'Sam' }), 401]);
  await lenient.close();
});
