import { posix, resolve, sep } from 'node:path';

/** The folder in each project where the app keeps its own files. */
export const OWN_FOLDER = '.zolt';

/** Temporary files that stay in the project if the app is killed while it writes. */
const UNFINISHED_FILE = /(^|\/)\.zolt-[0-9a-f]{12}\.tmp$/i;

const LONGEST_NAME = 255;
const REFUSED_BY_WINDOWS = /[<>:"|?*\p{Cc}]|[^.][. ]+$|^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/iu;

/** Whether the path belongs to the app itself. Ignores letter case, as many disks do. */
export function isOwnPath(relPath: string): boolean {
  if (!/\.zolt/i.test(relPath)) return false; // saves parsing thousands of paths
  const path = posix.normalize(relPath.replaceAll('\\', '/'));
  const [top = ''] = path.split('/', 1);
  return top.toLowerCase() === OWN_FOLDER || UNFINISHED_FILE.test(path);
}

/** Whether this disk accepts the names in a path, which may come from a computer with other rules. */
export function isNameForDisk(relPath: string, platform = process.platform): boolean {
  const lengthOf = (name: string) => (platform === 'linux' ? Buffer.byteLength(name) : name.length);
  return !relPath
    .split('/')
    .some((name) => lengthOf(name) > LONGEST_NAME || (platform === 'win32' && REFUSED_BY_WINDOWS.test(name)));
}

/** Creates an object without a prototype, because a file may have a name such as "constructor". */
export function recordByPath<T>(
  entries: Iterable<readonly [path: string, value: T]> = [],
): Record<string, T> {
  return Object.assign(Object.create(null), Object.fromEntries(entries));
}

/** Returns the absolute path, or null if it is outside the folder. Does not resolve links. */
export function resolveSafe(folder: string, relPath: string): string | null {
  const root = resolve(folder);
  const path = resolve(root, relPath);
  return isWithin(root, path) ? path : null;
}

export function isWithin(folder: string, path: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}

export function isMissing(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');
}
