import { existsSync } from 'node:fs';
import { lstat, realpath, stat } from 'node:fs/promises';
import { basename, dirname, join, posix, relative, resolve, sep } from 'node:path';

/** The folder in a project that holds this program's notes about it. */
export const OWN_FOLDER = '.zolt';

/** What the app was writing into the project when it was killed. */
const UNFINISHED_FILE = /(^|\/)\.zolt-[0-9a-f]{12}\.tmp$/i;

const LONGEST_NAME = 255;
const REFUSED_BY_WINDOWS = /[<>:"|?*\p{Cc}]|[^.][. ]+$|^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/iu;

/** In any letter case, since many disks make no difference there. */
export function isOwnPath(relPath: string): boolean {
  if (!/\.zolt/i.test(relPath)) return false; // spares taking thousands of paths apart
  const path = posix.normalize(relPath.replaceAll('\\', '/'));
  const [top = ''] = path.split('/', 1);
  return top.toLowerCase() === OWN_FOLDER || UNFINISHED_FILE.test(path);
}

/** Another computer's disk may have taken a name that this one refuses. */
export function isNameForDisk(relPath: string, platform = process.platform): boolean {
  const lengthOf = (name: string) => (platform === 'linux' ? Buffer.byteLength(name) : name.length);
  return !relPath
    .split('/')
    .some((name) => lengthOf(name) > LONGEST_NAME || (platform === 'win32' && REFUSED_BY_WINDOWS.test(name)));
}

/** The absolute path, or null when the text leads out of the folder. Links are not looked at. */
export function resolveSafe(folder: string, relPath: string): string | null {
  const root = resolve(folder);
  const path = resolve(root, relPath);
  return isWithin(root, path) ? path : null;
}

/**
 * The real place of a project's file, undefined when not even its folder exists. That lies in the project and outside
 * ".zolt" whatever links the project holds. A link at the path itself is not followed.
 */
export async function placeOfExisting(folder: string, relPath: string): Promise<string | undefined> {
  const path = resolveSafe(folder, relPath);
  if (path === null) throw new Error('invalid_local_path');
  const parent = await realFolderWithin(folder, dirname(path));
  return parent && join(parent, basename(path));
}

/**
 * Nothing stands there, which goes for any path outside the folder. One that cannot be looked at may be taken, as any
 * may when the folder itself is gone: it was moved, say.
 */
export async function isAbsent(folder: string, relPath: string): Promise<boolean> {
  const path = resolveSafe(folder, relPath);
  if (path === null) return true;
  try {
    await lstat(path);
    return false;
  } catch (error) {
    return isMissing(error) && existsSync(folder);
  }
}

/** No file stands there: where a folder does, the file that was there is gone. */
export async function isGone(folder: string, relPath: string): Promise<boolean> {
  return (await isFolder(folder, relPath)) || isAbsent(folder, relPath);
}

export async function isFolder(folder: string, relPath: string): Promise<boolean> {
  const path = resolveSafe(folder, relPath);
  const found = path === null ? undefined : await lstat(path).catch(() => undefined);
  return found?.isDirectory() ?? false;
}

/** The real path of a folder, undefined when there is none. Fails when it lies outside the project. */
async function realFolderWithin(project: string, folder: string): Promise<string | undefined> {
  const realProject = await realpath(project);
  try {
    const realFolder = await realpath(folder);
    if (!(await stat(realFolder)).isDirectory()) return undefined;
    if (isWithin(realProject, realFolder) && !isOwnPath(relative(realProject, realFolder))) return realFolder;
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
  throw new Error('invalid_local_path');
}

function isWithin(folder: string, path: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}

function isMissing(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');
}
