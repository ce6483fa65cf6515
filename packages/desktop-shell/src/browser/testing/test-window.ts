import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import { onTestFinished } from 'vitest';
import { findBrowser } from '../../find-browser';
import { createIpcRouter, type IpcRouter } from '../../ipc-router';
import type { ShellTheme } from '../../shell';
import { createTheme } from '../../theme';
import { type BrowserWindow, openBrowserWindow } from '../browser-window';

/** A headless window for a test, with its own temporary folder. */
export interface TestWindow {
  window: BrowserWindow;
  router: IpcRouter;
  theme: ShellTheme;
  folder: string;
  /** Also deletes the folder. */
  close(): Promise<void>;
}

export interface TestWindowOptions {
  html: string;
  bridgeScript?: string;
  debuggingPort?: string;
  onKey?(key: string): void;
}

/** Returns the window's page, on which a test can act as the user. The window needs a debugging port. */
export async function attachPerson({ folder }: TestWindow): Promise<Page> {
  const port = Number.parseInt(await readFile(join(folder, 'profile/DevToolsActivePort'), 'utf8'), 10);
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  onTestFinished(() => browser.close());
  const [page] = browser.contexts()[0]?.pages() ?? [];
  if (!page) throw new Error('The window shows no page.');
  return page;
}

export async function openTestWindow(options: TestWindowOptions): Promise<TestWindow> {
  const { html, bridgeScript = '', debuggingPort, onKey = () => {} } = options;
  const folder = await mkdtemp(join(tmpdir(), 'window-'));
  const page = join(folder, 'index.html');
  await writeFile(page, `<!doctype html>${html}`);
  const router = createIpcRouter();
  const theme = createTheme(() => false);
  const window = openBrowserWindow(
    {
      width: 800,
      height: 600,
      minWidth: 400,
      minHeight: 300,
      title: 'Test',
      backgroundColor: '#ffffff',
      bridgeScript,
    },
    {
      program: {
        executable: findBrowser() ?? '',
        profileDir: join(folder, 'profile'),
        headless: true,
        ...(debuggingPort && { debuggingPort }),
      },
      router,
      theme,
      onKey,
    },
  );
  await window.loadPage(page);

  return {
    window,
    router,
    theme,
    folder,
    async close() {
      const closed = new Promise<void>((resolve) => window.on('closed', resolve));
      window.close();
      await closed;
      await rm(folder, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
