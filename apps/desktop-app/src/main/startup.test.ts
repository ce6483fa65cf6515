import { spawn } from 'node:child_process';
import { access, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import { createMemoryShell } from '@zolt/desktop-shell/memory/memory-shell';
import { callTool, text } from '@zolt/local-services/model-reply';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { readConfig } from './config';
import { startApp } from './startup';
import { createTestComputer, type RunningMain, type TestComputer } from './testing/start-main';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

const start = (token?: string) => computer.start(token === undefined ? {} : { token });

it('holds events until the page has loaded, then answers a message and keeps it after a restart', async () => {
  const { window, ask, events } = await start();
  expect(window.received).toEqual([]);
  window.finishLoading();
  expect(events('AUTH_STATE_CHANGED')).toEqual([{ signedIn: true, source: 'dev' }]);

  computer.services.script([callTool('workspace_list_files', {}, 't1')], 'Two files.');
  expect(await ask('SEND_MESSAGE', { text: 'list' })).toMatchObject({ stopReason: 'end_turn' });
  const history = await ask('GET_HYDRATED_HISTORY');
  expect(history.messages.map((message) => message.text)).toEqual(['list', '', 'Two files.']);

  const again = await start();
  const { streamId: _old, streamSequence: _last, terminalEvent: _end, ...kept } = history;
  expect(await again.ask('GET_HYDRATED_HISTORY')).toMatchObject(kept);
});

it('sends the beginning of an answer to a page that loads in the middle of it', async () => {
  const { window, ask, events } = await start();
  window.finishLoading();
  computer.services.script([text('Half an answer'), { type: 'silence' }]);
  const sending = ask('SEND_MESSAGE', { text: 'hi' });
  await vi.waitFor(() => expect(events('STREAM_EVENT')).toHaveLength(2));
  const history = await ask('GET_HYDRATED_HISTORY');
  expect(history).toMatchObject({ turnInFlight: true, messages: [{ text: 'hi' }] });
  expect(history.laterEvents).toMatchObject([
    { sequence: 1, event: { type: 'turn_started' } },
    { sequence: 2, event: { text: 'Half an answer' } },
  ]);
  await ask('CANCEL_TURN', { conversationId: history.conversationId });
  expect(await sending).toMatchObject({ stopReason: 'cancelled' });
});

it('keeps the beginning of an answer that was interrupted by closing the app', async () => {
  const { shell, window, ask, events } = await start();
  window.finishLoading();
  computer.services.script([text('Half an answer'), { type: 'silence' }]);
  const sending = ask('SEND_MESSAGE', { text: 'hi' }).catch(() => undefined);
  await vi.waitFor(() => expect(events('STREAM_EVENT')).toHaveLength(2));
  shell.app.quit();
  await sending;
  const { messages } = await (await start()).ask('GET_HYDRATED_HISTORY');
  expect(messages).toMatchObject([{ text: 'hi' }, { text: expect.stringMatching(/^Half an answer\n/) }]);
});

it('asks before writing a file, but not after the student has chosen to always allow it', async () => {
  const { window, ask, events } = await start();
  window.finishLoading();
  const write = { title: 'Write', summary: '', file_path: 'a.txt', content: 'hi' };
  computer.services.script([callTool('workspace_write', write, 't1')], 'Done.');
  const sending = ask('SEND_MESSAGE', { text: 'write' });
  await vi.waitFor(() => expect(events('APPROVAL_REQUEST')).toHaveLength(1));
  const [request] = events('APPROVAL_REQUEST') as { conversationId: string; toolUseId: string }[];
  expect(request).toMatchObject({ toolUseId: 't1', rememberable: true, diff: { path: 'a.txt', added: 1 } });
  await ask('PERMISSIONS_SET', { action: 'allow', toolName: 'workspace_write', input: write });
  await ask('APPROVAL_DECISION', { ...request, approved: true });
  await sending;

  computer.services.script([callTool('workspace_write', write, 't2')], 'Done.');
  await ask('SEND_MESSAGE', { text: 'write' });
  expect(events('APPROVAL_REQUEST')).toHaveLength(1);
  expect(events('AUTO_APPROVED')).toMatchObject([{ toolUseId: 't2' }]);
});

it('signs out, signs in again with the browser, and stays signed in after a restart', async () => {
  const { shell, window, ask, events } = await start();
  window.finishLoading();
  const preview = await ask('PREVIEW_STATIC_ENSURE');
  await ask('SIGN_OUT');
  await expect(fetch(preview.url ?? '')).rejects.toThrow('fetch failed');
  await expect(ask('SEND_MESSAGE', { text: 'hi' })).rejects.toThrow('not_signed_in');
  expect(await ask('GET_HYDRATED_HISTORY')).toBeNull();

  await ask('START_SIGN_IN');
  await vi.waitFor(() => expect(shell.opened).toHaveLength(1));
  const { id } = computer.services.accounts.add('Ben');
  expect((await fetch(`${shell.opened[0]}&account=${id}`)).status).toBe(200);
  await vi.waitFor(() => expect(events('AUTH_STATE_CHANGED')).toHaveLength(3));
  expect(events('AUTH_STATE_CHANGED')).toMatchObject([
    { source: 'dev' },
    { signedIn: false },
    { source: 'real' },
  ]);

  // A daemon that exits only after the key store has opened.
  const daemon = [
    '-e',
    'setTimeout(() => {}, 3_000)',
    '--',
    '--workspace',
    '',
    '--skills',
    '',
    '--user-data-dir=',
  ];
  const { pid } = spawn(process.execPath, daemon);
  await writeFile(join(computer.folder, 'data/daemon.pid'), String(pid));
  const again = await computer.start({ keyStoreOpens: wait(2_000) });
  again.window.finishLoading();
  expect(again.events('KEY_STORE_AWAITED')).toHaveLength(1);
  expect(await again.ask('GET_PROFILE')).toMatchObject({ name: 'Ben' });
  await again.ask('SIGN_OUT');
  const last = await start('');
  expect(await last.ask('GET_AUTH_STATE')).toMatchObject({ signedIn: false });
});

it.each<[string, (app: RunningMain) => unknown]>([
  ['signs out', ({ ask }) => ask('SIGN_OUT')],
  ['closes the app', ({ shell }) => shell.app.quit()],
])('stops the agent’s turn and its command when the student %s', async (_name, leave) => {
  const app = await start();
  const { window, ask, events } = app;
  window.finishLoading();
  const run = { title: 'Wait', summary: '', purpose: 'other', command: 'touch running; sleep 60' };
  computer.services.script([callTool('terminal_run', run, 't1')], 'What next?');
  const sending = ask('SEND_MESSAGE', { text: 'wait' }).catch(() => undefined);
  await vi.waitFor(() => expect(events('APPROVAL_REQUEST')).toHaveLength(1));
  await ask('APPROVAL_DECISION', { ...(events('APPROVAL_REQUEST')[0] as object), approved: true });
  await vi.waitFor(() => access(join(computer.folder, 'running')));
  await leave(app);
  await sending;
  expect(computer.services.modelRequests()).toHaveLength(1);
});

it('stops the agent’s and the project’s servers when the student signs out', async () => {
  const server = `require('http')
    .createServer((_, response) => response.end())
    .listen(process.env.PORT ?? 0, '127.0.0.1', function () {
      console.log('http://127.0.0.1:' + this.address().port + '/');
    });`;
  await writeFile(join(computer.folder, 'server.js'), server);
  await writeFile(join(computer.folder, 'package.json'), '{ "scripts": { "dev": "node server.js" } }');
  const { window, ask, events } = await start();
  window.finishLoading();
  const run = { title: 'Serve', summary: '', purpose: 'other', command: 'node server.js', background: true };
  computer.services.script([callTool('terminal_run', run, 't1')], 'It runs.');
  const sending = ask('SEND_MESSAGE', { text: 'serve' });
  await vi.waitFor(() => expect(events('APPROVAL_REQUEST')).toHaveLength(1));
  await ask('APPROVAL_DECISION', { ...(events('APPROVAL_REQUEST')[0] as object), approved: true });
  await sending;
  await vi.waitFor(async () =>
    expect(await ask('LIST_BACKGROUND_SHELLS')).toMatchObject([{ previewUrl: expect.any(String) }]),
  );
  const [shell] = await ask('LIST_BACKGROUND_SHELLS');
  const preview = await ask('PREVIEW_DEV_ENSURE');
  const addresses = [shell?.previewUrl ?? '', preview.url ?? ''];
  for (const address of addresses) expect((await fetch(address)).status).toBe(200);

  await ask('SIGN_OUT');
  for (const address of addresses) await expect(fetch(address)).rejects.toThrow('fetch failed');
});

it('uses the page’s theme for the window’s background', async () => {
  const { window } = await start('');
  const colors = [];
  for (const theme of ['dark', 'light', 'dark', 'purple']) {
    await window.tell(IPC_CHANNELS.SET_THEME, theme);
    colors.push(window.backgroundColor());
  }
  expect(colors).toEqual(['#171717', '#f6f7f9', '#171717', '#f6f7f9']);
});

it('starts signed out without a token, and exits if another instance already runs', async () => {
  const { ask } = await start('');
  expect(await ask('GET_AUTH_STATE')).toEqual({ signedIn: false, source: 'none' });

  const second = createMemoryShell({ isSecondInstance: true });
  await startApp(second, readConfig({}));
  expect([second.exitCode(), second.windows.current()]).toEqual([0, null]);
});

it('opens only web URLs in the student’s browser', async () => {
  const { shell, window, ask } = await start('');
  window.navigate('https://example.org/a');
  window.requestWindow('HTTP://example.org/b');
  window.navigate('file:///etc/passwd');
  await ask('OPEN_EXTERNAL', 'mailto:someone@example.org');
  await ask('OPEN_EXTERNAL', 'https://example.org/c');
  expect(shell.opened).toEqual(['https://example.org/a', 'HTTP://example.org/b', 'https://example.org/c']);
});
