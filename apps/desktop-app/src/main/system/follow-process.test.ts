import { createAppEvents } from '@zolt/desktop-shell/app-events';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { expect, test, vi } from 'vitest';
import { followProcess } from './follow-process';
import { quitInOrder } from './quit';

test.each(['signal', 'student'])('an end that a %s has begun is cut short by the student alone', (by) => {
  const end = vi.fn();
  const app = createAppEvents(end);
  followProcess(app);
  const shell = { app, windows: { current: () => null } } as unknown as DesktopShell;
  quitInOrder(shell).beforeExit(() => new Promise(() => {}));

  if (by === 'student') app.quit();
  for (const signal of ['SIGTERM', 'SIGHUP', 'SIGTERM'] as const) process.emit(signal);
  expect(end).not.toHaveBeenCalled();
  app.quit();
  expect(end).toHaveBeenCalledOnce();
});
