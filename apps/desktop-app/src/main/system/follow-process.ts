import type { ShellApp } from '@zolt/desktop-shell/shell';

/** Quits the app properly after a signal, and keeps it running after an unhandled rejection. */
export function handleProcessEvents(app: Pick<ShellApp, 'on' | 'quit'>): void {
  let isEnding = false;
  app.on('before-quit', () => {
    isEnding = true;
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    // A second quit request would end the app at once, and a shutdown often sends several signals.
    process.on(signal, () => {
      if (!isEnding) app.quit();
    });
  }
  process.on('unhandledRejection', (error) => console.error('[ZOLT] a failure in the background:', error));
}
