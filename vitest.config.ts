import { readFile } from 'node:fs/promises';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findBrowser } from './packages/desktop-shell/src/find-browser.ts';

const exclude = ['**/node_modules/**', '**/dist/**', '**/.cache/**'];

/** Imports an icon as its SVG markup, as the build does. */
const iconMarkup = {
  name: 'icon-markup',
  enforce: 'pre' as const,
  load: async (id: string) =>
    id.endsWith('.svg') ? `export default ${JSON.stringify(await readFile(id, 'utf8'))}` : undefined,
};

/** Long enough for a busy machine, so that only a test that hangs is stopped. */
const HANG_LIMIT_MS = 300_000;

const sharedOptions = {
  testTimeout: HANG_LIMIT_MS,
  hookTimeout: HANG_LIMIT_MS,
  setupFiles: './vitest.setup.ts',
  expect: { poll: { timeout: 40_000 } },
};

export default defineConfig({
  test: {
    silent: 'passed-only',
    browser: { connectTimeout: HANG_LIMIT_MS }, // vitest reads this option only here
    projects: [
      {
        test: {
          ...sharedOptions,
          name: 'node',
          environment: 'node',
          include: ['**/*.test.ts'],
          exclude: [...exclude, '**/*.page.test.ts', '**/e2e/**'],
        },
      },
      {
        plugins: [iconMarkup],
        test: {
          ...sharedOptions,
          name: 'page',
          setupFiles: [sharedOptions.setupFiles, './apps/desktop-app/src/renderer/testing/empty-storage.ts'],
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
          ...sharedOptions,
          name: 'app',
          environment: 'node',
          include: ['apps/desktop-app/e2e/**/*.test.ts'],
          exclude,
          globalSetup: 'apps/desktop-app/e2e/build.mjs',
        },
      },
    ],
  },
});
