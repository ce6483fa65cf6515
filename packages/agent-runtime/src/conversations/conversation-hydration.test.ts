/*
 * Runs the cloud conversation functions against an HTTP server on this computer, so paths, token
 * and status codes are checked along with the parsing. A test fills `answers` before it calls a
 * function, and a wrongly built path finds no entry there and fails. Server and answers are new
 * for each test.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  deleteServerConversation,
  hydrateConversationByServerId,
  hydrateMostRecentConversation,
  listConversations,
} from './conversation-hydration';
import { buildHydratedHistoryPayload } from './hydrate-history';

/** The service's answers by method and path. Any other request fails with status 500. */
let answers: Record<string, unknown>;
let server: Server;
let options: { baseUrl: string; token: string };

beforeEach(async () => {
  answers = {};
  server = createServer(({ method, url, headers }, response) => {
    // A wrong token also ends in status 500. A number is sent as the status itself, and other
    // values as JSON with status 200.
    const answer = headers.authorization === 'Bearer secret' ? answers[`${method} ${url}`] : undefined;
    response.writeHead(typeof answer === 'number' ? answer : answer === undefined ? 500 : 200);
    response.end(JSON.stringify(answer));
  });
  // Port 0 lets the system pick a free port, which `address()` can report only once the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // The extra slashes must not reach the request path, because the server compares the whole `url`
  // with the keys of `answers`.
  options = { baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}//`, token: 'secret' };
});
afterEach(() => server.close());

/**
 * The slash and the space in the id must be encoded for a request to match. The null title becomes
 * the placeholder in `summary`.
 */
const row = {
  id: 'a/b c',
  client_conversation_id: 'conv_1',
  title: null,
  first_seen_at: 'first',
  last_seen_at: 'last',
};
const summary = {
  serverId: 'a/b c',
  clientId: 'conv_1',
  title: '이전 대화',
  firstSeenAt: 'first',
  lastSeenAt: 'last',
};
const MESSAGES = 'GET /v2/conversations/a%2Fb%20c/messages';

test('restores the texts and tool calls of a conversation from another computer', async () => {
  answers['GET /v2/conversations'] = { conversations: [row, { id: 'no client id' }] };
  // Only m2 and sequence 7 survive: m1 is meta, sequence 3 has no text and its call no name, and
  // m8 has another role.
  answers[MESSAGES] = {
    messages: [
      { message_id: 'm1', sequence: 1, role: 'user', content: 'for the model', is_meta: true },
      { message_id: 'm2', sequence: 2, role: 'user', content: 'Make a game', is_meta: false },
      { sequence: 3, role: 'assistant', content: '', content_json: { tool_uses: [{ tool_use_id: 't1' }] } },
      {
        sequence: 7,
        role: 'assistant',
        content: 'Sure.',
        content_json: { tool_uses: [{ tool_use_id: 't1', name: 'git_diff', input: {} }, { name: 'no id' }] },
      },
      { message_id: 'm8', sequence: 8, role: 'system', content: 'no' },
    ],
  };
  expect(await listConversations(options)).toEqual([summary]);
  // The placeholder title gives way to the text of m2, and sequence 7 gets an id made from its
  // number.
  expect(await hydrateMostRecentConversation(options)).toEqual({
    id: 'conv_1',
    title: 'Make a game',
    createdAt: 'first',
    updatedAt: 'last',
    messages: [
      { role: 'user', messageId: 'm2', content: [{ type: 'text', text: 'Make a game' }] },
      {
        role: 'assistant',
        messageId: 'legacy_msg_seq_7',
        content: [
          { type: 'text', text: 'Sure.' },
          { type: 'tool_use', toolUseId: 't1', name: 'git_diff', input: {} },
        ],
      },
    ],
  });
});

// A blank text is skipped in favour of the next one, and 40 characters fit without an ellipsis.
test.each([
  ['short', ['   ', ' Make \n a  game '], 'Make a game'],
  ['40 letters', ['x'.repeat(40)], 'x'.repeat(40)],
  ['41 letters', ['x'.repeat(41)], `${'x'.repeat(40)}…`],
  ['about an element', ['[미리보기에서 선택한 요소] main > div\n\nBigger', 'x'], 'Bigger'],
  ['blank', [' '], '이전 대화'],
])("names a conversation without a title after the student's first text: %s", async (_name, texts, title) => {
  answers[MESSAGES] = { messages: texts.map((content, sequence) => ({ sequence, role: 'user', content })) };
  expect(await hydrateConversationByServerId(options, { ...summary, title: '' })).toMatchObject({ title });
});

test("does not show another computer's summary for the model as a message of the student", async () => {
  const user = (message_id: string, content: string) => ({ message_id, role: 'user', content });
  answers[MESSAGES] = { messages: [user('msg_carryover_1', '## Summary'), user('m2', 'Make it blue')] };
  const conversation = await hydrateConversationByServerId(options, { ...summary, title: '' });
  // The summary stays in `messages`, but neither the title nor the history payload below takes it
  // up.
  expect(conversation).toMatchObject({
    title: 'Make it blue',
    messages: [expect.anything(), { messageId: 'm2' }],
  });
  expect(conversation && buildHydratedHistoryPayload(conversation).messages).toMatchObject([
    { text: 'Make it blue' },
  ]);
});

test('returns null if the service fails or a conversation has no content', async () => {
  // `answers` is still empty here, so both calls meet status 500.
  expect(await listConversations(options)).toBeNull();
  expect(await hydrateMostRecentConversation(options)).toBeNull();
  answers[MESSAGES] = { messages: [{ sequence: 1, role: 'user', content: '' }] };
  expect(await hydrateConversationByServerId(options, summary)).toBeNull();
});

test('deleting succeeds if the cloud no longer has the conversation, and throws on other errors', async () => {
  const path = 'DELETE /v2/conversations/a%2Fb%20c';
  answers[path] = 404;
  await deleteServerConversation(options, 'a/b c');
  answers[path] = 503;
  // Not awaited yet, because `rejects` needs the promise.
  const failure = deleteServerConversation(options, 'a/b c');
  await expect(failure).rejects.toThrow('conversation_delete_failed_503');
});
