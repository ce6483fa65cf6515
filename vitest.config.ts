import { readFile } from 'node:fs/promises';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findBrowser } from './packages/desktop-shell/src/find-browser.ts';

const exclude = ['**/node_modules/**', '**/dist/**', '**/.cache/**'];

/** Icons come as their markup, as in the built page. */
const iconMarkup = {
  name: 'icon-markup',
  enforce: 'pre' as const,
  load: async (id: string) =>
    id.endsWith('.svg') ? `export default ${JSON.stringify(await readFile(id, 'utf8'))}` : undefined,
};

export default defineConfig({
  test: {
    silent: 'passed-only',
    projects: [
      {
        test: {
          name: 'node',
          environment: 'node',
          testTimeout: 30_000, // ends a test that hangs, not one on a busy machine
          include: ['**/*.test.ts'],
          exclude: [...exclude, '**/*.page.test.ts', '**/e2e/**'],
        },
      },
      {
        plugins: [iconMarkup],
        test: {
          name: 'page',
          include: ['**/*.page.test.ts'],
          exclude,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findBrowser() ?? '' } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        test: {
          name: 'app',
          environment: 'node',
          include: ['apps/desktop-app/e2e/**/*.test.ts'],
          exclude,
          globalSetup: 'apps/desktop-app/e2e/build.mjs',
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 20_000 } },
        },
      },
    ],
  },
});
