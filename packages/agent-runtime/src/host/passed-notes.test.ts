/*
 * Checks that stale guidance is cut from notes both by its stored position and by exact text, on
 * copies of the messages.
 */
import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';
import { expect, test } from 'vitest';
import { rememberGuidance, withoutPassedNotes } from './passed-notes';

const note = (messageId: string, text: string): ConversationMessage => ({
  role: 'user',
  isMeta: true,
  messageId,
  content: [{ type: 'text', text }],
});

test('removes guidance and language only from earlier notes, and does not change the record', () => {
  const said: ConversationMessage = { role: 'user', content: [{ type: 'text', text: 'Change no code.' }] };
  const messages = [note('stored-earlier', 'Build.'), note('files', 'Two files.\n\nChange no code.')];
  const conversation: Conversation = { id: 'c', title: '', createdAt: '', updatedAt: '', messages };
  // The text of `files` has 27 characters and the trimmed guidance 15, so the stored start is 12
  // and "Two files." remains.
  rememberGuidance(conversation, ' Change no code. ');
  const opening = note('now', 'In English.\n\nBuild.');
  messages.push(note('language', 'In English.'), said, opening);
  rememberGuidance(conversation, 'Build.');

  // Read only now, because `rememberGuidance` replaces the whole object instead of changing it.
  const { guidanceStarts } = conversation;
  const before = structuredClone(messages);
  const read = withoutPassedNotes(messages, {
    turnOpening: [opening],
    guidanceStarts,
    passingTexts: ['Build.', 'In English.'],
  });
  expect(read).toEqual([note('files', 'Two files.'), said, opening]);
  expect(messages).toEqual(before);
});
