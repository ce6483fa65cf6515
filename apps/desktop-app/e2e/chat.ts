import type { ReplyStep } from '@zolt/local-services/model-reply';
import type { Locator, Page } from 'playwright';

/** Finds the composer by its name, because a mission card may have a text box too. */
const messageBox = (page: Page) => page.getByRole('textbox', { name: 'Type a message' });

export async function send(page: Page, message: string): Promise<void> {
  await messageBox(page).fill(message);
  await page.getByRole('button', { name: 'Send', exact: true }).click(); // `click` waits until the button is enabled
}

export async function waitForTurnEnd(page: Page): Promise<void> {
  await page.locator('#turn-status').waitFor({ state: 'hidden' });
}

/** Opens a menu with the keyboard. Retries, because a new window may still move the focus to the composer. */
export async function openMenu(button: Locator): Promise<void> {
  while ((await button.getAttribute('aria-expanded')) !== 'true') await button.press('Enter');
}

/** Waits for the sign-in, then returns the folder that the agent works in. */
export async function waitForProjectFolder(page: Page): Promise<string> {
  await messageBox(page).waitFor();
  const { workspaceRoot } = await page.evaluate<{ workspaceRoot: string }>('zolt.requestAppInfo()');
  return workspaceRoot;
}

/** Returns the visible lines of the conversation from this message on. */
export async function readFrom(page: Page, message: string): Promise<string[]> {
  const lines = (await page.locator('.conversation').innerText()).split('\n').map((line) => line.trimEnd());
  return lines.slice(lines.lastIndexOf(message)).filter((line) => line !== '');
}

/** Returns a step that pauses the model's reply until the test calls `open`. */
export function createGate(): { step: ReplyStep; opened: Promise<void>; open(): void } {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { step: { type: 'wait', until: opened }, opened, open: () => open() };
}
