import type { UpdateStatus } from '@zolt/agent-runtime/protocol/app';
import { expect, test } from 'vitest';
import { createTestPage, happen, install } from '../testing/test-page';
import { headerTitleFromList, titleFromFirstMessage } from './header';

test('the update pill follows the update and restarts the app only when it is ready', () => {
  const page = createTestPage();
  install(page, 'header');
  const pill = page.el.updatePill;
  const statuses: [UpdateStatus, string][] = [
    [{ kind: 'downloading', percent: 7 }, 'Downloading update · 7%'],
    [{ kind: 'downloading', percent: 40, version: '2.0' }, 'Downloading update v2.0 · 40%'],
    [{ kind: 'error', message: 'no network' }, 'Update failed — try again later'],
  ];
  for (const [status, label] of statuses) {
    happen(page, 'onUpdateStatus', status);
    expect([pill.hidden, pill.textContent]).toEqual([false, label]);
    pill.click();
  }
  expect(page.zolt.applyUpdate).not.toHaveBeenCalled();
  happen(page, 'onUpdateStatus', { kind: 'checking' });
  expect(pill.hidden).toBe(true);

  happen(page, 'onUpdateStatus', { kind: 'ready', version: '2.0' });
  pill.click();
  pill.click();
  expect(page.zolt.applyUpdate).toHaveBeenCalledTimes(1);
  expect([pill.disabled, pill.textContent]).toEqual([true, 'Restarting…']);
});

test('the first message names a conversation that has no title yet', () => {
  const page = createTestPage();
  const header = install(page, 'header');
  header.setTitle('New chat');
  header.adoptFirstMessage('a  maze\n game');
  header.adoptFirstMessage('and a second message');
  expect(page.el.convTitle.textContent).toBe('a maze game');
  expect(titleFromFirstMessage('x'.repeat(40))).toBe('x'.repeat(40));
  expect(titleFromFirstMessage('x'.repeat(41))).toBe(`${'x'.repeat(39)}…`);
});

test.each([
  [' Maze ', 'Maze'],
  ['', undefined],
  ['새 대화', undefined],
  ['이전 대화', 'Previous chat'],
])('the stored title %j is shown as %j', (title, expected) => {
  const rows = [{ clientId: 'c', serverId: 's', title, lastSeenAt: '' }];
  expect(headerTitleFromList('c', rows, createTestPage().t)).toBe(expected);
});

test('menu actions for the chat leave the lobby first', () => {
  const page = createTestPage();
  install(page, 'titleBar');
  const opened: string[] = [];
  page.el.openFolderBtn.addEventListener('click', () => opened.push('folder'));
  happen(page, 'onMenuAction', 'open-folder');
  expect(page.screen.show).toHaveBeenCalledWith(page.el.chatScreen);
  expect(opened).toEqual(['folder']);
});
