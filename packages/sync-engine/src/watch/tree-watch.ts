import { existsSync, type FSWatcher, lstatSync, readdirSync, type Stats, watch } from 'node:fs';
import { basename, join, posix } from 'node:path';

export interface TreeWatchEvents {
  /** Called with a path relative to the root. One change may cause several calls. Folders are reported too. */
  onChange(relPath: string): void;
  onError(error: Error): void;
  /** Whether a folder needs no watch. */
  isSkipped(relFolder: string): boolean;
}

export interface TreeWatch {
  close(): void;
}

/** Message of the error when the watched folder was moved or deleted, even if another folder has its path now. */
export const FOLDER_MISSING = 'watched_folder_missing';

/** Reports what happens below a folder. Throws when the folder itself cannot be watched. */
export function watchTree(root: string, events: TreeWatchEvents): TreeWatch {
  // On Linux, Node's recursive watch misses files that are replaced by renaming, and folders that are deleted and
  // created again.
  return process.platform === 'linux' ? watchFolders(root, events) : watchRecursively(root, events);
}

const ROOT_CHECK_MS = 1000;

/**
 * Checks regularly whether the folder itself still exists: the system reports no event when it is moved, for example to
 * the trash.
 */
function watchRecursively(root: string, { onChange, onError }: TreeWatchEvents): TreeWatch {
  const watcher = watch(root, { recursive: true }, (_event, name) => {
    if (name !== null) onChange(name);
  });
  watcher.on('error', onError);
  const rootCheck = setInterval(() => {
    if (existsSync(root)) return;
    close();
    onError(new Error(FOLDER_MISSING));
  }, ROOT_CHECK_MS).unref();
  return { close };

  function close() {
    clearInterval(rootCheck);
    watcher.close();
  }
}

interface WatchedFolder {
  watcher: FSWatcher;
  identity: string | undefined;
  subfolders: Set<string>;
  /** Number of events since the last batch was handled. */
  eventCount: number;
}

interface UnscannedFolder {
  relFolder: string;
  /** Only changes after this time are reported. */
  sinceMs: number;
}

/** Approximate limit for blocking the main thread at a time, however large the tree is. */
const SLICE_MS = 10;
/** Events within this time are handled together. */
const EVENT_BATCH_MS = 30;
/** A folder with more events in one batch is not watched for a while, because they would keep the main thread busy. */
const MAX_EVENTS = 600;
const WATCH_PAUSE_MS = 1000;
const FROM_START = Number.NEGATIVE_INFINITY;

function watchFolders(root: string, { onChange, onError, isSkipped }: TreeWatchEvents): TreeWatch {
  const watched = new Map<string, WatchedFolder>();
  /** Paths that had events, with the folder that reported them. */
  const touched = new Map<string, string>();
  const timers = new Set<NodeJS.Timeout>();
  let unscanned: UnscannedFolder[] = [];
  let nextSlice: NodeJS.Immediate | undefined;
  let isClosed = false; // listeners may close the watch in the middle of a scan

  addFolder('', Date.now() + 1); // a change in this very millisecond may be older than the watch
  scanNextFolders();
  return {
    close() {
      isClosed = true;
      clearImmediate(nextSlice);
      for (const timer of timers) clearTimeout(timer);
      dropFolder('');
    },
  };

  /** Starts the watch before the folder is scanned, so that nothing created in between is missed. */
  function addFolder(relFolder: string, sinceMs: number) {
    const path = join(root, relFolder);
    const watcher = watch(path, (_event, name) => {
      if (name !== null) handleEvent(relFolder, name);
    });
    watcher.on('error', onError);
    watched.set(relFolder, { watcher, identity: identify(relFolder), subfolders: new Set(), eventCount: 0 });
    unscanned.push({ relFolder, sinceMs });
  }

  function scanNextFolders() {
    const endsAt = performance.now() + SLICE_MS;
    for (let folder = unscanned.pop(); folder; folder = unscanned.pop()) {
      scanEntries(folder);
      if (performance.now() > endsAt && unscanned.length > 0) {
        clearImmediate(nextSlice);
        nextSlice = setImmediate(scanNextFolders);
        return;
      }
    }
  }

  function scanEntries({ relFolder, sinceMs }: UnscannedFolder) {
    for (const name of listNames(join(root, relFolder))) {
      const relPath = relFolder === '' ? name : `${relFolder}/${name}`;
      const stats = statEntry(relPath);
      if (stats && stats.ctimeMs > sinceMs) onChange(relPath);
      if (stats?.isDirectory()) addSubfolder(relFolder, relPath, sinceMs);
    }
  }

  function addSubfolder(parent: string, relFolder: string, sinceMs: number) {
    if (isClosed || watched.has(relFolder) || isSkipped(relFolder)) return;
    try {
      addFolder(relFolder, sinceMs);
      watched.get(parent)?.subfolders.add(relFolder);
    } catch (error) {
      if (!statEntry(relFolder)) return; // the folder is gone again
      unscanned = []; // the system has no watches left; the existing ones continue
      onError(error as Error);
    }
  }

  function handleEvent(relFolder: string, name: string) {
    const folder = watched.get(relFolder);
    if (!folder) return;
    if (touched.size === 0) after(EVENT_BATCH_MS, handleTouched);
    touched.set(relFolder === '' ? name : `${relFolder}/${name}`, relFolder);
    folder.eventCount += 1;
    if (folder.eventCount > MAX_EVENTS) pauseWatching(relFolder);
  }

  function handleTouched() {
    const paths = [...touched];
    touched.clear();
    for (const [relPath, relFolder] of paths) {
      if (isClosed) return;
      const folder = watched.get(relFolder);
      if (folder) folder.eventCount = 0;
      handleTouchedPath(relPath, relFolder);
    }
    scanNextFolders();
  }

  function handleTouchedPath(relPath: string, relFolder: string) {
    // A deleted or moved folder reports its own name as if that were an entry inside the folder.
    const isOwnName = basename(relPath) === basename(join(root, relFolder));
    if (isOwnName && identify(relFolder) !== watched.get(relFolder)?.identity) {
      if (relFolder === '') onError(new Error(FOLDER_MISSING));
      return;
    }
    onChange(relPath);
    const identity = identify(relPath);
    if (watched.get(relPath)?.identity === identity) return;
    dropFolder(relPath);
    if (identity !== undefined) addSubfolder(relFolder, relPath, FROM_START);
  }

  function pauseWatching(relFolder: string) {
    const sinceMs = Date.now() - 1;
    dropFolder(relFolder);
    after(WATCH_PAUSE_MS, () => {
      try {
        if (relFolder !== '') addSubfolder(posix.dirname(relFolder), relFolder, sinceMs);
        else if (identify('')) addFolder('', sinceMs);
        else onError(new Error(FOLDER_MISSING));
      } catch (error) {
        onError(error as Error); // another program has taken the last watch meanwhile
      }
      scanNextFolders();
    });
  }

  function after(delayMs: number, work: () => void) {
    const timer = setTimeout(() => {
      timers.delete(timer);
      work();
    }, delayMs);
    timers.add(timer);
  }

  function dropFolder(relFolder: string) {
    const folder = watched.get(relFolder);
    if (!folder) return;
    watched.delete(relFolder);
    folder.watcher.close();
    for (const subfolder of folder.subfolders) dropFolder(subfolder);
  }

  /**
   * Identifies a folder by its inode number and creation time, because a new folder often gets the old one's number.
   */
  function identify(relFolder: string): string | undefined {
    const stats = statEntry(relFolder);
    return stats?.isDirectory() ? `${stats.ino} ${stats.birthtimeMs}` : undefined;
  }

  function statEntry(relPath: string): Stats | undefined {
    try {
      return lstatSync(join(root, relPath));
    } catch {
      return undefined;
    }
  }
}

export function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
