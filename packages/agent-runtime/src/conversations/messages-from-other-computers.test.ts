/*
 * Checks which cloud messages count as new here, with conversations written as short strings of
 * ids. `talk` derives each role from the first letter.
 */
import type { ConversationMessage } from '@zolt/agent-protocol/conversation';
import { expect, test } from 'vitest';
import { messagesFromOtherComputers } from './messages-from-other-computers';

/** Ids with "q" are questions of the student, ids with "a" are answers. */
const talk = (ids: string): ConversationMessage[] =>
  ids.split(' ').map((messageId) => ({
    role: messageId.startsWith('q') ? 'user' : 'assistant',
    messageId: messageId.replace(/^.-/, ''),
    content: [],
  }));

// With "q1 a9" here, the last common message is q1 and an answer follows it, so the cloud's a1 is
// skipped and the result starts at q2.
test.each([
  ['the messages after the last common one', 'q1 a1', 'q1 a1 q2 a2', 'q2 a2'],
  ['no summary that was written for the model', 'q1 a1', 'q1 a1 q2 q-msg_carryover_1 a2', 'q2 a2'],
  ['nothing of a conversation that shares no message', 'q1 a1', 'q5 a5', ''],
  ['no second copy of an answer that was interrupted here', 'q1 a9', 'q1 a1 q2 a2', 'q2 a2'],
  ['nothing if the cloud only has the whole text of an interrupted answer', 'q1 a9', 'q1 a1', ''],
])('adds %s', (_case, here, inCloud, added) => {
  const news = messagesFromOtherComputers({ messages: talk(here) }, talk(inCloud));
  expect(news.map(({ messageId }) => messageId).join(' ')).toBe(added);
});
