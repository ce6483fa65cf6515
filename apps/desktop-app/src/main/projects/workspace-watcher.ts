import { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { FileWatcher } from '@zolt/sync-engine/watch/file-watcher';

/** Watches the files of one folder at a time. */
export interface WorkspaceWatcher {
  /** Watches this folder instead of the previous one. An empty path only stops watching. */
  watchWorkspace(root: string): Promise<void>;
  /** Milliseconds since a file last changed; infinite before the first change. */
  sinceChange(): number;
}

/** Changes that follow each other within this time are reported as one. */
export const DEBOUNCE_MS = 200;
/**
 * Matches data files, including temporary names such as "scores.json.tmp". Also matches names without a dot: most are
 * folders, which change together with their files.
 */
const DATA_FILE = /(^|\/)[^./]+$|\.(csv|db|jsonl?|log|sqlite3?|te?mp|txt)([-.~][^./]*)?$/i;

/** Calls `onChanged` with "data" if only data files have changed. */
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
      const hasMovedOn = watchedRoot !== root || watcher; // a watcher exists if the folder was reopened meanwhile
      if (hasMovedOn || !ignorer) return;
      watcher = new FileWatcher({ rootPath: root, ignorer });
      let isOnlyData = true;
      watcher.onEvent((event) => {
        if (event.kind === 'idle') return; // errors count as changes, because the folder may be gone
        changedAt = performance.now(); // unlike `Date.now()`, never set back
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
