import type { ShellApp } from '@zolt/desktop-shell/shell';

/** Ends the app in order when the system asks for it, and never because nobody has waited for a failure. */
export function followProcess(app: Pick<ShellApp, 'quit'>): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => app.quit());
  process.on('unhandledRejection', (error) => console.error('[ZOLT] a failure in the background:', error));
}
