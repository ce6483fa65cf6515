import { setTimeout as wait } from 'node:timers/promises';
import type { DesktopShell } from '@zolt/desktop-shell/shell';

/** The steps between the first request to quit and the end of the process. */
export interface QuitOrder {
  /**
   * Registers a cleanup step for anything that would outlive the app or block its next start. These steps run in
   * parallel.
   */
  beforeExit(end: () => unknown): void;
  /** Registers the last step before the process exits. */
  finallyDo(work: () => unknown): void;
}

const WINDOW_LIMIT_MS = 5_000;
const CLEANUP_LIMIT_MS = 3_000;
const LAST_STEP_LIMIT_MS = 3_000;

export function quitInOrder({ app, windows }: Pick<DesktopShell, 'app' | 'windows'>): QuitOrder {
  const ends: (() => unknown)[] = [];
  let last: () => unknown = () => {};
  let quitCleanupStarted = false;

  /** Closes the window before the other steps, because its page saves unsent text and needs the services for that. */
  async function closeWindow(): Promise<void> {
    const window = windows.current();
    if (!window) return;
    const closed = new Promise<void>((resolve) => window.on('closed', resolve));
    window.close();
    await closed;
  }

  async function cleanUp(): Promise<void> {
    await Promise.race([closeWindow(), wait(WINDOW_LIMIT_MS)]);
    await Promise.race([Promise.allSettled(ends.map(async (end) => end())), wait(CLEANUP_LIMIT_MS)]);
    await Promise.race([last(), wait(LAST_STEP_LIMIT_MS)]);
  }

  app.on('before-quit', (request) => {
    if (quitCleanupStarted) return;
    quitCleanupStarted = true;
    request.preventDefault();
    cleanUp()
      .catch((error) => console.warn('[ZOLT] the app did not end in order:', error))
      .finally(() => app.exit(0));
  });
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin' && !quitCleanupStarted) app.quit();
  });

  return {
    beforeExit: (end) => void ends.push(end),
    finallyDo(work) {
      last = work;
    },
  };
}
