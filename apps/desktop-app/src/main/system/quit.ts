import type { ShellApp } from '@zolt/desktop-shell/shell';

const CLEANUP_LIMIT_MS = 3_000;

/** Lets the first request to quit end what the agent started, and then the process. */
export function quitInOrder(app: ShellApp): void {
  let quitCleanupStarted = false;
  app.on('before-quit', (request) => {
    if (quitCleanupStarted) return;
    quitCleanupStarted = true;
    request.preventDefault();
    const limit = new Promise((resolve) => setTimeout(resolve, CLEANUP_LIMIT_MS));
    Promise.race([endCommands(), limit]).finally(() => app.exit(0));
  });
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin') app.quit();
  });
}

/** The window does not wait for the code that runs commands, so that this module must not need it at once. */
async function endCommands(): Promise<void> {
  const { endAllCommands } = await import('@zolt/agent-runtime/tools/background-shells');
  await endAllCommands();
}
