import type { Page } from 'playwright';

export async function send(page: Page, message: string): Promise<void> {
  await page.getByRole('textbox').fill(message);
  await page.getByRole('button', { name: 'Send', exact: true }).click(); // can be pressed once the page is ready
}

export async function turnEnds(page: Page): Promise<void> {
  await page.locator('#turn-status').waitFor({ state: 'hidden' });
}

/** The folder that the agent works in; there is none until somebody is signed in. */
export async function projectOf(page: Page): Promise<string> {
  await page.getByRole('textbox').waitFor();
  const { workspaceRoot } = await page.evaluate<{ workspaceRoot: string }>('zolt.requestAppInfo()');
  return workspaceRoot;
}
