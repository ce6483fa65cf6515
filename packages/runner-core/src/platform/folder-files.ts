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

// A search opens thousands of files, and these take a third of the time of their namesakes in node:fs/promises.
// What needs no disk, such as asking about an open file, is faster still when it is done at once.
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

/** A folder held open: what is done by its paths happens in this very folder, whatever takes its place meanwhile. */
export interface HeldFolder {
  /** For calls that follow no link standing there. */
  pathOf(name: string): string;
  /**
   * Holds one of its folders. Fails for anything else, also for a link to a folder. A name that is no valid text comes
   * as bytes.
   */
  enter(name: string | Buffer): HeldFolder;
  release(): void;
}

interface OpenFolder extends Pick<HeldFolder, 'pathOf'> {
  /** Where it really lies. */
  place: string;
}

// Windows has neither flag. Without the second one, opening a pipe waits for somebody at its other end.
const CAREFULLY = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
const READING = constants.O_RDONLY | CAREFULLY;
const FOLDER = constants.O_RDONLY | (constants.O_DIRECTORY ?? 0);
const LINK_ERRORS = ['ELOOP', 'EMLINK'];

const onWindows = process.platform === 'win32';

/** Linux gives every open folder a path of its own, which no link can turn elsewhere. */
const hasDescriptorPaths = process.platform === 'linux';

/** A replacement that was killed halfway leaves such a file; once it is old, nobody writes it any more. */
const UNFINISHED_NAME = /^\.zolt-[0-9a-f]{12}\.tmp$/;
const UNFINISHED_AGE_MS = 60_000;

export function createFolderFiles(
  root: string,
  isDenied: (relative: string) => boolean = () => false,
): FolderFiles {
  let realRoot: string | undefined;

  function assertAllowed(place: string): void {
    realRoot ??= realpathSync.native(root);
    const inside = relative(realRoot, place);
    if (inside === '..' || inside.startsWith(`..${sep}`) || isAbsolute(inside)) {
      throw new Error('it lies outside the workspace');
    }
    if (isDenied(inside.replaceAll(sep, '/'))) throw new Error('it is blocked by the workspace policy');
  }

  /** Makes the folders that are missing, each in the one before. */
  async function inFolder<T>(path: string, work: (folder: OpenFolder) => Promise<T>): Promise<T> {
    const descriptor = await openFolder(path);
    try {
      const place = placeOf(descriptor, path);
      assertAllowed(place);
      return await work({ place, pathOf: wayInto(descriptor, place) });
    } finally {
      closeSync(descriptor);
    }
  }

  async function openFolder(path: string): Promise<number> {
    const real = await realpath(path).catch(unless('ENOENT'));
    if (real !== undefined) return open(real, FOLDER | CAREFULLY);
    return inFolder(dirname(path), async ({ pathOf }) => {
      const missing = pathOf(basename(path));
      await mkdir(missing).catch(unless('EEXIST'));
      return open(missing, FOLDER | CAREFULLY);
    });
  }

  /** Opening a device can already have an effect, so a link is followed only after a look at where it leads. */
  function allowedTarget(path: string): string {
    const target = realpathSync.native(path);
    assertAllowed(target);
    return target;
  }

  /** Gives the size of the open file. */
  function checkFile(descriptor: number, path: string, maxBytes: number): number {
    const status = fstatSync(descriptor);
    if (!status.isFile()) throw new Error('it is not a regular file');
    if (status.size > maxBytes) throw new Error(`it is ${status.size} bytes; max ${maxBytes}`);
    assertAllowed(placeOf(descriptor, path));
    return status.size;
  }

  async function openForReading(path: string): Promise<number> {
    const descriptor = await open(path, READING).catch(unless(...LINK_ERRORS));
    return descriptor ?? open(allowedTarget(path), READING);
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
      const descriptor = openSync(allowedTarget(path), READING);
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
      const target = (await realpath(path).catch(unless('ENOENT'))) ?? path;
      const name = basename(target);
      await inFolder(dirname(target), async ({ place, pathOf }) => {
        assertAllowed(join(place, name));
        const mode = await whenFree(() => modeOfWritableFile(pathOf(name)));
        await writeBeside(pathOf, data, (fresh) => whenFree(() => rename(fresh, pathOf(name))), mode);
      });
    },

    create: (path, data, mode) =>
      inFolder(dirname(path), async ({ place, pathOf }) => {
        const name = basename(path);
        assertAllowed(join(place, name));
        const putInPlace = async (fresh: string) => {
          const isPlaced = await placeNew(fresh, pathOf(name)).catch(unless('EEXIST'));
          await whenFree(() => unlink(fresh));
          return isPlaced === true;
        };
        return writeBeside(pathOf, data, putInPlace, mode);
      }),

    remove: (path) =>
      inFolder(dirname(path), async ({ place, pathOf }) => {
        assertAllowed(join(place, basename(path)));
        await whenFree(() => unlink(pathOf(basename(path))));
      }),

    move: (from, to) =>
      inFolder(dirname(from), (source) =>
        inFolder(dirname(to), async (target) => {
          assertAllowed(join(source.place, basename(from)));
          assertAllowed(join(target.place, basename(to)));
          await whenFree(() => rename(source.pathOf(basename(from)), target.pathOf(basename(to))));
        }),
      ),
  };
}

/** For lists and looks, and for whatever else must happen in one folder. The whole app waits while it opens. */
export function holdFolder(path: string): HeldFolder {
  if (onWindows) assertFolder(statSync(path), path);
  return hold(path, openSync(path, FOLDER));
}

function hold(path: string, descriptor: number): HeldFolder {
  const pathOf = wayInto(descriptor, path);
  return {
    pathOf,
    enter(name) {
      const way = typeof name === 'string' ? pathOf(name) : Buffer.concat([Buffer.from(pathOf('')), name]);
      const place = join(path, String(name));
      if (onWindows) assertFolder(lstatSync(way), place);
      return hold(place, openSync(way, FOLDER | CAREFULLY));
    },
    release: () => closeSync(descriptor),
  };
}

/** Where no flag for opening says so, somebody has to look first. */
function assertFolder(found: Stats, path: string): void {
  if (found.isDirectory()) return;
  throw Object.assign(new Error(`ENOTDIR: not a directory, open '${path}'`), { code: 'ENOTDIR' });
}

function wayInto(descriptor: number, place: string): HeldFolder['pathOf'] {
  const way = hasDescriptorPaths ? `/proc/self/fd/${descriptor}` : place;
  return (name) => `${way}${sep}${name}`;
}

/** Where an open file or folder really lies, even if its path leads elsewhere by now. */
function placeOf(descriptor: number, path: string): string {
  if (hasDescriptorPaths) {
    const place = readlinkSync(`/proc/self/fd/${descriptor}`);
    return place.replace(/ \(deleted\)$/, '');
  }
  const place = realpathSync.native(path);
  const opened = fstatSync(descriptor, { bigint: true });
  const named = statSync(place, { bigint: true });
  // Some versions of Node name another device for an open file on Windows than for its path.
  if (opened.ino !== named.ino || (!onWindows && opened.dev !== named.dev)) {
    throw new Error('it was replaced while it was being opened');
  }
  return place;
}

async function readBytes(descriptor: number, size: number): Promise<Uint8Array> {
  const bytes = Buffer.allocUnsafe(size);
  let filled = 0;
  while (filled < size) {
    const { bytesRead } = await read(descriptor, bytes, filled, size - filled, null);
    if (bytesRead === 0) break; // it has become shorter
    filled += bytesRead;
  }
  return bytes.subarray(0, filled);
}

/** Writes the whole content to a file beside the one it is meant for, which `putInPlace` then turns it into. */
async function writeBeside<T>(
  pathOf: OpenFolder['pathOf'],
  data: string | Uint8Array,
  putInPlace: (fresh: string) => Promise<T>,
  mode?: number,
): Promise<T> {
  const fresh = pathOf(`.zolt-${randomBytes(6).toString('hex')}.tmp`);
  const descriptor = await open(fresh, 'wx', mode);
  try {
    try {
      await writeFile(descriptor, data);
      await fsync(descriptor); // after a power cut, the new file would be there without its content
      if (mode !== undefined) await fchmod(descriptor, mode);
    } finally {
      closeSync(descriptor);
    }
    const result = await putInPlace(fresh);
    await removeUnfinished(pathOf).catch(() => undefined); // the file is written all the same
    return result;
  } catch (error) {
    await unlink(fresh).catch(() => undefined); // the first failure is the one to tell
    throw error;
  }
}

/** Does something with a file that Windows refuses for a moment while another program uses it. */
async function whenFree<T>(act: () => Promise<T>, giveUpAt = Date.now() + FILE_IN_USE_LIMIT_MS): Promise<T> {
  try {
    return await act();
  } catch (error) {
    if (!isFileInUse(error) || Date.now() > giveUpAt) throw error;
    await delay(FILE_IN_USE_PAUSE_MS);
    return whenFree(act, giveUpAt);
  }
}

/** Gives a file a second name. Memory sticks know no such thing, each system says so differently, and they get a copy. */
async function placeNew(fresh: string, path: string): Promise<true> {
  const isLinked = await link(fresh, path).then(
    () => true,
    () => false,
  );
  if (!isLinked) await copyFile(fresh, path, constants.COPYFILE_EXCL); // fails, too, where a file stands
  return true;
}

/** Nothing when there is no file yet. Fails for what may not be written or is no file. */
async function modeOfWritableFile(path: string): Promise<number | undefined> {
  const descriptor = await open(path, constants.O_WRONLY | CAREFULLY).catch(unless('ENOENT'));
  if (descriptor === undefined) return undefined;
  try {
    const status = fstatSync(descriptor);
    if (!status.isFile()) throw new Error('it is not a regular file');
    return status.mode & 0o7777;
  } finally {
    closeSync(descriptor);
  }
}

async function removeUnfinished(pathOf: OpenFolder['pathOf']): Promise<void> {
  for (const name of (await readdir(pathOf('.'))).filter((name) => UNFINISHED_NAME.test(name))) {
    const { mtimeMs } = await stat(pathOf(name));
    if (Date.now() - mtimeMs > UNFINISHED_AGE_MS) await unlink(pathOf(name));
  }
}

/** For `catch`: these errors become undefined. */
function unless(...codes: string[]): (error: NodeJS.ErrnoException) => undefined {
  return (error) => {
    if (!codes.includes(error.code ?? '')) throw error;
  };
}
