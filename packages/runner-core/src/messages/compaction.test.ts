import type { ConversationMessage } from '@zolt/agent-protocol/conversation';
import { expect, it } from 'vitest';
import { createScriptedProvider, type ScriptStep, sayAndStop } from '../testing/scripted-provider';
import type { TodoItem } from '../tools/todo-write';
import {
  buildCompactionSystemPrompt,
  compactConversation,
  estimateConversationChars,
  renderHeadTranscript,
} from './compaction';

const image = { type: 'image' as const, mediaType: 'image/png', data: 'AAAAAAAA' };
const head: ConversationMessage[] = [
  {
    role: 'user',
    content: [
      { type: 'text', text: 'Hello\nthere' },
      image,
      { type: 'attachment', ref: { kind: 'editor', path: 'a' } },
    ],
  },
  {
    role: 'assistant',
    content: [
      { type: 'text', text: 'Hi' },
      { type: 'tool_use', toolUseId: 't1', name: 'look', input: { at: 1 } },
      { type: 'tool_use', toolUseId: 't2', name: 'count', input: 10n },
    ],
  },
  {
    role: 'tool_result',
    toolUseId: 't1',
    content: [
      { type: 'text', text: '1234567890' },
      { type: 'text', text: '1234567890+' },
      { type: 'json', data: [1] },
      { type: 'error', message: 'bad' },
      image,
    ],
  },
];
const todos: TodoItem[] = [{ content: 'Plan', status: 'pending' }];

function compact(steps: ScriptStep[], options: { todos?: TodoItem[]; signal?: AbortSignal } = {}) {
  const provider = createScriptedProvider(steps);
  const signal = new AbortController().signal;
  return { provider, result: compactConversation({ head, provider, model: 'm', signal, ...options }) };
}

it('counts text and JSON, but neither pictures nor unknown blocks', () => {
  const texts = ['Hello\nthere', '{"kind":"editor","path":"a"}', 'Hi', 'look', '{"at":1}', 'count'];
  const results = ['1234567890', '1234567890+', '[1]', 'bad'];
  const unknown: ConversationMessage = { role: 'user', content: [{ type: 'hologram' } as never] };
  expect(estimateConversationChars([...head, unknown])).toBe([...texts, ...results].join('').length);
});

it('writes the transcript in order, and cuts only tool results', () => {
  expect(renderHeadTranscript(head, 10).split('\n')).toEqual([
    '[user] Hello',
    'there',
    '[user attachment] {"kind":"editor","path":"a"}',
    '[assistant text] Hi',
    '[assistant tool_use] look({',
    '  "at": 1',
    '})',
    '[assistant tool_use] count([unserializable])',
    '[tool_result toolUseId=t1] 1234567890',
    '[tool_result toolUseId=t1] 1234567890 […truncated]',
    '[tool_result toolUseId=t1] [',
    '  1',
    ']',
    '[tool_result toolUseId=t1] bad',
    '[tool_result toolUseId=t1] [image ima […truncated]',
  ]);
});

it('does not split an emoji when it cuts a text, and skips unknown blocks', () => {
  const content = [{ type: 'hologram' } as never, { type: 'text' as const, text: 'abc😀d' }];
  expect(renderHeadTranscript([{ role: 'tool_result', toolUseId: 't', content }], 4)).toBe(
    '[tool_result toolUseId=t] abc […truncated]',
  );
});

it('returns the unchanged summary, the to-do list and the last reported usage', async () => {
  const { provider, result } = compact(
    [
      { type: 'assistant_text_delta', text: '<summary>All' },
      { type: 'usage', inputTokens: 1, outputTokens: 1 },
      { type: 'assistant_text_delta', text: ' well</summary>\n' },
      { type: 'usage', inputTokens: 9 },
      { type: 'stop', reason: 'max_tokens' },
    ],
    { todos },
  );
  const summary = '<summary>All well</summary>\n';
  const { carryOver, todosCarryOver, ...counts } = await result;
  expect(carryOver).toEqual({
    role: 'user',
    messageId: expect.stringMatching(/^msg_carryover_[0-9a-z]+_[0-9a-z]+$/),
    content: [{ type: 'text', text: `## Compacted carry-over\n\n${summary}` }],
  });
  expect(todosCarryOver).toEqual({
    role: 'assistant',
    messageId: expect.stringMatching(/^msg_carryover_todos_compaction_todo_/),
    content: [
      {
        type: 'tool_use',
        toolUseId: expect.stringMatching(/^compaction_todo_/),
        name: 'todo_write',
        input: { todos },
      },
    ],
  });
  const transcript = renderHeadTranscript(head);
  expect(counts).toEqual({
    inputChars: transcript.length,
    outputChars: summary.length,
    usage: { inputTokens: 9 },
  });
  expect(provider.requests).toEqual([
    {
      model: 'm',
      systemPrompt: expect.stringContaining(`<json>\n${JSON.stringify(todos, null, 2)}\n</json>`),
      messages: [
        { role: 'user', content: [{ type: 'text', text: expect.stringContaining(`\n\n${transcript}`) }] },
      ],
      tools: [],
    },
  ]);
});

it('omits the to-do list if it is empty', async () => {
  expect(buildCompactionSystemPrompt([])).not.toContain('TODO CARRY-OVER');
  expect(await compact(sayAndStop('Fine'), { todos: [] }).result).not.toHaveProperty('todosCarryOver');
});

it.each<{ what: string; steps: ScriptStep[]; message: string }>([
  {
    what: 'a summary that ends with an error',
    steps: [
      { type: 'assistant_text_delta', text: 'Half a' },
      { type: 'stop', reason: 'error', message: 'overloaded' },
    ],
    message: 'overloaded',
  },
  {
    what: 'an error without a message',
    steps: [{ type: 'stop', reason: 'error' }],
    message: 'provider_error',
  },
  {
    what: 'a stream that ends without a stop event',
    steps: [{ type: 'assistant_text_delta', text: 'Half a' }],
    message: 'The summary broke off.',
  },
  {
    what: 'an endless summary',
    steps: Array.from({ length: 1_000 }, () => ({
      type: 'assistant_text_delta' as const,
      text: 'x'.repeat(10_000),
    })),
    message: 'The answer of the model does not end.',
  },
  { what: 'a failed call', steps: [new Error('offline')], message: 'offline' },
  {
    what: 'blank text',
    steps: sayAndStop(' \n'),
    message: 'Compaction call returned no text content; conversation left untouched.',
  },
])('fails on $what', async ({ steps, message }) => {
  await expect(compact(steps).result).rejects.toThrow(message);
});

it.each<{ what: string; rest: ScriptStep[] }>([
  { what: 'goes on', rest: sayAndStop('more') },
  { what: 'ends without an error', rest: [] },
])('throws an "AbortError" if the signal is aborted and the stream $what', async ({ rest }) => {
  const abort = new AbortController();
  const steps: ScriptStep[] = [
    { type: 'assistant_text_delta', text: 'Half a' },
    () => abort.abort(),
    ...rest,
  ];
  await expect(compact(steps, { signal: abort.signal }).result).rejects.toMatchObject({
    name: 'AbortError',
    message: 'Compaction aborted',
  });
});
