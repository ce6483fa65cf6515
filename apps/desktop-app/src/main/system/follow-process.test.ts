import { createAppEvents } from '@zolt/desktop-shell/app-events';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { expect, test, vi } from 'vitest';
import { handleProcessEvents } from './follow-process';
import { quitInOrder } from './quit';

test.each(['signal', 'student'])(
  'after a quit by a %s, only the student can force the app to exit at once',
  (by) => {
    const end = vi.fn();
    const app = createAppEvents(end);
    handleProcessEvents(app);
    const shell = { app, windows: { current: () => null } } as unknown as DesktopShell;
    quitInOrder(shell).beforeExit(() => new Promise(() => {}));

    if (by === 'student') app.quit();
    for (const signal of ['SIGTERM', 'SIGHUP', 'SIGTERM'] as const) process.emit(signal);
    expect(end).not.toHaveBeenCalled();
    app.quit();
    expect(end).toHaveBeenCalledOnce();
  },
);
