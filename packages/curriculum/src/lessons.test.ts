import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  ensureStaticPreview,
  setLessonsRoot,
  stopStaticPreview,
} from '@zolt/agent-runtime/preview/static-preview';
import { findBrowser } from '@zolt/desktop-shell/find-browser';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { type Browser, chromium } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PACKS } from './packs';

const FOLDERS = PACKS.map(({ id }) => join(import.meta.dirname, 'packs', id, 'lessons')).filter(existsSync);
const HANGUL = /[가-힣]/;

const root = mkdtempSync(join(tmpdir(), 'lessons-'));
let browser: Browser;
let lessonsUrl: string;

beforeAll(async () => {
  installNodeRunnerPlatform();
  for (const folder of [join(import.meta.dirname, 'lessons'), ...FOLDERS])
    await cp(folder, root, { recursive: true });
  setLessonsRoot(root);
  lessonsUrl = `${(await ensureStaticPreview(root))?.url}__zolt/lessons`;
  browser = await chromium.launch({
    executablePath: findBrowser() ?? '',
    args: ['--enable-unsafe-swiftshader'],
  });
});

afterAll(async () => {
  await browser.close();
  await stopStaticPreview();
  rmSync(root, { recursive: true });
});

test.for(FOLDERS.flatMap((folder) => readdirSync(folder)))(
  '%s opens under the content security policy, in both languages, narrow and wide',
  async (name) => {
    for (const [width, locale, colorScheme] of [
      [280, 'en-US', 'dark'], // the narrowest pane
      [1200, 'ko-KR', 'light'],
    ] as const) {
      const context = await browser.newContext({ viewport: { width, height: 800 }, locale, colorScheme });
      const page = await context.newPage();
      const problems: string[] = [];
      page.on('pageerror', ({ message }) => problems.push(message));
      // Also reports files that the policy blocks. The icon may be missing: browsers request it by themselves.
      page.on('console', (message) => {
        const isAboutIcon = message.location().url.endsWith('/favicon.ico');
        if (message.type() === 'error' && !isAboutIcon) problems.push(message.text());
      });
      page.on('request', (request) => {
        const url = request.url();
        if (!url.startsWith(lessonsUrl) && !url.startsWith('data:')) problems.push(`asks for ${url}`);
      });
      await page.goto(`${lessonsUrl}/${name}/index.html`);
      const seen = await page.locator('main').innerText();
      const widest = await page.evaluate<number>('document.documentElement.scrollWidth');
      const early = await page.locator('[hidden]').filter({ visible: true }).count();
      await context.close();

      expect(problems).toEqual([]);
      expect(early, 'shows what is to come later').toBe(0);
      expect(widest, `is wider than ${width} px`).toBeLessThanOrEqual(width);
      expect(HANGUL.test(seen), `speaks Korean to ${locale}`).toBe(locale === 'ko-KR');
    }
  },
);

test('copies the sentences that are switched on, in the chosen language', async () => {
  const page = await browser.newPage({ locale: 'en-US' });
  await page.goto(`${lessonsUrl}/ui-ux/index.html`);
  await page.getByRole('button', { name: '한국어' }).click();
  await page.getByRole('switch', { name: 'Hierarchy' }).click();
  await page.getByRole('button', { name: '문장 복사' }).click();
  await page.getByRole('button', { name: '복사했어요' }).waitFor();
  await page.evaluate("document.body.append(document.createElement('textarea'))");
  await page.getByRole('textbox').press('Control+V');
  expect(await page.getByRole('textbox').inputValue()).toBe(await page.locator('#sentences').innerText());
  expect(await page.locator('#sentences').innerText()).toContain('밝은 테두리');
  await page.close();
});

test('updates the question when the counts in the shared table change', async () => {
  const page = await browser.newPage({ locale: 'en-US' });
  await page.goto(`${lessonsUrl}/eth-share-safely/index.html`);
  const question = page.locator('#behind');
  await question.getByText('Every count you can read is 1.').waitFor();
  await page.getByText('Below 3').click();
  await question.getByText('Every count is masked.').waitFor();
  await page.getByText('Group times into bands').click();
  await question.getByText('Press a count.').waitFor();
  await page.close();
});
