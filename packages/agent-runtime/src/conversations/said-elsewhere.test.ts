/*
 * Runs `saidElsewhere` on pairs of local and cloud conversations, built from id strings, and
 * compares the ids it returns.
 */
import type { ConversationMessage } from '@zolt/agent-protocol/conversation';
import { expect, test } from 'vitest';
import { saidElsewhere } from './said-elsewhere';

/** "q" is a question of the student, "a" an answer. */
const talk = (ids: string): ConversationMessage[] =>
  ids.split(' ').map((messageId) => ({
    role: messageId.startsWith('q') ? 'user' : 'assistant',
    messageId: messageId.replace(/^.-/, ''),
    content: [],
  }));

// In the first row a1 is the last common message and nothing follows it here, so all later
// messages are kept. In the last row only a1 remains, with no question after it.
test.each([
  ['what comes after the last common message', 'q1 a1', 'q1 a1 q2 a2', 'q2 a2'],
  ['no summary', 'q1 a1', 'q1 a1 q2 q-msg_carryover_1 a2', 'q2 a2'],
  ['nothing of a conversation that shares no message', 'q1 a1', 'q5 a5', ''],
  ['no second form of an answer that broke off here', 'q1 a9', 'q1 a1 q2 a2', 'q2 a2'],
  ['nothing when only that answer is there', 'q1 a9', 'q1 a1', ''],
])('from another computer comes %s', (_case, here, inCloud, added) => {
  const news = saidElsewhere({ messages: talk(here) }, talk(inCloud));
  expect(news.map(({ messageId }) => messageId).join(' ')).toBe(added);
});
