import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createTestComputer, type TestComputer } from './testing/start-main';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

it('gives the page account data only while the student is signed in', async () => {
  const { ask } = await computer.start();
  expect(await ask('GET_PROFILE')).toMatchObject({ accountId: expect.any(String) });
  expect(await ask('GET_USAGE')).toMatchObject({ used: expect.any(Number) });
  expect(await ask('FEEDBACK_SUBMIT', ' Great! ')).toMatchObject({ ok: true });
  expect(await ask('FEEDBACK_SUBMIT', ' \n')).toMatchObject({ ok: false, error: 'empty_message' });

  await ask('SIGN_OUT');
  expect(await ask('GET_PROFILE')).toBeNull();
  expect(await ask('GET_USAGE')).toBeNull();
  expect(await ask('FEEDBACK_SUBMIT', 'Great!')).toMatchObject({ ok: false, error: 'not_signed_in' });
});

it('shows the menu in the language that the page chose', async () => {
  const { shell, window } = await computer.start({ token: '' });
  for (const [locale, text] of [
    ['en', 'New Conversation'],
    ['fr', '새 대화'],
  ]) {
    await window.tell(IPC_CHANNELS.SET_LOCALE, locale);
    expect(shell.menu.current()[0]?.items[0]).toMatchObject({ label: text });
  }
});
