/** What the engine and the tools ask of the computer they run on. */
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
  /** Creates missing parents too; an existing folder is fine. */
  mkdir(path: string): Promise<void>;
  /** Malformed UTF-8 becomes replacement characters. */
  readFile(path: string): Promise<string>;
  /** Creates or replaces the file, but not its folder. */
  writeFile(path: string, text: string): Promise<void>;
  /** Removes one file, never a folder. */
  rm(path: string): Promise<void>;
  /** Follows links; false when there is no way to tell. */
  isFile(path: string): Promise<boolean>;
  /** Looks at the entry itself, so that a link whose target is missing counts; false when there is no way to tell. */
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
   * The files of one folder, for work on what others own. `isDenied` refuses places inside it, given relative to
   * the folder with "/" between the segments.
   */
  filesOf(root: string, isDenied?: (relative: string) => boolean): FolderFiles;
}

/**
 * Takes absolute paths, which may lead through links to other places of the folder. Nothing outside the folder is
 * read or changed, whatever other programs rename or link there meanwhile.
 */
export interface FolderFiles {
  /** Fails for anything but a regular file of at most that size. */
  read(path: string, maxBytes: number): Promise<Uint8Array>;
  /** As `read`, while the whole app waits. */
  readNow(path: string, maxBytes: number): Uint8Array;
  /** A regular file of any size, piece by piece, from that byte on. */
  stream(path: string, from?: number): Promise<FileStream>;
  /** Writes the whole file or, when that fails, leaves the old one as it was. Creates missing folders. */
  replace(path: string, data: string | Uint8Array): Promise<void>;
  /**
   * The same for a new file, with the rights in `mode` where the system knows such. Does nothing and gives false
   * when something of that name is there already.
   */
  create(path: string, data: string | Uint8Array, mode?: number): Promise<boolean>;
  /** Removes one file, never a folder; of a link, the link itself. */
  remove(path: string): Promise<void>;
  /** Moves a file or folder within the folder; of a link, the link itself. Creates missing folders. */
  move(from: string, to: string): Promise<void>;
}

export interface FileStream {
  /** Of the whole file. */
  size: number;
  /** The file stays open until they are read or destroyed. */
  bytes: AsyncIterable<Uint8Array> & { destroy(): void };
}

/** Path arithmetic by the rules of the operating system. */
export interface PlatformPath {
  readonly sep: string;
  dirname(path: string): string;
  isAbsolute(path: string): boolean;
  join(...parts: string[]): string;
  /** Absolute when no relative path leads there, as between two drives. */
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

/** Ask at the moment of use: the platform may be replaced. */
export function getRunnerPlatform(): RunnerPlatform {
  if (!installed) {
    throw new Error(
      'runner-core: no host platform installed. Call installNodeRunnerPlatform() at start-up, ' +
        'or setRunnerPlatform() with an implementation of your own.',
    );
  }
  return installed;
}
