import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
import type { UpdateStatus } from '@zolt/agent-runtime/protocol/app';
import type { DesktopShell, UpdaterEvent } from '@zolt/desktop-shell/shell';

const FIRST_CHECK_MS = 5_000;
export const CHECK_INTERVAL_MS = 60 * 60 * 1_000;

/** macOS cannot update an unsigned app: set this to false for such a build. */
const MACOS_CODE_SIGNING_ENABLED: boolean = true;

export interface AppUpdater {
  /** Quits the app and installs the update that is ready. Does nothing without one. */
  applyUpdate(): void;
}

/**
 * Keeps a packaged app up to date, and reports the progress to the page. Disabled until Zolt is packaged:
 * today, `isPackaged` is always false, and the shell's `updater` is a stub.
 */
export function setupAutoUpdater(
  { app, updater }: DesktopShell,
  tellPage: SendToRenderer,
  platform: NodeJS.Platform,
): AppUpdater {
  const obstacle = obstacleToUpdates(app.isPackaged, platform);
  if (obstacle) {
    console.log(`[ZOLT] auto-updater disabled (${obstacle})`);
    return { applyUpdate() {} };
  }

  let last: UpdateStatus = { kind: 'idle' };
  function push(status: UpdateStatus): void {
    last = status;
    tellPage('UPDATE_STATUS', status);
  }
  async function check(): Promise<void> {
    try {
      await updater.check();
    } catch (error) {
      console.warn('[ZOLT] update check failed:', error);
      push({ kind: 'error', message: error instanceof Error ? error.message : String(error) });
    }
  }

  updater.on((event) => {
    const status = statusAfter(last, event);
    if (status) push(status);
  });
  setTimeout(check, FIRST_CHECK_MS).unref();
  setInterval(check, CHECK_INTERVAL_MS).unref();
  return {
    applyUpdate() {
      if (last.kind === 'ready') updater.installAndRestart();
    },
  };
}

function obstacleToUpdates(isPackaged: boolean, platform: NodeJS.Platform): string | undefined {
  if (!isPackaged) return 'app not packaged';
  return platform === 'darwin' && !MACOS_CODE_SIGNING_ENABLED ? 'macOS signing pending' : undefined;
}

/** Undefined if the status stays the same: a check must not hide an update that is already downloading. */
function statusAfter(last: UpdateStatus, event: UpdaterEvent): UpdateStatus | undefined {
  switch (event.kind) {
    case 'checking':
      return last.kind === 'idle' || last.kind === 'error' ? { kind: 'checking' } : undefined;
    case 'not-available':
      return last.kind === 'checking' ? { kind: 'idle' } : undefined;
    case 'available':
      return { kind: 'downloading', version: event.version, percent: 0 };
    case 'progress': {
      const version = last.kind === 'downloading' ? last.version : undefined;
      return { kind: 'downloading', percent: Math.round(event.percent ?? 0), ...(version && { version }) };
    }
    case 'downloaded':
      return { kind: 'ready', version: event.version };
    case 'failed':
      return { kind: 'error', message: event.message };
  }
}
