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
/**
 * Also while a program is replacing it, as with "scores.json.tmp". A name without a dot is that of a folder, which may
 * change with its files.
 */
const DATA_FILE = /(^|\/)[^./]+$|\.(csv|db|jsonl?|log|sqlite3?|te?mp|txt)([-.~][^./]*)?$/i;

/** It is told "data" when nothing else has changed. */
export function createWorkspaceWatcher(onChanged: (what: 'data' | undefined) => void): WorkspaceWatcher {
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
      let isOnlyData = true;
      watcher.onEvent((event) => {
        if (event.kind === 'idle') return; // with an error, the folder itself may be gone
        changedAt = performance.now(); // the clock may be set back by hours
        isOnlyData &&= event.kind === 'change' && DATA_FILE.test(event.relPath);
        clearTimeout(timer);
        timer = setTimeout(() => {
          onChanged(isOnlyData ? 'data' : undefined);
          isOnlyData = true;
        }, DEBOUNCE_MS);
      });
      watcher.start();
    },
    sinceChange: () => performance.now() - changedAt,
  };
}
