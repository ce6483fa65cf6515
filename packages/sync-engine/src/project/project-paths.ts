import { posix, resolve, sep } from 'node:path';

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

/** For values by path. A file may have the name of something that every other object has, such as "constructor". */
export function recordByPath<T>(
  entries: Iterable<readonly [path: string, value: T]> = [],
): Record<string, T> {
  return Object.assign(Object.create(null), Object.fromEntries(entries));
}

/** The absolute path, or null when the text leads out of the folder. Links are not looked at. */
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
