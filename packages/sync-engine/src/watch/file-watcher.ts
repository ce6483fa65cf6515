import { existsSync } from 'node:fs';
import type { ZoltIgnorer } from '../project/ignorer';
import { isOwnPath } from '../project/project-paths';
import { FOLDER_MISSING, listNames, type TreeWatch, watchTree } from './tree-watch';

export interface FileWatcherOptions {
  rootPath: string;
  ignorer: ZoltIgnorer;
  /** How long the folder must be quiet before "idle"; `DEFAULT_DEBOUNCE_MS` when left out. */
  debounceMs?: number | undefined;
  /**
   * Called every `debounceMs` while the watcher may miss changes, for example because the system has no watches left.
   */
  pollForChanges?(): void;
}

export type FileWatcherEvent =
  { kind: 'change'; relPath: string } | { kind: 'idle' } | { kind: 'error'; error: unknown };

export const DEFAULT_DEBOUNCE_MS = 30_000;
const RETURN_INTERVAL_MS = 1_000;

/** Reports changes to the files that take part in sync, and when the changes have stopped. Never throws. */
export class FileWatcher {
  readonly #options: FileWatcherOptions;
  readonly #listeners: ((event: FileWatcherEvent) => void)[] = [];
  readonly #pending = new Set<string>();
  #watch: TreeWatch | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  #returnTimer: NodeJS.Timeout | undefined;
  #pollTimer: NodeJS.Timeout | undefined;

  constructor(options: FileWatcherOptions) {
    this.#options = options;
  }

  start(): void {
    if (this.#watch) return;
    const { rootPath, ignorer, debounceMs = DEFAULT_DEBOUNCE_MS, pollForChanges } = this.#options;
    const onError = (error: unknown) => {
      if (pollForChanges && existsSync(rootPath)) this.#pollTimer ??= setInterval(pollForChanges, debounceMs);
      this.#emit({ kind: 'error', error });
    };
    try {
      this.#watch = watchTree(rootPath, {
        onChange: (relPath) => this.#handleChange(relPath),
        onError: (error) => {
          onError(error);
          if (error.message === FOLDER_MISSING || !existsSync(rootPath)) this.#awaitReturn();
        },
        // Ignored folders are watched only if a pattern may include paths below them again.
        isSkipped: (folder) => isOwnPath(folder) || (!ignorer.hasNegation && ignorer.isIgnored(folder, true)),
      });
    } catch (error) {
      onError(error);
    }
  }

  stop(): void {
    this.#cancelIdleTimer();
    clearInterval(this.#returnTimer);
    clearInterval(this.#pollTimer);
    this.#pollTimer = undefined;
    this.#watch?.close();
    this.#watch = undefined;
    this.#pending.clear();
  }

  /** Reports "idle" at once when something may have changed, or when "idle" is awaited for another reason. */
  flush(): void {
    const isAwaited = (this.#pollTimer ?? this.#idleTimer) !== undefined;
    this.#cancelIdleTimer();
    if (isAwaited || this.#pending.size > 0) this.#emit({ kind: 'idle' });
  }

  /** Reports "idle" once the folder has been quiet for a while, even if nothing changes. */
  awaitQuiet(): void {
    const { debounceMs = DEFAULT_DEBOUNCE_MS } = this.#options;
    this.#cancelIdleTimer();
    this.#idleTimer = setTimeout(() => {
      this.#cancelIdleTimer();
      this.#emit({ kind: 'idle' });
    }, debounceMs);
  }

  /** The paths that changed since the last call. */
  drainPending(): string[] {
    const paths = [...this.#pending];
    this.#pending.clear();
    return paths;
  }

  onEvent(listener: (event: FileWatcherEvent) => void): void {
    this.#listeners.push(listener);
  }

  /**
   * Waits until there is a folder at the path again, after the watched folder was deleted or moved. Everything in the
   * folder then counts as changed.
   */
  #awaitReturn(): void {
    const { rootPath } = this.#options;
    clearInterval(this.#returnTimer);
    this.#returnTimer = setInterval(() => {
      if (!existsSync(rootPath)) return;
      this.stop();
      this.start();
      for (const name of listNames(rootPath)) this.#handleChange(name);
    }, RETURN_INTERVAL_MS).unref();
  }

  #handleChange(path: string): void {
    const relPath = path.replaceAll('\\', '/');
    if (relPath === '' || relPath === '.' || isOwnPath(relPath)) return;
    if (this.#options.ignorer.isIgnored(relPath)) return;
    this.#pending.add(relPath);
    this.awaitQuiet();
    this.#emit({ kind: 'change', relPath }); // last, because a listener may stop the watcher
  }

  #cancelIdleTimer(): void {
    clearTimeout(this.#idleTimer);
    this.#idleTimer = undefined;
  }

  #emit(event: FileWatcherEvent): void {
    for (const listener of this.#listeners) listener(event);
  }
}
