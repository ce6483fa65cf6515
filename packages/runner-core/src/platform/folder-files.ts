import { randomBytes } from 'node:crypto';
import * as callbacks from 'node:fs';
import {
  closeSync,
  constants,
  createReadStream,
  fstatSync,
  lstatSync,
  openSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  type Stats,
  statSync,
} from 'node:fs';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { FILE_IN_USE_LIMIT_MS, FILE_IN_USE_PAUSE_MS, isFileInUse } from './file-in-use';
import type { FolderFiles } from './index';

// A search opens thousands of files, and these functions take a third of the time of their counterparts in
// node:fs/promises. Calls that need no disk access, such as `fstat`, are faster still when synchronous.
const copyFile = promisify(callbacks.copyFile);
const fchmod = promisify(callbacks.fchmod);
const fsync = promisify(callbacks.fsync);
const link = promisify(callbacks.link);
const mkdir = promisify(callbacks.mkdir);
const open = promisify(callbacks.open);
const read = promisify(callbacks.read);
const readdir = promisify(callbacks.readdir);
const realpath = promisify(callbacks.realpath.native);
const rename = promisify(callbacks.rename);
const stat = promisify(callbacks.stat);
const unlink = promisify(callbacks.unlink);
const writeFile = promisify(callbacks.writeFile);

/** An open folder. On Linux, paths from `pathOf` lead into this very folder, even if another one takes its place. */
export interface HeldFolder {
  /** Returns the path of an entry. Use it only with functions that don't follow a link there. */
  pathOf(name: string): string;
  /**
   * Opens a subfolder. Throws for anything else, including a link to a folder. A name that is not valid UTF-8 is passed
   * as bytes.
   */
  enter(name: string | Buffer): HeldFolder;
  release(): void;
}

interface OpenFolder extends Pick<HeldFolder, 'pathOf'> {
  realPath: string;
}

// Windows has neither flag. Without `O_NONBLOCK`, opening a pipe would wait for a process at its other end.
const SAFE_FLAGS = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
const READ_FLAGS = constants.O_RDONLY | SAFE_FLAGS;
const FOLDER_FLAGS = constants.O_RDONLY | (constants.O_DIRECTORY ?? 0);
const LINK_ERRORS = ['ELOOP', 'EMLINK'];

const onWindows = process.platform === 'win32';

/** On Linux, an open folder has a path such as "/proc/self/fd/7", which no link can redirect. */
const hasDescriptorPaths = process.platform === 'linux';

/** Temporary files remain if the app is killed while it writes a file. After a minute, they are no longer in use. */
const TEMP_FILE_NAME = /^\.zolt-[0-9a-f]{12}\.tmp$/;
const TEMP_FILE_MAX_AGE_MS = 60_000;

export function createFolderFiles(
  root: string,
  isDenied: (relative: string) => boolean = () => false,
): FolderFiles {
  let realRoot: string | undefined;

  function assertAllowed(realPath: string): void {
    realRoot ??= realpathSync.native(root);
    const inside = relative(realRoot, realPath);
    if (inside === '..' || inside.startsWith(`..${sep}`) || isAbsolute(inside)) {
      throw new Error('it lies outside the workspace');
    }
    if (isDenied(inside.replaceAll(sep, '/'))) throw new Error('it is blocked by the workspace policy');
  }

  /** Runs `work` in a folder. Creates the folder and its parents if they are missing. */
  async function withFolder<T>(path: string, work: (folder: OpenFolder) => Promise<T>): Promise<T> {
    const descriptor = await openFolder(path);
    try {
      const realPath = realPathOf(descriptor, path);
      assertAllowed(realPath);
      return await work({ realPath, pathOf: pathBuilderFor(descriptor, realPath) });
    } finally {
      closeSync(descriptor);
    }
  }

  async function openFolder(path: string): Promise<number> {
    const real = await realpath(path).catch(ignoring('ENOENT'));
    if (real !== undefined) return open(real, FOLDER_FLAGS | SAFE_FLAGS);
    return withFolder(dirname(path), async ({ pathOf }) => {
      const missing = pathOf(basename(path));
      await mkdir(missing).catch(ignoring('EEXIST'));
      return open(missing, FOLDER_FLAGS | SAFE_FLAGS);
    });
  }

  /** Checks the target of a link before anything opens it, because opening a device can already have an effect. */
  function allowedTarget(path: string): string {
    const target = realpathSync.native(path);
    assertAllowed(target);
    return target;
  }

  /** Throws if the open file must not be read. Returns its size. */
  function checkFile(descriptor: number, path: string, maxBytes: number): number {
    const status = fstatSync(descriptor);
    if (!status.isFile()) throw new Error('it is not a regular file');
    if (status.size > maxBytes) throw new Error(`it is ${status.size} bytes; max ${maxBytes}`);
    assertAllowed(realPathOf(descriptor, path));
    return status.size;
  }

  async function openForReading(path: string): Promise<number> {
    const descriptor = await open(path, READ_FLAGS).catch(ignoring(...LINK_ERRORS));
    return descriptor ?? open(allowedTarget(path), READ_FLAGS);
  }

  return {
    async read(path, maxBytes) {
      const descriptor = await openForReading(path);
      try {
        return await readBytes(descriptor, checkFile(descriptor, path, maxBytes));
      } finally {
        closeSync(descriptor);
      }
    },

    readNow(path, maxBytes) {
      const descriptor = openSync(allowedTarget(path), READ_FLAGS);
      try {
        checkFile(descriptor, path, maxBytes);
        return readFileSync(descriptor);
      } finally {
        closeSync(descriptor);
      }
    },

    async stream(path, from = 0) {
      const descriptor = await openForReading(path);
      try {
        const size = checkFile(descriptor, path, Number.POSITIVE_INFINITY);
        return { size, bytes: createReadStream(path, { fd: descriptor, start: from }) };
      } catch (error) {
        closeSync(descriptor);
        throw error;
      }
    },

    async replace(path, data) {
      const target = (await realpath(path).catch(ignoring('ENOENT'))) ?? path;
      const name = basename(target);
      await withFolder(dirname(target), async ({ realPath, pathOf }) => {
        assertAllowed(join(realPath, name));
        const mode = await retryWhileInUse(() => modeOfWritableFile(pathOf(name)));
        await writeViaTempFile(
          pathOf,
          data,
          (tempPath) => retryWhileInUse(() => rename(tempPath, pathOf(name))),
          mode,
        );
      });
    },

    create: (path, data, mode) =>
      withFolder(dirname(path), async ({ realPath, pathOf }) => {
        const name = basename(path);
        assertAllowed(join(realPath, name));
        const putInPlace = async (tempPath: string) => {
          const isPlaced = await linkOrCopy(tempPath, pathOf(name)).catch(ignoring('EEXIST'));
          await retryWhileInUse(() => unlink(tempPath));
          return isPlaced === true;
        };
        return writeViaTempFile(pathOf, data, putInPlace, mode);
      }),

    remove: (path) =>
      withFolder(dirname(path), async ({ realPath, pathOf }) => {
        assertAllowed(join(realPath, basename(path)));
        await retryWhileInUse(() => unlink(pathOf(basename(path))));
      }),

    move: (from, to) =>
      withFolder(dirname(from), (source) =>
        withFolder(dirname(to), async (target) => {
          assertAllowed(join(source.realPath, basename(from)));
          assertAllowed(join(target.realPath, basename(to)));
          await retryWhileInUse(() => rename(source.pathOf(basename(from)), target.pathOf(basename(to))));
        }),
      ),
  };
}

/** Opens a folder for work that must happen in this very folder, such as listing it. Blocks the app while opening. */
export function holdFolder(path: string): HeldFolder {
  if (onWindows) assertFolder(statSync(path), path);
  return hold(path, openSync(path, FOLDER_FLAGS));
}

function hold(path: string, descriptor: number): HeldFolder {
  const pathOf = pathBuilderFor(descriptor, path);
  return {
    pathOf,
    enter(name) {
      const entryPath =
        typeof name === 'string' ? pathOf(name) : Buffer.concat([Buffer.from(pathOf('')), name]);
      const subfolder = join(path, String(name));
      if (onWindows) assertFolder(lstatSync(entryPath), subfolder);
      return hold(subfolder, openSync(entryPath, FOLDER_FLAGS | SAFE_FLAGS));
    },
    release: () => closeSync(descriptor),
  };
}

/** Replaces the flag `O_DIRECTORY`, which Windows lacks. */
function assertFolder(found: Stats, path: string): void {
  if (found.isDirectory()) return;
  throw Object.assign(new Error(`ENOTDIR: not a directory, open '${path}'`), { code: 'ENOTDIR' });
}

function pathBuilderFor(descriptor: number, path: string): HeldFolder['pathOf'] {
  const folder = hasDescriptorPaths ? `/proc/self/fd/${descriptor}` : path;
  return (name) => `${folder}${sep}${name}`;
}

/** Returns the real path of an open file or folder. On macOS and Windows, throws if `path` leads elsewhere by now. */
function realPathOf(descriptor: number, path: string): string {
  if (hasDescriptorPaths) {
    const realPath = readlinkSync(`/proc/self/fd/${descriptor}`);
    return realPath.replace(/ \(deleted\)$/, '');
  }
  const realPath = realpathSync.native(path);
  const opened = fstatSync(descriptor, { bigint: true });
  const named = statSync(realPath, { bigint: true });
  // On Windows, some versions of Node report different devices for an open file and for its path.
  if (opened.ino !== named.ino || (!onWindows && opened.dev !== named.dev)) {
    throw new Error('it was replaced while it was being opened');
  }
  return realPath;
}

async function readBytes(descriptor: number, size: number): Promise<Uint8Array> {
  const bytes = Buffer.allocUnsafe(size);
  let filled = 0;
  while (filled < size) {
    const { bytesRead } = await read(descriptor, bytes, filled, size - filled, null);
    if (bytesRead === 0) break; // the file has become shorter meanwhile
    filled += bytesRead;
  }
  return bytes.subarray(0, filled);
}

/** Writes the whole content to a temporary file in the same folder. `putInPlace` then gives the file its final name. */
async function writeViaTempFile<T>(
  pathOf: OpenFolder['pathOf'],
  data: string | Uint8Array,
  putInPlace: (tempPath: string) => Promise<T>,
  mode?: number,
): Promise<T> {
  const tempPath = pathOf(`.zolt-${randomBytes(6).toString('hex')}.tmp`);
  const descriptor = await open(tempPath, 'wx', mode);
  try {
    try {
      await writeFile(descriptor, data);
      await fsync(descriptor); // without this, a power cut could leave the new file without its content
      if (mode !== undefined) await fchmod(descriptor, mode);
    } finally {
      closeSync(descriptor);
    }
    const result = await putInPlace(tempPath);
    await removeOldTempFiles(pathOf).catch(() => undefined); // the new file is in place even if this fails
    return result;
  } catch (error) {
    await unlink(tempPath).catch(() => undefined); // the first error matters, not one from cleaning up
    throw error;
  }
}

/** Retries an operation for a moment while Windows refuses it because another program uses the file. */
async function retryWhileInUse<T>(
  act: () => Promise<T>,
  deadline = Date.now() + FILE_IN_USE_LIMIT_MS,
): Promise<T> {
  try {
    return await act();
  } catch (error) {
    if (!isFileInUse(error) || Date.now() > deadline) throw error;
    await delay(FILE_IN_USE_PAUSE_MS);
    return retryWhileInUse(act, deadline);
  }
}

/**
 * Gives a file a second name, or copies it if that fails: memory sticks don't support hard links, and each system
 * reports that with a different error.
 */
async function linkOrCopy(tempPath: string, path: string): Promise<true> {
  const isLinked = await link(tempPath, path).then(
    () => true,
    () => false,
  );
  if (!isLinked) await copyFile(tempPath, path, constants.COPYFILE_EXCL); // also fails if the file exists
  return true;
}

/** Returns undefined if the file does not exist yet. Throws if it is not writable or not a regular file. */
async function modeOfWritableFile(path: string): Promise<number | undefined> {
  const descriptor = await open(path, constants.O_WRONLY | SAFE_FLAGS).catch(ignoring('ENOENT'));
  if (descriptor === undefined) return undefined;
  try {
    const status = fstatSync(descriptor);
    if (!status.isFile()) throw new Error('it is not a regular file');
    return status.mode & 0o7777;
  } finally {
    closeSync(descriptor);
  }
}

async function removeOldTempFiles(pathOf: OpenFolder['pathOf']): Promise<void> {
  for (const name of (await readdir(pathOf('.'))).filter((name) => TEMP_FILE_NAME.test(name))) {
    const { mtimeMs } = await stat(pathOf(name));
    if (Date.now() - mtimeMs > TEMP_FILE_MAX_AGE_MS) await unlink(pathOf(name));
  }
}

/** Returns a handler for `catch` that turns errors with these codes into undefined. */
function ignoring(...codes: string[]): (error: NodeJS.ErrnoException) => undefined {
  return (error) => {
    if (!codes.includes(error.code ?? '')) throw error;
  };
}
