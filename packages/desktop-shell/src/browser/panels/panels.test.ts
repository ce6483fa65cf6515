import { once } from 'node:events';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { ShellLook } from '../../look';
import { openTestWindow, type TestWindow } from '../testing/test-window';
import { createDialogs } from './dialogs';
import { createBrowserMenu } from './menu';
import { createPanelQueue } from './panel-queue';

const PAUSE_MS = 800;

let opened: TestWindow;
let home: string;
let debuggingPort: number;
let browser: Browser;
let page: Page;

const look = { textOf: (key) => key, surface: 'white', text: 'black' } as ShellLook;
const panels = createPanelQueue(() => opened.window);
const dialogs = createDialogs({ panels, look, hasWindow: () => true, hasScreen: false });
const performed: string[] = [];
const menu = createBrowserMenu({ panels, look, platform: 'linux', perform: (role) => performed.push(role) });

beforeAll(async () => {
  opened = await openTestWindow({
    html: '<title>Own</title><input id="field">',
    debuggingPort: '0',
    onKey: menu.press,
  });
  const portFile = await readFile(join(opened.folder, 'profile/DevToolsActivePort'), 'utf8');
  debuggingPort = Number.parseInt(portFile, 10);
  home = join(opened.folder, 'home');
  vi.stubEnv('HOME', home);
  await mkdir(join(home, '과제/첫째'), { recursive: true });
  await mkdir(join(home, '.hidden'));
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${debuggingPort}`);
  page = browser.contexts()[0]?.pages()[0] as Page;
});

afterAll(async () => {
  await browser.close();
  vi.unstubAllEnvs();
  await opened.close();
});

/** Stops the page's clock until the page is reloaded. `now += 600` moves the clock forward. */
const stopClock = () =>
  page.evaluate(`{
    globalThis.now = performance.now();
    performance.now = () => now;
    Object.defineProperty(Event.prototype, 'timeStamp', { get: () => now, configurable: true });
  }`);

const pairing = {
  kind: 'question',
  message: '<b>연결</b>할까요?',
  detail: 'one\n  two',
  buttons: ['허용', '거부'],
  defaultButton: 1,
  cancelButton: 1,
  checkbox: 'Always',
} as const;

it('shows a message box over the page, and again after a reload', async () => {
  await page.focus('#field');
  const answer = dialogs.showMessage(pairing);
  await page.getByRole('dialog', { name: '<b>연결</b>할까요?' }).waitFor();
  await page.reload();
  await page.getByLabel('Always').check();
  await page.keyboard.press('Tab'); // to the cancel button, which comes first
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  expect(await answer).toEqual({ button: 0, isChecked: true });
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

it.each([
  ['Escape', { button: 1, isChecked: false }],
  ['Enter', { button: 1, isChecked: false }],
])('closes a message box with the %s key and restores the focus', async (key, expected) => {
  await page.focus('#field');
  const answer = dialogs.showMessage(pairing);
  await page.getByRole('button', { name: '거부' }).waitFor();
  await page.keyboard.press(key);
  expect(await answer).toEqual(expected);
  await expect.poll(() => page.evaluate('document.activeElement.id')).toBe('field');
});

it('lets the user go on typing after a click on a button', async () => {
  await page.fill('#field', '');
  const answer = dialogs.showMessage(pairing);
  await page.getByRole('button', { name: '허용' }).click();
  await answer;
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.keyboard.type('a cat');
  expect(await page.inputValue('#field')).toBe('a cat');
  await page.fill('#field', '');
});

it('reports no button for a box without a cancel button that is dismissed or aborted', async () => {
  const { cancelButton, ...open } = pairing;
  await page.focus('#field');
  const answer = dialogs.showMessage(open);
  await page.getByRole('button', { name: '거부' }).waitFor();
  await page.keyboard.press('Escape');
  expect(await answer).toEqual({ button: null, isChecked: false });

  const cause = new AbortController();
  const [shown, waiting] = [1, 2].map(() => dialogs.showMessage(open, cause.signal));
  await page.getByRole('dialog').waitFor();
  cause.abort();
  expect(await shown).toMatchObject({ button: null });
  expect(await waiting).toMatchObject({ button: null });
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

it('ignores input in a message box until a user who was typing pauses', async () => {
  await page.fill('#field', 'make it');
  await stopClock();
  const pressed = dialogs.showMessage(pairing);
  for (let clicks = 0; clicks < 2; clicks++) {
    await page.getByRole('button', { name: '허용' }).waitFor();
    expect(await Promise.race([pressed, delay(50, 'none')])).toBe('none');
    await page.evaluate('now += 400');
    await page.getByRole('button', { name: '허용' }).click();
  }
  expect(await pressed).toEqual({ button: 0, isChecked: false });

  const answer = dialogs.showMessage({ ...pairing, defaultButton: 0 });
  await page.getByRole('button', { name: '거부' }).waitFor();
  for (const key of ['Space', 'r', 'Enter', 'Escape']) {
    await page.evaluate('now += 600');
    await page.keyboard.press(key);
  }
  await page.evaluate('now += 5000'); // the user thinks about the next word
  for (const key of ['Space', 'm', 'e', 'Enter']) await page.keyboard.press(key);
  await page.getByLabel('Always').check();
  await page.keyboard.press('Enter');
  await page.evaluate('now += 800');
  await page.keyboard.press('Enter');
  expect(await answer).toEqual({ button: 0, isChecked: true });
  await page.reload(); // restores the page's clock
  await page.fill('#field', '');
});

it('accepts the first input in a box that the user has requested, even with text in the focused field', async () => {
  await page.fill('#field', 'make it');
  await stopClock();
  for (const act of [
    () => page.getByRole('button', { name: '거부' }).click(),
    () => page.keyboard.press('Enter'),
  ]) {
    const answer = dialogs.showMessage({ ...pairing, isAwaited: true });
    await page.getByRole('button', { name: '거부' }).waitFor();
    await act();
    expect((await answer).button).toBe(1);
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  }
  await page.reload();
  await page.fill('#field', '');
});

it('ignores input in a message box until a user who was playing in a view pauses', async () => {
  const game = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end('<h1>Pop!<script>onmousedown = () => false</script>');
  }).listen(0, '127.0.0.1');
  await once(game, 'listening');
  const view = opened.window.createView();
  view.setBounds({ x: 0, y: 0, width: 800, height: 600 });
  view.setVisible(true);
  await view.load(`http://127.0.0.1:${(game.address() as AddressInfo).port}/`);
  const button = page.getByRole('button', { name: '허용' });
  const focusedTag = () => page.evaluate('document.activeElement.localName');
  for (const [play, there, act] of [
    [() => view.focus(), 'iframe', () => page.keyboard.press('Enter')],
    [() => page.frameLocator('iframe').getByText('Pop!').click(), 'input', () => button.click()],
  ] as const) {
    await page.focus('#field');
    await play();
    await expect.poll(focusedTag).toBe(there);
    const answer = dialogs.showMessage({ ...pairing, defaultButton: 0 });
    await button.waitFor();
    await act();
    await act();
    expect(await Promise.race([answer, delay(PAUSE_MS, 'none')])).toBe('none');
    await page.keyboard.press('Escape');
    expect(await answer).toEqual({ button: 1, isChecked: false });
  }

  await stopClock();
  const first = dialogs.showMessage(pairing);
  await button.waitFor();
  for (let clicks = 0; clicks < 4; clicks++) {
    expect(await Promise.race([first, delay(50, 'none')])).toBe('none');
    await page.evaluate('now += 600');
    await button.click();
  }
  expect(await first).toEqual({ button: 0, isChecked: false });
  const next = dialogs.showMessage(pairing);
  await button.click(); // a user who has answered a question is no longer playing
  expect(await next).toEqual({ button: 0, isChecked: false });
  await page.reload();
  view.close();
  game.close();
});

it('presses no button when the user starts typing without looking', async () => {
  await page.focus('#field');
  const answer = dialogs.showMessage(pairing);
  await page.getByRole('button', { name: '거부' }).waitFor();
  await page.keyboard.type('make it ');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '허용' }).click();
  expect(await answer).toEqual({ button: 0, isChecked: false });
});

it('ignores the rest of a double click, in the next panel and in the page beneath', async () => {
  await page.evaluate('globalThis.clicks = 0; document.onclick = () => clicks++');
  let clickCount = 0;
  const press = async () => {
    clickCount++;
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
  };
  const answer = dialogs.showMessage(pairing);
  const button = page.getByRole('button', { name: '허용' });
  const place = await button.boundingBox();
  await page.mouse.move((place?.x ?? 0) + 5, (place?.y ?? 0) + 5);
  await press();
  expect((await answer).button).toBe(0);
  const next = dialogs.showMessage(pairing);
  await button.waitFor();
  await press();
  await press();
  expect(await Promise.race([next, delay(PAUSE_MS, 'none')])).toBe('none');
  await press(); // a click after the pause is deliberate
  expect((await next).button).toBe(0);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.evaluate('clicks = 0');
  await press();
  expect(await page.evaluate('clicks')).toBe(0);
  await delay(PAUSE_MS);
  await press();
  expect(await page.evaluate('clicks')).toBe(1);
});

it('lets the user open a folder and create one in it', async () => {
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
  expect(await picked).toBe(join(home, '과제/둘째'));
});

it.runIf(process.platform === 'linux')(
  'shows a box with a cancel button while the system’s folder picker is open',
  async () => {
    const systemDialogs = createDialogs({ panels, look, hasWindow: () => true, hasScreen: true });
    const helper = join(home, 'zenity');
    vi.stubEnv('PATH', `${home}:${process.env.PATH}`);
    const pick = async (script: string) => {
      await writeFile(helper, `#!/bin/sh\n${script}`, { mode: 0o755 });
      const picked = systemDialogs.pickFolder({ title: 'Where?' });
      await page.getByText('folder.elsewhere').waitFor();
      return { picked };
    };
    const { picked } = await pick(`while [ ! -e "${home}/chosen" ]; do sleep 0.05; done; echo /picked`);
    await writeFile(join(home, 'chosen'), '');
    expect(await picked).toBe('/picked');
    await page.getByRole('dialog').waitFor({ state: 'detached' });

    const { picked: cancelled } = await pick('exec sleep 60');
    await page.getByRole('button', { name: 'cancel' }).click();
    expect(await cancelled).toBe(null);
  },
);

it('opens the app’s menus at a given position, and handles their shortcuts', async () => {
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
  await page.keyboard.press('Control+q');
  await expect.poll(() => performed).toEqual(['quit', 'quit']);
});

it('reloads the page after a crash, and shows the open message box again', async () => {
  const answer = dialogs.showMessage(pairing);
  await page.getByRole('dialog').waitFor();
  const devTools = await page.context().newCDPSession(page);
  devTools.send('Page.crash').catch(() => {}); // the crashed page cannot answer
  await new Promise<void>((resolve) => opened.window.on('loaded', resolve));
  await browser.close();
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${debuggingPort}`);
  page = browser.contexts()[0]?.pages()[0] as Page;
  await page.getByRole('button', { name: '허용' }).click();
  expect(await answer).toEqual({ button: 0, isChecked: false });
});
