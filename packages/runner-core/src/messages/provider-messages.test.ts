/*
 * Checks how a conversation is made ready for a model request: tool calls without a result get an
 * error result, attachments become text within a character budget, and old pictures give way to a
 * line of text. Small builders make the messages, and a recording tool host stands in for real
 * file reads. Closing orphan calls writes to the conversation, whereas enriching returns a new
 * list, so several tests also compare the input afterwards.
 */
import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';
import { expect, it } from 'vitest';
import { createRecordingToolHost, failedOutcome, textOutcome } from '../testing/scripted-provider';
import { closeOrphanToolUses, enrichMessagesForProvider } from './provider-messages';

const signal = new AbortController().signal;

function conversationOf(messages: ConversationMessage[]): Conversation {
  return { id: 'conv_1', title: '', createdAt: '', updatedAt: 'before', messages };
}

function calling(...ids: string[]): ConversationMessage {
  return {
    role: 'assistant',
    content: ids.map((toolUseId) => ({ type: 'tool_use', toolUseId, name: 'terminal_run', input: {} })),
  };
}

function answering(toolUseId: string): ConversationMessage {
  return { role: 'tool_result', toolUseId, content: [{ type: 'text', text: 'ok' }] };
}

function saying(text: string): ConversationMessage {
  return { role: 'user', content: [{ type: 'text', text }] };
}

/**
 * The expected placeholder has no `messageId`, because only `closeOrphanToolUses` adds one. The
 * text repeats the constant in the implementation, so both must change together.
 */
const unanswered = (toolUseId: string) => ({
  role: 'tool_result',
  isMeta: true,
  toolUseId,
  content: [{ type: 'error', message: 'Tool call was cancelled before completing in a previous turn.' }],
});

it('adds missing tool results directly after the message with the calls, in the same order', () => {
  // Only `b` has a result, although it comes late. The second call with id `c` gets no result of
  // its own, because an id counts as answered once its placeholder is made.
  const messages = [calling('a', 'b', 'c'), saying('Go on'), answering('b'), calling('c')];
  const conversation = conversationOf([...messages]);
  let id = 0;
  closeOrphanToolUses(conversation, () => `msg_${++id}`);
  expect(conversation.messages).toEqual([
    messages[0],
    { ...unanswered('a'), messageId: 'msg_1' },
    { ...unanswered('c'), messageId: 'msg_2' },
    ...messages.slice(1),
  ]);
  // The time is updated only when results were added, which is noticed by the changed length of
  // the list.
  expect(conversation.updatedAt).not.toBe('before');
});

it('changes nothing if every call has a result', () => {
  // The result for `lost` belongs to no call and must stay where it is.
  const conversation = conversationOf([calling('a'), answering('a'), answering('lost')]);
  const before = structuredClone(conversation);
  closeOrphanToolUses(conversation, () => 'msg');
  expect(conversation).toEqual(before);
});

it('adds a missing result to the request, but not to the conversation', async () => {
  const messages = [calling('todos'), saying('Hi')];
  const sent = await enrichMessagesForProvider(messages, createRecordingToolHost(), signal);
  expect(sent).toEqual({
    messages: [messages[0], unanswered('todos'), messages[1]],
    summaries: [],
    warnings: [],
  });
  expect(messages).toHaveLength(2);
});

it('replaces attachments with their text and omits dropped ones', async () => {
  const file = (path: string) => ({ type: 'attachment' as const, ref: { kind: 'file' as const, path } });
  const messages: ConversationMessage[] = [
    { role: 'user', content: [file('a.txt'), { type: 'text', text: 'Compare' }, file('long.txt')] },
    calling('x'),
    answering('x'),
    { role: 'user', content: [file('gone.txt')] },
  ];
  const before = structuredClone(messages);
  // The text of `long.txt` alone exceeds the cap of 400, so it cannot fit whatever the other files
  // use.
  const toolHost = createRecordingToolHost(({ input }) => {
    const { path } = input as { path: string };
    if (path === 'gone.txt') return failedOutcome('File not found');
    return textOutcome(path === 'long.txt' ? 'x'.repeat(500) : 'short');
  });

  const sent = await enrichMessagesForProvider(messages, toolHost, signal, { budget: { totalCharCap: 400 } });

  expect(sent.messages[0]?.content).toEqual([
    { type: 'text', text: expect.stringContaining('short') },
    { type: 'text', text: 'Compare' },
  ]);
  // A failed attachment is still sent as text, so the model learns why the file is absent. A
  // dropped one leaves no block at all.
  expect(sent.messages[3]?.content).toEqual([
    { type: 'text', text: expect.stringContaining('Attachment refused: File not found') },
  ]);
  // Ids count through the whole conversation, so the file in the last message is `att_3`.
  expect(sent.summaries).toMatchObject([
    { id: 'att_1', label: 'a.txt', dropped: false, failed: false, drifted: false },
    { id: 'att_2', label: 'long.txt', dropped: true },
    { id: 'att_3', label: 'gone.txt', dropped: false, failed: true },
  ]);
  expect(sent.warnings).toEqual([expect.stringMatching(/^Dropped @file:long\.txt to fit context/)]);
  expect(messages).toEqual(before);
});

it('drops the attachments of older messages first', async () => {
  const file = (path: string) => ({ type: 'attachment' as const, ref: { kind: 'file' as const, path } });
  const messages: ConversationMessage[] = [
    { role: 'user', content: [file('old.txt')] },
    { role: 'user', content: [file('new.txt'), file('newer.txt')] },
  ];
  // The budget is spent from the newest message backwards, so `old.txt` gets only what the other
  // two leave. The bare texts add up to just 300 of 450 characters, so the result also depends on
  // what else is counted for each attachment.
  const toolHost = createRecordingToolHost(() => textOutcome('x'.repeat(100)));
  const { summaries } = await enrichMessagesForProvider(messages, toolHost, signal, {
    budget: { totalCharCap: 450 },
  });
  expect(summaries.flatMap(({ label, dropped }) => (dropped ? [label] : []))).toEqual(['old.txt']);
});

it('sends the newest pictures of a long conversation, and a line of text instead of older ones', async () => {
  // Base64 holds 3 bytes in 4 characters, so each picture counts as 10.5 MiB. Two make 21 MiB and
  // fit into the limit of 25 MiB; a third makes 31.5 MiB.
  const picture = { type: 'image' as const, mediaType: 'image/png', data: 'A'.repeat(14 * 1024 * 1024) };
  // The later pictures are copies because old ones are remembered by object identity. With one
  // shared object, replacing the oldest would replace all three.
  const messages: ConversationMessage[] = [
    { role: 'user', content: [picture] },
    calling('x'),
    { role: 'tool_result', toolUseId: 'x', content: [{ ...picture }] },
    { role: 'user', content: [{ ...picture }] },
  ];
  const sent = await enrichMessagesForProvider(messages, createRecordingToolHost(), signal);
  expect(sent.messages.map(({ content }) => content[0]?.type)).toEqual([
    'text',
    'tool_use',
    'image',
    'image',
  ]);
  // Without the first picture the rest fits, so nothing is replaced.
  expect(await enrichMessagesForProvider(messages.slice(2), createRecordingToolHost(), signal)).toMatchObject(
    {
      messages: messages.slice(2),
    },
  );
});
