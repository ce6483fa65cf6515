import type { ReplyStep } from '@zolt/local-services/model-reply';
import type { Locator, Page } from 'playwright';

/** A mission may have a box of its own. */
const messageBox = (page: Page) => page.getByRole('textbox', { name: 'Type a message' });

export async function send(page: Page, message: string): Promise<void> {
  await messageBox(page).fill(message);
  await page.getByRole('button', { name: 'Send', exact: true }).click(); // can be pressed once the page is ready
}

export async function turnEnds(page: Page): Promise<void> {
  await page.locator('#turn-status').waitFor({ state: 'hidden' });
}

/** Opens a button's menu with the keys. A window that has just opened may still take the focus to the input box. */
export async function openMenu(button: Locator): Promise<void> {
  while ((await button.getAttribute('aria-expanded')) !== 'true') await button.press('Enter');
}

/** The folder that the agent works in; there is none until somebody is signed in. */
export async function projectOf(page: Page): Promise<string> {
  await messageBox(page).waitFor();
  const { workspaceRoot } = await page.evaluate<{ workspaceRoot: string }>('zolt.requestAppInfo()');
  return workspaceRoot;
}

/** What a person reads from their message on, line by line. */
export async function readFrom(page: Page, message: string): Promise<string[]> {
  const lines = (await page.locator('.conversation').innerText()).split('\n').map((line) => line.trimEnd());
  return lines.slice(lines.lastIndexOf(message)).filter((line) => line !== '');
}

/** A step at which the reply waits until the test opens it. */
export function createGate(): { step: ReplyStep; opened: Promise<void>; open(): void } {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { step: { type: 'wait', until: opened }, opened, open: () => open() };
}
