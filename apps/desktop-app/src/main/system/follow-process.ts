import type { ShellApp } from '@zolt/desktop-shell/shell';

/** Ends the app in order when the system asks for it, and never because nobody has waited for a failure. */
export function followProcess(app: Pick<ShellApp, 'on' | 'quit'>): void {
  let isEnding = false;
  app.on('before-quit', () => {
    isEnding = true;
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    // A second request would end the app at once, and a shutdown often sends several signals.
    process.on(signal, () => {
      if (!isEnding) app.quit();
    });
  }
  process.on('unhandledRejection', (error) => console.error('[ZOLT] a failure in the background:', error));
}
