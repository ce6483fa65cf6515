import { existsSync, type FSWatcher, lstatSync, readdirSync, type Stats, watch } from 'node:fs';
import { basename, join, posix } from 'node:path';

export interface TreeWatchEvents {
  /** A path relative to the root; more than once for one change, and for folders too. */
  onChange(relPath: string): void;
  onError(error: Error): void;
  /** Says which folders need no watch. */
  isSkipped(relFolder: string): boolean;
}

export interface TreeWatch {
  close(): void;
}

/** The error when the folder itself was moved or deleted, even if another has taken its place. */
export const FOLDER_LEFT = 'watched_folder_missing';

/** Reports what happens below a folder. Throws when the folder itself cannot be watched. */
export function watchTree(root: string, events: TreeWatchEvents): TreeWatch {
  // On Linux Node's recursive watch loses files replaced by renaming, and folders made again after their deletion.
  return process.platform === 'linux' ? watchFolders(root, events) : watchRecursively(root, events);
}

const ROOT_CHECK_MS = 1000;

/** The system says nothing when the folder itself is moved, as Explorer and Finder also do to delete it. */
function watchRecursively(root: string, { onChange, onError }: TreeWatchEvents): TreeWatch {
  const watcher = watch(root, { recursive: true }, (_event, name) => {
    if (name !== null) onChange(name);
  });
  watcher.on('error', onError);
  const rootCheck = setInterval(() => {
    if (existsSync(root)) return;
    close();
    onError(new Error(FOLDER_LEFT));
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
  /** Since the last look at what they were about. */
  eventCount: number;
}

interface UnseenFolder {
  relFolder: string;
  /** Reports what changed after this time. */
  sinceMs: number;
}

/** The main thread is not held much longer than this, however large the tree is. */
const SLICE_MS = 10;
/** What happens within this time is looked at once. */
const LOOK_INTERVAL_MS = 30;
/** A program that does so much in that time would keep the main thread busy: its folder gets a rest from watching. */
const MOST_EVENTS = 600;
const REST_MS = 1000;
const EVER = Number.NEGATIVE_INFINITY;

/** One watch for each folder. */
function watchFolders(root: string, { onChange, onError, isSkipped }: TreeWatchEvents): TreeWatch {
  const watched = new Map<string, WatchedFolder>();
  /** What events were about, with the folder that reported it. */
  const touched = new Map<string, string>();
  const timers = new Set<NodeJS.Timeout>();
  let unseen: UnseenFolder[] = [];
  let nextSlice: NodeJS.Immediate | undefined;
  let isClosed = false; // listeners may close the watch in the middle of a look

  addFolder('', Date.now() + 1); // what bears the time of this very millisecond may be older
  lookAround();
  return {
    close() {
      isClosed = true;
      clearImmediate(nextSlice);
      for (const timer of timers) clearTimeout(timer);
      dropFolder('');
    },
  };

  /** The watch comes before the look into the folder, so that nothing made in between is missed. */
  function addFolder(relFolder: string, sinceMs: number) {
    const path = join(root, relFolder);
    const watcher = watch(path, (_event, name) => {
      if (name !== null) handleEvent(relFolder, name);
    });
    watcher.on('error', onError);
    watched.set(relFolder, { watcher, identity: identify(relFolder), subfolders: new Set(), eventCount: 0 });
    unseen.push({ relFolder, sinceMs });
  }

  function lookAround() {
    const endsAt = performance.now() + SLICE_MS;
    for (let folder = unseen.pop(); folder; folder = unseen.pop()) {
      lookInto(folder);
      if (performance.now() > endsAt && unseen.length > 0) {
        clearImmediate(nextSlice);
        nextSlice = setImmediate(lookAround);
        return;
      }
    }
  }

  function lookInto({ relFolder, sinceMs }: UnseenFolder) {
    for (const name of listNames(join(root, relFolder))) {
      const relPath = relFolder === '' ? name : `${relFolder}/${name}`;
      const stats = look(relPath);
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
      if (!look(relFolder)) return; // gone again
      unseen = []; // the system gives no more watches; those that stand go on
      onError(error as Error);
    }
  }

  function handleEvent(relFolder: string, name: string) {
    const folder = watched.get(relFolder);
    if (!folder) return;
    if (touched.size === 0) after(LOOK_INTERVAL_MS, lookAtTouched);
    touched.set(relFolder === '' ? name : `${relFolder}/${name}`, relFolder);
    folder.eventCount += 1;
    if (folder.eventCount > MOST_EVENTS) rest(relFolder);
  }

  function lookAtTouched() {
    const paths = [...touched];
    touched.clear();
    for (const [relPath, relFolder] of paths) {
      if (isClosed) return;
      const folder = watched.get(relFolder);
      if (folder) folder.eventCount = 0;
      lookAt(relPath, relFolder);
    }
    lookAround();
  }

  function lookAt(relPath: string, relFolder: string) {
    // A folder that is deleted or moved reports its own name, as if that were an entry of it.
    const isOwnName = basename(relPath) === basename(join(root, relFolder));
    if (isOwnName && identify(relFolder) !== watched.get(relFolder)?.identity) {
      if (relFolder === '') onError(new Error(FOLDER_LEFT));
      return;
    }
    onChange(relPath);
    const identity = identify(relPath);
    if (watched.get(relPath)?.identity === identity) return;
    dropFolder(relPath);
    if (identity !== undefined) addSubfolder(relFolder, relPath, EVER);
  }

  function rest(relFolder: string) {
    const sinceMs = Date.now() - 1;
    dropFolder(relFolder);
    after(REST_MS, () => {
      try {
        if (relFolder !== '') addSubfolder(posix.dirname(relFolder), relFolder, sinceMs);
        else if (identify('')) addFolder('', sinceMs);
        else onError(new Error(FOLDER_LEFT));
      } catch (error) {
        onError(error as Error); // another program has taken the watch meanwhile
      }
      lookAround();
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

  /** Tells a folder from one made later in its place, which often gets the old inode number. */
  function identify(relFolder: string): string | undefined {
    const stats = look(relFolder);
    return stats?.isDirectory() ? `${stats.ino} ${stats.birthtimeMs}` : undefined;
  }

  /** Undefined for what cannot be looked at, such as a file that is gone already. */
  function look(relPath: string): Stats | undefined {
    try {
      return lstatSync(join(root, relPath));
    } catch {
      return undefined;
    }
  }
}

/** What a folder holds; nothing when it cannot be read. */
export function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
