import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findBrowser } from '../../find-browser';
import { createIpcRouter, type IpcRouter } from '../../ipc-router';
import type { ShellTheme } from '../../shell';
import { createTheme } from '../../theme';
import { type BrowserWindow, openBrowserWindow } from '../browser-window';

/** An unseen window for a test, with a folder of its own. */
export interface TestWindow {
  window: BrowserWindow;
  router: IpcRouter;
  theme: ShellTheme;
  folder: string;
  /** Takes the folder along. */
  close(): Promise<void>;
}

export interface TestWindowOptions {
  html: string;
  bridgeScript?: string;
  debuggingPort?: string;
  onKey?(key: string): void;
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
