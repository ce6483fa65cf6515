import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { openMenu, send, waitForTurnEnd } from './chat';
import { launchApp } from './launch';

/** Opens the settings from a menu with the keyboard. */
async function openSettings(page: Page, menu: string): Promise<void> {
  await openMenu(page.getByRole('button', { name: menu, exact: true }));
  await page.keyboard.press('End'); // the last menu item opens the settings
  await page.keyboard.press('Enter');
  await page.locator('#settings-dialog').waitFor();
}

const isLight = (page: Page) => page.evaluate("document.documentElement.classList.contains('theme-light')");

test('settings take effect at once and survive a restart', async () => {
  const app = await launchApp();
  const { page, services } = app;
  await openSettings(page, 'More');
  await page.getByRole('button', { name: 'Light' }).press('Space');
  expect(await isLight(page)).toBe(true);
  await page.getByRole('button', { name: 'Thorough' }).press('Space');
  await page.keyboard.press('Escape');
  expect(await page.evaluate('document.activeElement.id')).toBe('header-more');
  await send(page, 'Hello');
  await waitForTurnEnd(page);
  expect(services.modelRequests().at(-1)).toMatchObject({ reasoningEffort: 'high' });

  await page.locator('#input').fill('And then');
  await page.evaluate(`{
    const files = new DataTransfer(); // made in the page, for it takes long to bring so much there
    files.items.add(new File([new Uint8Array(5_000_000)], 'film.mp4', { type: 'video/mp4' }));
    const input = document.querySelector('#attach-input');
    input.files = files.files;
    input.dispatchEvent(new Event('change', { bubbles: true }));
  }`);
  await page.getByTitle('film.mp4', { exact: true }).waitFor();
  await openSettings(page, 'More');
  await page.getByRole('button', { name: '한국어' }).press('Space');
  await page.getByRole('button', { name: '새 대화' }).waitFor();
  await expect.poll(() => page.locator('#input').inputValue()).toBe('And then');
  await page.getByTitle('film.mp4', { exact: true }).waitFor();
  await page.getByText('Hello', { exact: true }).last().waitFor();
  await app.quit();

  const next = await launchApp({ after: app });
  await openSettings(next.page, '더 보기');
  const chosen = next.page.locator('#settings-dialog [aria-pressed="true"]');
  await expect.poll(() => chosen.allTextContents()).toEqual(['꼼꼼하게', '끔', '라이트', '한국어']);
  expect(await isLight(next.page)).toBe(true);
  await next.stop();
});
