import type { Conversation } from '@zolt/agent-protocol/conversation';
import { builtInToolDefinitions } from '@zolt/agent-protocol/tools';
import { expect, it, vi } from 'vitest';
import { runAgentLoop } from './agent-loop';
import type { AgentLoopOptions, LifecycleEvent, ProviderEvent } from './engine-types';
import { allMessagesOf } from './messages/earlier-messages';
import {
  callTools,
  createRecordingToolHost,
  createScriptedProvider,
  failedOutcome,
  type ScriptStep,
  sayAndStop,
  textOutcome,
} from './testing/scripted-provider';

const LIST = { name: 'workspace_list_files', input: { path: null } }; // some models send null for an omitted field
const READ = { name: 'workspace_read_file', input: { path: 'a.txt' } };
const RUN = { name: 'terminal_run', input: { command: 'npm test' } };

async function run(replies: ScriptStep[][], overrides: Partial<AgentLoopOptions> = {}) {
  const provider = createScriptedProvider(...replies);
  const toolHost = createRecordingToolHost();
  const events: LifecycleEvent[] = [];
  const conversation = conversationOf('Hello');
  const result = await runAgentLoop({
    conversation,
    provider,
    toolHost,
    approvalGateway: { requestApproval: async () => ({ approved: true }) },
    systemPrompt: 'You help.',
    model: 'm',
    signal: new AbortController().signal,
    emit: (event) => events.push(event),
    ...overrides,
  });
  return {
    result,
    provider,
    toolHost,
    events,
    conversation: result.conversation,
    types: events.map(({ type }) => type),
  };
}

function conversationOf(...texts: string[]): Conversation {
  const messages = texts.map((text) => ({
    role: 'user' as const,
    content: [{ type: 'text' as const, text }],
  }));
  return { id: 'conv_1', title: 't', createdAt: '', updatedAt: '', messages };
}

it('joins the streamed text into one message, with the id and the usage that the service reports', async () => {
  const { result, conversation, types } = await run([
    [
      { type: 'assistant_text_delta', text: 'Hel' },
      { type: 'reasoning_delta', text: 'hm' },
      { type: 'assistant_text_delta', text: 'lo' },
      { type: 'usage', inputTokens: 5 },
      { type: 'usage', outputTokens: 7 },
      { type: 'stop', reason: 'tool_use', assistantMessageId: 'msg_cloud' },
    ],
  ]);
  expect(conversation.messages.at(-1)).toEqual({
    role: 'assistant',
    messageId: 'msg_cloud',
    content: [{ type: 'text', text: 'Hello' }],
  });
  expect(result).toMatchObject({
    stopReason: 'end_turn',
    aggregatedUsage: { inputTokens: 5, outputTokens: 7, cacheReadTokens: 0 },
  });
  expect(types).toEqual([
    'turn_started',
    'assistant_text_delta',
    'reasoning_delta',
    'assistant_text_delta',
    'usage',
    'usage',
    'turn_completed',
  ]);
});

it('runs reads in parallel, but only after the changes and clicks that precede them', async () => {
  const steps: string[] = [];
  const calls = [LIST, READ, RUN, READ, LIST, { name: 'preview_click' }, READ];
  const click = builtInToolDefinitions.filter(({ name }) => name === LIST.name);
  const { events } = await run([callTools(...calls), sayAndStop('Done.')], {
    tools: [...builtInToolDefinitions, ...click.map((tool) => ({ ...tool, name: 'preview_click' }))],
    toolHost: createRecordingToolHost(async ({ name }) => {
      steps.push(`${name} begins`);
      await new Promise(setImmediate);
      steps.push(`${name} ends`);
      return textOutcome(name);
    }),
  });
  const sideBySide = (...names: string[]) =>
    ['begins', 'ends'].flatMap((step) => names.map((name) => `${name} ${step}`));
  expect(steps).toEqual([
    ...sideBySide(LIST.name, READ.name),
    ...sideBySide(RUN.name),
    ...sideBySide(READ.name, LIST.name),
    ...sideBySide('preview_click'),
    ...sideBySide(READ.name),
  ]);
  expect(events.flatMap((event) => (event.type === 'tool_call_resolved' ? [event.toolName] : []))).toEqual(
    calls.map(({ name }) => name),
  );
});

it('runs at most 4 sub-agents at a time and 16 in one turn', async () => {
  const explore = { name: 'agent', input: { subagent_type: 'explore' } };
  let working = 0;
  const runningCounts: number[] = [];
  const { conversation } = await run(
    [callTools(...Array(12).fill(explore)), callTools(...Array(6).fill(explore)), sayAndStop('Done.')],
    {
      toolHost: createRecordingToolHost(async () => {
        runningCounts.push(++working);
        await new Promise(setImmediate);
        working -= 1;
        return textOutcome('found');
      }),
    },
  );
  expect([runningCounts.length, Math.max(...runningCounts)]).toEqual([16, 4]);
  const answers = conversation.messages.filter(({ role }) => role === 'tool_result');
  expect(answers.map(({ content }) => content[0]?.type)).toEqual([
    ...Array(16).fill('text'),
    'error',
    'error',
  ]);
});

it.each([
  ['a denial without a reason', async () => ({ approved: false }), 'User denied tool execution.'],
  ['a denial with a reason', async () => ({ approved: false, reason: 'Not now.' }), 'Not now.'],
  ['a broken gateway', () => Promise.reject(new Error('no window')), 'no window'],
])('tells the model about %s and goes on', async (_case, requestApproval, message) => {
  const { result, toolHost, events, conversation } = await run([callTools(RUN), sayAndStop('Fine.')], {
    approvalGateway: { requestApproval },
  });
  expect(toolHost.calls).toEqual([]);
  expect(conversation.messages[2]).toMatchObject({
    role: 'tool_result',
    toolUseId: 'call_1',
    content: [{ type: 'error', message }],
  });
  expect(events).toContainEqual(expect.objectContaining({ status: 'denied', resultPreview: message }));
  expect(result.stopReason).toBe('end_turn');
});

it('does not ask for approval of a call that would fail anyway', async () => {
  const refusal = failedOutcome('Read it first.');
  const requestApproval = vi.fn();
  const toolHost = { ...createRecordingToolHost(), refuse: async () => refusal };
  const { conversation } = await run([callTools(RUN), sayAndStop('Fine.')], {
    toolHost,
    approvalGateway: { requestApproval },
  });
  expect(requestApproval).not.toHaveBeenCalled();
  expect(toolHost.calls).toEqual([]);
  expect(conversation.messages[2]).toMatchObject({ content: refusal.content });
});

it.each([' ', 'x'.repeat(257)])(
  'replaces the id of a tool call if it is blank or too long: %j',
  async (toolUseId) => {
    const { conversation, toolHost } = await run([callTools({ ...RUN, toolUseId }), sayAndStop('Well.')]);
    const [id] = toolHost.calls.map((call) => call.toolUseId);
    expect(id).not.toBe(toolUseId);
    expect(conversation.messages.slice(1, 3)).toMatchObject([
      { content: [{ toolUseId: id }] },
      { toolUseId: id },
    ]);
  },
);

it('returns an error to the model for an unknown tool and for a tool that throws', async () => {
  const { conversation, result } = await run([callTools({ name: 'fly' }, LIST), sayAndStop('Well.')], {
    toolHost: createRecordingToolHost(() => Promise.reject(new Error('disk gone'))),
  });
  expect(conversation.messages.slice(2, 4).map(({ content }) => content)).toEqual([
    [{ type: 'error', message: 'Unknown tool: fly' }],
    [{ type: 'error', message: 'disk gone' }],
  ]);
  expect(result.stopReason).toBe('end_turn');
});

it('stops after the third failed command, even with successes in between', async () => {
  let runs = 0;
  const { result, conversation } = await run(
    [callTools(RUN, RUN), callTools(LIST), callTools(RUN), callTools(RUN)],
    {
      toolHost: createRecordingToolHost(({ name }) =>
        name === RUN.name && ++runs !== 2 ? failedOutcome('exit 1') : textOutcome('ok'),
      ),
    },
  );
  expect(result.stopReason).toBe('repair_cap');
  expect(conversation.messages.at(-1)?.content).toEqual([
    { type: 'text', text: 'Stopping after 2 failed terminal_run attempts (repair cap = 2).' },
  ]);
});

it.each([
  ['a broken stream', [[{ type: 'assistant_text_delta', text: 'Hal' }, new Error('cut')]], 'error', 'cut'],
  [
    'a stream that reports an error',
    [
      [
        { type: 'assistant_text_delta', text: 'Half' },
        { type: 'stop', reason: 'error' },
      ],
    ],
    'error',
    'provider_error',
  ],
  [
    'too many iterations',
    [callTools(LIST), callTools(LIST)],
    'max_iterations',
    'Reached max iterations (2) without an end_turn.',
  ],
] as [string, ScriptStep[][], string, string][])(
  'fails the turn on %s',
  async (_case, replies, stopReason, errorMessage) => {
    const { result, events } = await run(replies, { maxIterations: 2 });
    expect(result).toMatchObject({ stopReason, errorMessage });
    expect(events.at(-1)).toMatchObject({ type: 'turn_failed', stopReason, errorMessage });
  },
);

const repeat = (event: ProviderEvent, times: number): ScriptStep[] =>
  Array.from({ length: times }, () => event);
const nested = JSON.parse(`${'['.repeat(4_000)}${']'.repeat(4_000)}`);

it.each<[string, ScriptStep[], string]>([
  [
    'endless text',
    repeat({ type: 'assistant_text_delta', text: 'x'.repeat(100_000) }, 1_000),
    'The answer of the model does not end.',
  ],
  [
    'endless tool calls',
    callTools(...Array(3_000).fill(LIST)),
    'The model called more than 200 tools at once.',
  ],
  [
    'input that is nested too deeply',
    callTools(LIST, { name: 'terminal_run', input: nested }),
    'The model called a tool with input that is nested too deeply.',
  ],
])('fails the turn on %s, and keeps only the beginning of the text', async (_case, reply, errorMessage) => {
  const said: ProviderEvent = { type: 'assistant_text_delta', text: 'So' };
  const { result, conversation, toolHost } = await run([[said, ...reply]]);
  expect(result).toMatchObject({ stopReason: 'error', errorMessage });
  expect(conversation.messages.at(-1)?.content).toEqual([
    { type: 'text', text: expect.stringMatching(/^So(x{1,2000}…)?$/) },
  ]);
  expect(toolHost.calls).toEqual([]);
});

it('ends the turn with an error if a stored message is damaged', async () => {
  const conversation = conversationOf(...Array.from({ length: 8 }, () => 'Hello'));
  conversation.messages[0] = { role: 'user', content: [{ type: 'text' } as never] };
  const { result, types } = await run([sayAndStop('Hi.')], { conversation });
  expect(result.stopReason).toBe('error');
  expect(types).toEqual(['turn_started', 'turn_failed']);
});

it('ends as cancelled wherever the abort happens, and adds the missing tool result in the next turn', async () => {
  const controller = new AbortController();
  const aborted = () => Promise.reject(Object.assign(new Error('stop'), { name: 'AbortError' }));
  const inTool = await run([callTools(LIST)], { toolHost: { execute: aborted } });
  const inGateway = await run([callTools(RUN)], { approvalGateway: { requestApproval: aborted } });
  const beforeNextCall = await run([callTools(LIST)], {
    signal: controller.signal,
    toolHost: createRecordingToolHost(() => {
      controller.abort();
      return textOutcome('ok');
    }),
  });
  for (const { result } of [inTool, inGateway, beforeNextCall]) {
    expect(result).toMatchObject({ stopReason: 'cancelled', errorMessage: 'cancelled' });
  }

  const { provider } = await run([sayAndStop('Again.')], { conversation: inTool.conversation });
  expect(provider.requests[0]?.messages[2]).toMatchObject({
    role: 'tool_result',
    isMeta: true,
    toolUseId: 'call_1',
  });
});

it('sends each nudge once, and never stores it', async () => {
  const promise = "I'll fix the remaining tests in the next session.";
  const { provider, conversation, result } = await run([
    callTools(LIST, LIST, LIST),
    sayAndStop(promise),
    sayAndStop(promise),
  ]);
  const nudgesOf = (request: number) =>
    provider.requests[request]?.messages.filter((message) => message.role === 'user' && message.isMeta)
      .length;
  expect([0, 1, 2].map(nudgesOf)).toEqual([0, 1, 1]);
  expect(conversation.messages.filter(({ role }) => role === 'user')).toHaveLength(1);
  expect(result.stopReason).toBe('end_turn');
});

it('does not urge the model to make a fix without the tools for it', async () => {
  const tools = builtInToolDefinitions.filter(({ sideEffect }) => sideEffect === 'none');
  const { provider } = await run([sayAndStop("1. Once you approve, I'll do it in the next turn.")], {
    tools,
  });
  expect(provider.requests).toHaveLength(1);
});

it('replaces the oldest messages of a long conversation with a summary, but keeps them if that fails', async () => {
  const long = () =>
    conversationOf(...Array.from({ length: 9 }, (_, index) => `${index} ${'x'.repeat(100)}`));
  const options = { compactionThresholdChars: 500 };

  const compacted = await run([sayAndStop('Summary.'), sayAndStop('Hi.')], {
    conversation: long(),
    ...options,
  });
  expect(compacted.types.slice(0, 3)).toEqual(['turn_started', 'compaction_started', 'compaction_completed']);
  expect(compacted.provider.requests[1]?.messages).toHaveLength(5);
  expect(compacted.conversation.messages[0]?.content).toEqual([
    { type: 'text', text: '## Compacted carry-over\n\nSummary.' },
  ]);

  const halfASummary: ScriptStep[] = [
    { type: 'assistant_text_delta', text: 'Summ' },
    { type: 'stop', reason: 'error', message: 'overloaded' },
  ];
  const kept = await run([halfASummary, sayAndStop('Hi.')], { conversation: long(), ...options });
  expect(kept.events[2]).toMatchObject({ type: 'compaction_failed', errorMessage: 'overloaded' });
  expect(kept.conversation.messages).toHaveLength(10);
});

it('keeps the messages that the student can see when a summary replaces them, but no file contents', async () => {
  const contents = 'x'.repeat(1_000);
  const conversation = conversationOf(...Array.from({ length: 7 }, (_, index) => `question ${index}`));
  conversation.messages.unshift(
    { role: 'assistant', content: [{ type: 'tool_use', toolUseId: 'a', name: 'x', input: contents }] },
    { role: 'tool_result', toolUseId: 'a', content: [{ type: 'text', text: contents }] },
    { role: 'user', isMeta: true, content: [{ type: 'text', text: contents }] },
  );
  const compactionThresholdChars = 100;
  await run([sayAndStop('Summary.'), sayAndStop('answer 1')], { conversation, compactionThresholdChars });
  conversation.messages.push(...conversationOf('question 7', 'question 8').messages);
  await run([sayAndStop('Summary.'), sayAndStop('answer 2')], { conversation, compactionThresholdChars });

  const seen = JSON.stringify(allMessagesOf(conversation));
  expect(seen.match(/question \d|answer \d|Summary|xxx/g)).toEqual([
    ...[0, 1, 2, 3, 4, 5, 6].map((index) => `question ${index}`),
    'answer 1',
    'question 7',
    'question 8',
    'answer 2',
  ]);
  expect(JSON.stringify(conversation.messages)).toContain('Summary');
});

it('never separates tool results from their calls when a summary replaces older messages', async () => {
  const conversation = conversationOf(...Array.from({ length: 6 }, () => 'x'.repeat(100)));
  const ids = ['a', 'b', 'c', 'd', 'e'];
  conversation.messages.push(
    {
      role: 'assistant',
      content: ids.map((toolUseId) => ({ type: 'tool_use', toolUseId, name: 'x', input: {} })),
    },
    ...ids.map((toolUseId) => ({ role: 'tool_result' as const, toolUseId, content: [] })),
  );
  const { provider } = await run([sayAndStop('Summary.'), sayAndStop('Hi.')], {
    conversation,
    compactionThresholdChars: 500,
  });
  expect(provider.requests[1]?.messages.map(({ role }) => role)).toEqual([
    'user',
    'assistant',
    ...ids.map(() => 'tool_result'),
  ]);
});

it('lets hooks change, block and comment on calls', async () => {
  const { toolHost, conversation } = await run([callTools(LIST, READ), sayAndStop('Done.')], {
    onPreToolUse: async (toolName) =>
      toolName === LIST.name
        ? { updatedInput: { maxResults: 3 }, additionalContext: 'before' }
        : { blocked: true, blockReason: 'Secret.' },
    onPostToolUse: async (_name, _input, { outputPreview }) => ({
      additionalContext: `after ${outputPreview}`,
    }),
  });
  expect(toolHost.calls).toEqual([{ toolUseId: 'call_1', name: LIST.name, input: { maxResults: 3 } }]);
  expect(conversation.messages[2]?.content.slice(1)).toEqual([
    { type: 'text', text: 'before' },
    { type: 'text', text: `after ${LIST.name} done` },
  ]);
  expect(conversation.messages[3]?.content).toEqual([{ type: 'error', message: 'Secret.' }]);
});
