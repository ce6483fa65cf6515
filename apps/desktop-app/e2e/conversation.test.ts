import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { callTool, type ModelReply, text } from '@zolt/local-services/model-reply';
import type { Page } from 'playwright';
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest';
import { createGate, readFrom, send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

/** Matches a text key such as `chat.send`: the page shows the key if its text is missing. */
const CATALOGUE_KEY = /(?<![\w./])[a-z][A-Za-z]+(\.[a-z]\w+)+(?![\w/])/g;

describe('one conversation', () => {
  let app: RunningApp;
  let page: Page;

  async function start(): Promise<void> {
    app = await launchApp();
    page = app.page;
    await createSong(page);
  }

  beforeAll(start);
  afterEach(async ({ task }) => {
    if (task.result?.state === 'fail') {
      await app.stop(); // the turn may still run and make the next test fail, too
      await start();
    } else {
      expect((await page.locator('body').ariaSnapshot()).match(CATALOGUE_KEY)).toBeNull();
    }
  });
  afterAll(() => app.stop());

  it.each([
    ['ko', '무엇을 만들어볼까요?', '메시지를 입력하세요', 'Enter 전송 · Shift+Enter 줄바꿈'],
    ['en', 'What should we build?', 'Type a message', 'Enter to send · Shift+Enter for a new line'],
  ])('greets in the language that the student chose: %s', async (language, title, placeholder, hint) => {
    await page.evaluate(`localStorage.setItem('zolt-lang', '${language}')`);
    await page.reload();
    await page.getByRole('heading', { name: title }).waitFor();
    await page.getByPlaceholder(placeholder).waitFor();
    await page.getByText(hint).waitFor();
  });

  it('renders an answer with code while it streams', async () => {
    const rest = createGate();
    app.services.script([
      text('To **repeat** a line:\n\n```js\nfor (const n of [1, 2]) '),
      rest.step,
      text('say(n);\n```\n\nTry it!'),
    ]);
    await send(page, 'How do I repeat a line?');
    await page.getByRole('code').getByText('for (const n of [1, 2])').waitFor();
    expect(await page.getByRole('strong').innerText()).toBe('repeat');

    rest.open();
    await waitForTurnEnd(page);
    expect(await readFrom(page, 'How do I repeat a line?')).toEqual([
      'How do I repeat a line?',
      'To repeat a line:',
      'js',
      'Copy',
      'for (const n of [1, 2]) say(n);',
      'Try it!',
    ]);
  });

  it('shows which file the agent read', async () => {
    app.services.script([callTool('workspace_read_file', { path: 'Moon.txt' })], 'It is about the moon.');
    await send(page, 'What is my song about?');
    await waitForTurnEnd(page);
    expect(await readFrom(page, 'What is my song about?')).toEqual([
      'What is my song about?',
      expect.stringMatching(/^1 step · 1 file read · \d+s$/),
      'It is about the moon.',
    ]);

    await page.getByText('1 step').click();
    await page.getByRole('button', { name: 'Read file Moon.txt' }).click();
    await page.getByText('Shine on, old moon').waitFor();
  });

  it('continues an answer after a reload, and then sends the queued message', async () => {
    const rest = createGate();
    app.services.script(
      [text('Let me look.'), callTool('workspace_read_file', { path: 'Moon.txt' })],
      [text('It shines '), rest.step, text('all night.')],
      'Good night!',
    );
    await send(page, 'What does the moon do?');
    await page.getByText('It shines').waitFor();
    await send(page, 'Thank you');
    await page.getByText('Waiting').waitFor();

    await page.reload();
    await page.getByText('It shines').waitFor();
    const waiting = ['Thank you', 'Waiting', 'Send now (stops the current work)', 'Withdraw'];
    expect(await readFrom(page, 'What does the moon do?')).toEqual([
      'What does the moon do?',
      'Let me look.',
      '1 step · 1 file read',
      'It shines',
      ...waiting,
    ]);

    rest.open();
    await page.getByText('Good night!').waitFor();
    await waitForTurnEnd(page);
    expect(await readFrom(page, 'What does the moon do?')).toEqual([
      'What does the moon do?',
      'Let me look.',
      '1 step · 1 file read',
      'It shines all night.',
      'Thank you',
      'Good night!',
    ]);
  });

  it.each<{ name: string; reply: ModelReply; isStopped?: true; lines: unknown[] }>([
    {
      name: 'a stop in the middle',
      reply: [text('Once upon a time'), { type: 'silence' }],
      isStopped: true,
      lines: ['Once upon a time', 'Stopped.'],
    },
    {
      name: 'a cut connection',
      reply: [text('Once upon a time'), { type: 'cut' }],
      lines: ['Once upon a time', expect.stringContaining('Check your internet connection'), 'Details'],
    },
    {
      name: 'a refused request',
      reply: { status: 401, body: 'token expired' },
      lines: ["You've been signed out. Sign in again. Sign in", 'Details'],
    },
  ])('explains that $name ended the turn, and takes the next message', async (scene) => {
    app.services.script(scene.reply, 'The end.');
    await send(page, `Tell me a story for ${scene.name}`);
    if (scene.isStopped) {
      await page.getByText('Once upon a time').waitFor();
      await page.getByRole('button', { name: 'Stop' }).first().click();
    }
    await waitForTurnEnd(page);
    await send(page, 'Go on');
    await page.getByText('The end.').last().waitFor();
    await waitForTurnEnd(page);
    expect(await readFrom(page, `Tell me a story for ${scene.name}`)).toEqual([
      `Tell me a story for ${scene.name}`,
      ...scene.lines,
      'Go on',
      'The end.',
    ]);
  });
});

describe('the next start', () => {
  it('shows the conversation again, with its tool rows', async () => {
    const app = await launchApp();
    await createSong(app.page);
    await send(app.page, 'read Moon.txt');
    await app.page.getByText('I opened the file').waitFor();
    await waitForTurnEnd(app.page);
    const lines = await readFrom(app.page, 'read Moon.txt');
    await app.quit();

    const next = await launchApp({ after: app });
    await next.page.getByText('1 step').click();
    await next.page.getByText('Read file').waitFor();
    await next.page.getByText('1 step').click();
    expect(await readFrom(next.page, 'read Moon.txt')).toEqual(
      lines.map((line) => line.replace(/ · \d+s$/, '')),
    );
    await next.stop();
  });

  it('keeps the last message when the main process was killed during the answer', async () => {
    const app = await launchApp();
    app.services.script([text('Once upon a time'), { type: 'silence' }], 'Here I am.');
    await send(app.page, 'Tell me a story');
    await app.page.getByText('Once upon a time').waitFor();
    await app.kill();

    const next = await launchApp({ after: app });
    await next.page.locator('.conversation').getByText('Tell me a story').waitFor();
    await send(next.page, 'Are you there?');
    await next.page.getByText('Here I am.').waitFor();
    // The start of the interrupted answer appears only if the cloud service returns it in time.
    const lines = (await readFrom(next.page, 'Tell me a story')).filter((line) => !/^Once upon/.test(line));
    expect(lines).toEqual(['Tell me a story', 'Are you there?', 'Here I am.']);
    await next.stop();
  });
});

async function createSong(page: Page): Promise<void> {
  await writeFile(join(await waitForProjectFolder(page), 'Moon.txt'), 'Shine on, old moon\n');
}
