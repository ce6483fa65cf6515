/*
 * Measures how the app copes with a conversation of 2,000 messages: how soon the newest ones
 * appear after a click, and how long the page stalls while scrolling back to the start. A first
 * run of the app creates a conversation with one short turn and quits. Its stored file is then
 * filled with messages, and a second run, which continues from the first, opens it. The file must
 * be rewritten between the two runs, since the second has to find the long version.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { send, waitForProjectFolder, waitForTurnEnd } from '../../../apps/desktop-app/e2e/chat';
import { launchApp } from '../../../apps/desktop-app/e2e/launch';
import { longestPause, watchFrames } from './frames';

const MESSAGES = 2_000;
/** The first message becomes the title of the conversation. */
const FIRST_MESSAGE = 'Hello';

export interface LongConversation {
  messages: number;
  /** From the click on the conversation's title until its newest messages are painted. */
  newestScreenMs: number;
  longestPauseMs: number;
}

export async function measureLongConversation(): Promise<LongConversation> {
  const app = await launchApp();
  await waitForProjectFolder(app.page);
  await send(app.page, FIRST_MESSAGE);
  await waitForTurnEnd(app.page);
  await app.quit();
  await lengthenConversation(join(app.home, 'app-data', 'zolt-conversations.json'));

  const { page, stop } = await launchApp({ after: app });
  // Starts from an empty chat, so that the click below really has to open the long conversation.
  await page.getByRole('button', { name: 'New chat' }).click();
  await page.getByRole('heading', { name: 'What should we build?' }).waitFor();
  await page.getByRole('button', { name: FIRST_MESSAGE, exact: true }).waitFor();
  // Runs wholly in the page, so that messages between this process and the browser do not count. A
  // frame callback runs before its frame is painted, so after finding answer 1999 it waits for one
  // more frame.
  const newestScreenMs = await page.evaluate<number>(`new Promise((resolve) => {
    const startedAt = performance.now();
    document.querySelector('.conversation-row [title="${FIRST_MESSAGE}"]').click();
    requestAnimationFrame(function look() {
      const isThere = document.querySelector('.conversation')?.textContent.includes('answer ${MESSAGES - 1}.');
      requestAnimationFrame(isThere ? () => resolve(performance.now() - startedAt) : look);
    });
  })`);
  // Starts only now, so that pauses while opening the conversation do not count as scrolling.
  await watchFrames(page);
  // Moves up 2,000 pixels a frame. Being at the top is not enough to stop, because older messages
  // may still have to be added above; question 0 must be there too.
  await page.evaluate(`new Promise((resolve) => {
    const messages = document.querySelector('#messages');
    requestAnimationFrame(function scroll() {
      messages.scrollTop -= 2_000;
      const isAtStart = messages.scrollTop === 0 && messages.textContent.includes('question 0?');
      if (isAtStart) resolve();
      else requestAnimationFrame(scroll);
    });
  })`);
  const longestPauseMs = await longestPause(page);
  await stop();
  return { messages: MESSAGES, newestScreenMs, longestPauseMs };
}

/** Replaces the messages of the only stored conversation with many new ones. */
async function lengthenConversation(file: string): Promise<void> {
  const store = JSON.parse(await readFile(file, 'utf8'));
  for (const conversation of Object.values<{ messages: object[] }>(store.conversations)) {
    conversation.messages = Array.from({ length: MESSAGES }, (_, index) => createMessage(index));
  }
  await writeFile(file, JSON.stringify(store));
}

function createMessage(index: number): object {
  if (index % 2 === 0)
    return { role: 'user', content: [{ type: 'text', text: `This is question ${index}?` }] };
  // Answers have odd indexes, so they get 1 to 11 lines of code and 0 to 4 sentences. Answer 13,
  // for example, has 1 line and 3 sentences. This gives the messages different heights.
  const code = 'const moon = orbit(earth, 27.3);\n'.repeat(index % 12);
  const words = 'The **moon** goes round the earth in about a month, and `we` always see one side of it. ';
  const parts = [
    words.repeat(index % 5),
    '- first\n- second',
    `\`\`\`js\n${code}\`\`\``,
    `This is answer ${index}.`,
  ];
  return { role: 'assistant', content: [{ type: 'text', text: parts.join('\n\n') }] };
}
