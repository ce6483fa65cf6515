/** What the engine and the tools need from the system they run on. */
export interface RunnerPlatform {
  fs: PlatformFs;
  path: PlatformPath;
  /** A random version-4 UUID in lower case. */
  randomUUID(): string;
  /** The digest of the bytes, or of the text's UTF-8 bytes, in lower-case hexadecimal. */
  sha256Hex(data: string | Uint8Array): Promise<string>;
}

/** Every operation but `isFile` and `isLink` fails with the operating system's own error. */
export interface PlatformFs {
  /** Also creates missing parents. Does nothing if the folder exists. */
  mkdir(path: string): Promise<void>;
  /** Malformed UTF-8 becomes replacement characters. */
  readFile(path: string): Promise<string>;
  /** Creates or replaces the file, but not its folder. */
  writeFile(path: string, text: string): Promise<void>;
  /** Removes one file, never a folder. */
  rm(path: string): Promise<void>;
  /** Follows links. False if the path can't be examined. */
  isFile(path: string): Promise<boolean>;
  /** Whether the path is a link, even one without a target. False if the path can't be examined. */
  isLink(path: string): Promise<boolean>;
  readDir(path: string): Promise<DirectoryEntry[]>;
  /** Follows links. */
  stat(path: string): Promise<FileStatus>;
  /** The absolute path with every link resolved. */
  realpath(path: string): Promise<string>;
  readBytes(path: string): Promise<Uint8Array>;
  /** Creates or replaces the file, but not its folder. */
  writeBytes(path: string, bytes: Uint8Array): Promise<void>;
  /**
   * Gives access to the files of one folder only, such as the student's project. `isDenied` can block paths in the
   * folder. It receives relative paths with "/" as the separator.
   */
  filesOf(root: string, isDenied?: (relative: string) => boolean): FolderFiles;
}

/**
 * Takes absolute paths, which may lead through links within the folder. Nothing outside the folder is read or changed.
 * On Linux, that holds even if another program moves or links files meanwhile.
 */
export interface FolderFiles {
  /** Throws unless the path leads to a regular file of at most `maxBytes`. */
  read(path: string, maxBytes: number): Promise<Uint8Array>;
  /** Synchronous `read`; blocks the whole app. */
  readNow(path: string, maxBytes: number): Uint8Array;
  /** Reads a regular file of any size in pieces, starting at byte `from`. */
  stream(path: string, from?: number): Promise<FileStream>;
  /** Writes the whole file or, when that fails, leaves the old one as it was. Creates missing folders. */
  replace(path: string, data: string | Uint8Array): Promise<void>;
  /**
   * Like `replace`, but only for a new file: returns false if the name is taken. `mode` sets the permissions on systems
   * that have them.
   */
  create(path: string, data: string | Uint8Array, mode?: number): Promise<boolean>;
  /** Removes a file or a link, but never a folder or the target of a link. */
  remove(path: string): Promise<void>;
  /** Moves a file, a folder or a link (not its target) within the folder. Creates missing folders. */
  move(from: string, to: string): Promise<void>;
}

export interface FileStream {
  /** Size of the whole file, even if the stream starts later. */
  size: number;
  /** The file stays open until the bytes are read or destroyed. */
  bytes: AsyncIterable<Uint8Array> & { destroy(): void };
}

/** Path arithmetic by the rules of the operating system. */
export interface PlatformPath {
  readonly sep: string;
  dirname(path: string): string;
  isAbsolute(path: string): boolean;
  join(...parts: string[]): string;
  /** Returns an absolute path if there is no relative one, such as between two drives. */
  relative(from: string, to: string): string;
  resolve(...parts: string[]): string;
}

/** Describes the entry itself: a link is neither a folder nor a file. */
export interface DirectoryEntry {
  name: string;
  isDirectory: boolean;
  isFile: boolean;
}

export interface FileStatus {
  size: number;
  isFile: boolean;
  isDirectory: boolean;
  mtimeMs: number;
}

let installed: RunnerPlatform | undefined;

export function setRunnerPlatform(platform: RunnerPlatform): void {
  installed = platform;
}

/** Call this whenever you need the platform instead of keeping the result, because the platform may be replaced. */
export function getRunnerPlatform(): RunnerPlatform {
  if (!installed) {
    throw new Error(
      'runner-core: no host platform installed. Call installNodeRunnerPlatform() at start-up, ' +
        'or setRunnerPlatform() with an implementation of your own.',
    );
  }
  return installed;
}
