import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { findBrowser } from '../../find-browser';
import { createIpcRouter } from '../../ipc-router';
import type { ShellLook } from '../../look';
import { type BrowserWindow, openBrowserWindow } from '../browser-window';
import { createDialogs } from './dialogs';
import { createBrowserMenu } from './menu';
import { createPanelQueue } from './panel-queue';

let folder: string;
let window: BrowserWindow;
let browser: Browser;
let page: Page;

const look = { textOf: (key) => key, surface: 'white', text: 'black' } as ShellLook;
const panels = createPanelQueue(() => window);
const dialogs = createDialogs({ panels, look, hasWindow: () => true, hasScreen: false });
const performed: string[] = [];
const menu = createBrowserMenu({ panels, look, platform: 'linux', perform: (role) => performed.push(role) });

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'panels-'));
  vi.stubEnv('HOME', join(folder, 'home'));
  await mkdir(join(folder, 'home/과제/첫째'), { recursive: true });
  await mkdir(join(folder, 'home/.hidden'));
  await writeFile(join(folder, 'index.html'), '<!doctype html><title>Own</title><input id="field">');
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const debuggingPort = String((server.address() as AddressInfo).port);
  server.close();

  window = openBrowserWindow(
    {
      width: 800,
      height: 600,
      minWidth: 400,
      minHeight: 300,
      title: 'Test',
      backgroundColor: '#ffffff',
      bridgeScript: '',
    },
    {
      program: {
        executable: findBrowser() ?? '',
        profileDir: join(folder, 'profile'),
        headless: true,
        debuggingPort,
      },
      router: createIpcRouter(),
      followTheme() {},
      onKey: menu.press,
    },
  );
  await window.loadPage(join(folder, 'index.html'));
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${debuggingPort}`);
  page = browser.contexts()[0]?.pages()[0] as Page;
});

afterAll(async () => {
  await browser.close();
  const closed = new Promise<void>((resolve) => window.on('closed', resolve));
  window.close();
  await closed;
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

const pairing = {
  kind: 'question',
  message: '<b>연결</b>할까요?',
  detail: 'one\n  two',
  buttons: ['허용', '거부'],
  defaultButton: 1,
  cancelButton: 1,
  checkbox: 'Always',
} as const;

it('asks over the page, also after it has started anew, and gives the focus back', async () => {
  await page.focus('#field');
  const answer = dialogs.showMessage(pairing);
  await page.getByRole('dialog', { name: '<b>연결</b>할까요?' }).waitFor();
  await page.reload();
  await page.getByLabel('Always').check();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  expect(await answer).toEqual({ button: 0, isChecked: true });
  expect(await page.getByRole('dialog').count()).toBe(0);
});

it.each([
  ['Escape', { button: 1, isChecked: false }],
  ['Enter', { button: 1, isChecked: false }],
])('answers by the key %s', async (key, expected) => {
  await page.focus('#field');
  const answer = dialogs.showMessage(pairing);
  await page.getByRole('button', { name: '거부' }).waitFor();
  await page.keyboard.press(key);
  expect(await answer).toEqual(expected);
  expect(await page.evaluate('document.activeElement.id')).toBe('field');
});

it('lets the person walk to a folder and make one', async () => {
  const picked = dialogs.pickFolder({ title: 'Where?' });
  expect(await page.locator('.list').innerText()).toBe('과제');
  await page.getByRole('button', { name: '과제' }).click();
  const name = page.getByLabel('folder.newName');
  await name.fill('../out');
  await name.press('Enter');
  await page.getByRole('alert').waitFor();
  await name.fill('둘째');
  await name.press('Enter');
  await page.getByText('folder.none').waitFor();
  await page.getByRole('button', { name: 'choose' }).click();
  expect(await picked).toBe(join(folder, 'home/과제/둘째'));
});

it('opens the menus of the app at a point, and knows their keys', async () => {
  const chosen: string[] = [];
  menu.set([
    {
      id: 'file',
      label: 'File',
      items: [
        { label: '새 대화', accelerator: 'CmdOrCtrl+N', click: () => chosen.push('new') },
        'separator',
        { role: 'services' },
        'separator',
        { role: 'quit' },
      ],
    },
  ]);
  menu.popup('file', 700, 40);
  await page.getByRole('menuitem', { name: '새 대화' }).waitFor();
  expect(await page.getByRole('menu').innerText()).toBe('새 대화\nCtrl+N\nmenu.quit\nCtrl+Q');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect.poll(() => performed).toEqual(['quit']);
  menu.popup('file', 0, 0);
  await page.getByRole('menuitem', { name: '새 대화' }).click();
  await page.keyboard.press('Control+n');
  await expect.poll(() => chosen).toEqual(['new', 'new']);
});
