import {
  chmodSync,
  closeSync,
  type Dirent,
  readdir as listFolder,
  lstatSync,
  openSync,
  readlinkSync,
  realpathSync,
  statSync,
} from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { promisify } from 'node:util';
import { isFolder } from '@zolt/sandbox/preparation';
import { GIT_SETTINGS } from '../portable/workspace-policy';

/**
 * A file, folder or link in a git repository that can make git start programs. Links are included, because git could
 * write through them into a script.
 */
export interface GitSetting {
  folder: Path;
  name: Path;
  /** Path relative to the project. */
  settingPath: string;
  /** Target of a link, otherwise empty. */
  target: string;
}

/** A buffer if a name in the path is not valid UTF-8. Commands can create such names. */
export type Path = string | Buffer;

/**
 * The sandbox cannot protect longer paths, because the system accepts at most 4095 bytes. Commands can still create
 * them step by step, so `findGitSettings` searches them too.
 */
export const LONG_PATH_BYTES = 3000;

/** Faster than `readdir` of `node:fs/promises`, and every command waits for this search. */
const readdir = promisify(listFolder);

/**
 * Finds everything in a project that can make git start programs. Lists the contents of a folder before the folder
 * itself, so that the caller can rename both.
 */
export async function findGitSettings(root: string): Promise<GitSetting[]> {
  const found: GitSetting[] = [];
  const deep: Parameters<typeof search>[] = [];
  let openedFolder: { folder: Path; path: string } | undefined;
  const shortPath = (path: Path) =>
    openedFolder
      ? concatPath(openedFolder.path, Buffer.from(path).subarray(Buffer.byteLength(openedFolder.folder)))
      : path;

  async function search(folder: Path, area: 'project' | 'git' | 'in git'): Promise<void> {
    if (!openedFolder && Buffer.byteLength(folder) > LONG_PATH_BYTES) {
      deep.push([folder, area]);
      return;
    }
    const entries = await entriesOf(shortPath(folder));
    const hasHead = entries.some((entry) => !entry.isDirectory() && /^head$/i.test(String(entry.name)));
    // In the project, any folder with a `HEAD` file counts as a repository. Inside a `.git` folder, `HEAD` is not
    // enough: the folder of a remote's branches also has one, and may contain a branch called `config`.
    const isCompleteRepository =
      hasHead && ['refs', 'commondir'].some((name) => isThere(shortPath(concatPath(folder, '/', name))));
    const isInProject = area === 'project' && !isCompleteRepository;
    const isRepository = area === 'git' || isCompleteRepository || (isInProject && hasHead);
    const below: Promise<void>[] = [];
    for (const entry of entries) {
      const name = String(entry.name);
      const isGit = /^\.git$/i.test(name);
      const pathOf = () => concatPath(folder, '/', entry.name);
      const isNamedAsSetting = GIT_SETTINGS.includes(name.toLowerCase());
      // Links with these names count even outside a repository, because restoring an older version could later turn
      // their folder into one.
      const isRepositoryPart = () =>
        /^head$/i.test(name) || (isNamedAsSetting && !isFolder(shortPath(pathOf())));
      const isGitLink = entry.isSymbolicLink() && (!isInProject || isRepositoryPart());
      const isPlainFolder = entry.isDirectory() && /^config$/i.test(name); // git ignores a folder called `config`
      const isSetting = isRepository && isNamedAsSetting && !isPlainFolder;
      if (isSetting || isGitLink || (isGit && !entry.isDirectory())) {
        const path = pathOf();
        const target = targetOf(shortPath(path));
        found.push({ folder, name: entry.name, settingPath: String(path).slice(root.length + 1), target });
      }
      if (entry.isDirectory()) {
        const inside = isInProject || isSetting ? 'project' : 'in git';
        below.push(search(pathOf(), isGit ? 'git' : inside));
      }
    }
    await Promise.all(below);
  }

  await search(root, 'project');
  for (const [folder, area] of deep) {
    const descriptor = openDeep(folder);
    if (descriptor === undefined) continue;
    openedFolder = { folder, path: `/proc/self/fd/${descriptor}` };
    await search(folder, area).finally(() => closeSync(descriptor));
  }
  return found.sort((one, other) => other.settingPath.length - one.settingPath.length);
}

/** Returns the outermost `.git` folder in the path, or the path itself if it contains none. */
export function gitFolderOf(settingPath: string): string {
  const names = settingPath.split('/');
  const depth = names.findIndex((name) => name.toLowerCase() === '.git');
  return depth === -1 ? settingPath : names.slice(0, depth + 1).join('/');
}

/**
 * Whether a `.git` file, or the `commondir` of a worktree, leads to the surrounding repository, which is checked
 * anyway. Accepts only the path that git itself would write: in any other path, a command could insert a link later.
 */
export function leadsToEnclosingGit(root: string, settingPath: string, text: string): boolean {
  if (basename(settingPath) !== '.git') {
    return /(^|\/)\.git\/worktrees\/[^/]+\/commondir$/.test(settingPath) && text === '../..\n';
  }
  const asStored = text.replace(root.normalize(), () => root); // macOS may store Korean names in another Unicode form
  const [, gitFolder = ''] = /^gitdir: (.+)\n$/.exec(asStored) ?? [];
  const folder = join(root, dirname(settingPath));
  const target = resolve(folder, gitFolder);
  const [, parent] = /^((?:.+\/)?)\.git\/(?:modules|worktrees)\/./.exec(relative(root, target)) ?? [];
  const isDirect = gitFolder === target || gitFolder === relative(folder, target);
  const isEnclosing = parent !== undefined && `${relative(root, folder)}/`.startsWith(parent);
  return isDirect && isEnclosing && isReal(target);
}

function isReal(path: string): boolean {
  try {
    return realpathSync.native(path) === path;
  } catch {
    return false; // missing: a command could still create the path later
  }
}

/**
 * Makes a folder accessible to its owner. Git can use files in a folder that cannot be listed, so a command could hide
 * settings there.
 */
export function grantOwnerAccess(folder: Path): Path {
  chmodSync(folder, statSync(folder).mode | 0o700);
  return folder;
}

export function isThere(path: Path): boolean {
  try {
    return lstatSync(path) !== undefined;
  } catch {
    return false; // missing, or not accessible for git either
  }
}

export function concatPath(...parts: readonly Path[]): Path {
  const isText = parts.every((part) => typeof part === 'string');
  return isText ? parts.join('') : Buffer.concat(parts.map((part) => Buffer.from(part)));
}

function openDeep(folder: Path): number | undefined {
  try {
    return openSync(grantOwnerAccess(folder), 'r');
  } catch {
    return undefined; // missing, or not accessible for git either
  }
}

async function entriesOf(folder: Path): Promise<Dirent<Path>[]> {
  const named = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
  if (named?.every(({ name }) => !name.includes('\uFFFD'))) return named;
  try {
    return await readdir(grantOwnerAccess(folder), { withFileTypes: true, encoding: 'buffer' });
  } catch {
    return []; // missing, or not accessible for git either
  }
}

function targetOf(path: Path): string {
  try {
    return String(readlinkSync(path));
  } catch {
    return ''; // not a link
  }
}
