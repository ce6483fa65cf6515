import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { createMemoryShell } from '@zolt/desktop-shell/memory/memory-shell';
import type { MessageBox } from '@zolt/desktop-shell/shell';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { sampleMission } from '../testing/sample-mission';
import { createTestComputer, type RunningMain, type TestComputer } from '../testing/start-main';
import { askToEndOther } from './ask-to-end-other';

const PAGE = 'https://office.example';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

/** Each function makes the app ask a question, and returns whether nothing has changed afterwards. */
const questions: Record<string, (app: RunningMain) => Promise<unknown>> = {
  async 'a chat is not deleted'({ ask }) {
    await ask('SEND_MESSAGE', { text: 'hello' });
    const { conversationId } = await ask('GET_HYDRATED_HISTORY');
    await ask('DELETE_CONVERSATION', { clientId: conversationId });
    return (await ask('LIST_CONVERSATIONS')).some(({ clientId }) => clientId === conversationId);
  },
  async 'a folder stays where it is'({ ask }) {
    const folder = join(computer.folder, 'homework');
    await mkdir(folder);
    await ask('IMPORT_FOLDER');
    return existsSync(folder);
  },
  async 'a mission goes on'({ ask }) {
    const start = (id: string) =>
      ask('LEARNING_START_MISSION', { ...sampleMission, id }, undefined, undefined, true);
    await start('first');
    await start('second');
    return (await ask('LEARNING_GET_ACTIVE')).spec.id === 'first';
  },
  async 'a web page is not paired'({ ask }) {
    const office = await ask('GET_OFFICE_STATUS');
    if (office.state !== 'open') throw new Error(office.state);
    const pairing = { method: 'POST', headers: { origin: PAGE } };
    return (await fetch(`http://127.0.0.1:${office.port}/pair`, pairing)).status === 403;
  },
};

it.each(Object.entries(questions))('%s when the student closes the question', async (_, isUnchanged) => {
  const asked: MessageBox[] = [];
  const app = await computer.start({
    env: { ZOLT_OFFICE_ORIGINS: PAGE, ZOLT_WORKSPACE_ROOT: '' },
    answerFolder: () => join(computer.folder, 'homework'),
    answerMessage(box) {
      asked.push(box);
      return { button: box.cancelButton ?? null, isChecked: true };
    },
  });
  app.window.finishLoading();
  expect([await isUnchanged(app), asked.length]).toEqual([true, 1]);
});

it('does not end an app that hangs when the student closes the question', async () => {
  const asked: MessageBox[] = [];
  const shell = createMemoryShell({
    userDataDir: computer.folder,
    appDir: computer.folder,
    answerMessage(box) {
      asked.push(box);
      return { button: box.cancelButton ?? null, isChecked: false };
    },
  });
  const answer = askToEndOther(shell, new AbortController().signal);
  shell.windows.current()?.finishLoading();
  expect([await answer, asked.length]).toEqual([false, 1]);
});
