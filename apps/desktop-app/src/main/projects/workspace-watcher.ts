import { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { FileWatcher } from '@zolt/sync-engine/watch/file-watcher';

/** Watches the files of one folder at a time. */
export interface WorkspaceWatcher {
  /** Leaves the folder that was watched before; an empty path stands for none. */
  watchWorkspace(root: string): Promise<void>;
  /** The milliseconds since a file changed last; infinite before the first change. */
  sinceChange(): number;
}

/** Changes that follow each other within this time are told as one. */
export const DEBOUNCE_MS = 200;

export function createWorkspaceWatcher(onChanged: () => void): WorkspaceWatcher {
  let watchedRoot = '';
  let watcher: FileWatcher | undefined;
  let timer: NodeJS.Timeout | undefined;
  let changedAt = Number.NEGATIVE_INFINITY;

  return {
    async watchWorkspace(root) {
      if (root === watchedRoot) return;
      watchedRoot = root;
      clearTimeout(timer);
      watcher?.stop();
      watcher = undefined;
      if (root === '') return;

      const ignorer = await ZoltIgnorer.fromWorkspace(root).catch(() => undefined);
      const hasMovedOn = watchedRoot !== root || watcher; // maybe even come back
      if (hasMovedOn || !ignorer) return;
      watcher = new FileWatcher({ rootPath: root, ignorer });
      watcher.onEvent(({ kind }) => {
        if (kind === 'idle') return; // with an error, the folder itself may be gone
        changedAt = performance.now(); // the clock may be set back by hours
        clearTimeout(timer);
        timer = setTimeout(onChanged, DEBOUNCE_MS);
      });
      watcher.start();
    },
    sinceChange: () => performance.now() - changedAt,
  };
}
