import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { initLocalConversations } from './local-conversations';
import { mediaIdOf } from './media-store';
import { sentPicturesIn } from './sent-pictures';

test('finds what the student sent in stored chats, and not what the agent has seen', () => {
  const home = mkdtempSync(join(tmpdir(), 'zolt-sent-pictures-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const picture = (text: string) =>
    ({ type: 'image', mediaType: 'image/png', data: Buffer.from(text).toString('base64') }) as const;
  const chat = initLocalConversations(home).createConversation('sam', '/maze');
  chat.messages.push(
    { role: 'user', content: [picture('my room')] },
    { role: 'tool_result', toolUseId: 't1', content: [picture('the page')] },
  );
  initLocalConversations(home).saveConversation('sam', '/maze', chat);
  const stored = initLocalConversations(home).listLocalConversations('sam');
  expect([...sentPicturesIn(stored)]).toEqual([mediaIdOf(picture('my room').data)]);
});
