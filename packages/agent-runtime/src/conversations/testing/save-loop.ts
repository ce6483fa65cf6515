import { writeSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import type { Conversation } from '@zolt/agent-protocol/conversation';
import { initLocalConversations } from '../local-conversations';

export const ACCOUNT = 'acct:1';
export const CONVERSATION_COUNT = 3;

/** Saves one conversation after another until the process is killed, and prints the number of each save. */
export async function saveForever(
  userDataDir: string,
  firstSave: number,
  textLength: number,
): Promise<never> {
  const store = initLocalConversations(userDataDir);
  for (let save = firstSave; ; save += 1) {
    store.saveConversation(ACCOUNT, '/project', conversationOfSave(save, textLength));
    writeSync(1, `${save}\n`);
    await setImmediate(); // lets writes in the background go on
  }
}

/** Each save goes to the next conversation, with a new picture and a long text. */
export function conversationOfSave(save: number, textLength: number): Conversation {
  const data = Buffer.alloc(600_000, `picture ${save}`).toString('base64');
  const content = [
    { type: 'image' as const, mediaType: 'image/png', data },
    { type: 'text' as const, text: `${save} 안녕 `.repeat(textLength / 8) },
  ];
  return {
    id: `conv_${save % CONVERSATION_COUNT}`,
    title: String(save),
    createdAt: '2025-01-01T00:00:00.000Z',
    updatedAt: '2025-01-01T00:00:00.000Z',
    messages: [{ role: 'user', content }],
  };
}
