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
 * Something in a project that git obeys, so that it can start programs. A link in a repository is one, too: git writes
 * names and messages through it, and the file at its other end may be a script.
 */
export interface GitSetting {
  folder: Path;
  name: Path;
  /** Its path in the project, as text. */
  place: string;
  /** Where it leads, if it is a link. */
  target: string;
}

/** Bytes where a name on the way is no valid text: a command can make such. */
export type Path = string | Buffer;

/** The system, and so the sandbox, takes no path of more than 4096 bytes. A command, and git, get further step by step. */
export const LONG_PATH_BYTES = 3000;

/** Quicker than its namesake in node:fs/promises, and every command waits for it. */
const readdir = promisify(listFolder);

/**
 * A repository is each `.git`, and each other folder with a file HEAD; a `.git` that is no folder leads to one. Inside a
 * `.git` a file HEAD is not enough: one stands beside the branches, too, and they may be named like settings. What lies in
 * a folder comes before the folder, so that all can be renamed.
 */
export async function findGitSettings(root: string): Promise<GitSetting[]> {
  const found: GitSetting[] = [];
  const deep: Parameters<typeof search>[] = [];
  let held: { folder: Path; way: string } | undefined;
  const wayTo = (path: Path) =>
    held ? joined(held.way, Buffer.from(path).subarray(Buffer.byteLength(held.folder))) : path;

  async function search(folder: Path, place: 'project' | 'git' | 'in git'): Promise<void> {
    if (!held && Buffer.byteLength(folder) > LONG_PATH_BYTES) {
      deep.push([folder, place]);
      return;
    }
    const entries = await entriesOf(wayTo(folder));
    const hasHead = entries.some((entry) => !entry.isDirectory() && /^head$/i.test(String(entry.name)));
    const isWhole =
      hasHead && ['refs', 'commondir'].some((name) => isThere(wayTo(joined(folder, '/', name))));
    const isInProject = place === 'project' && !isWhole;
    const isRepository = place === 'git' || isWhole || (isInProject && hasHead);
    const below: Promise<void>[] = [];
    for (const entry of entries) {
      const name = String(entry.name);
      const isGit = /^\.git$/i.test(name);
      const pathOf = () => joined(folder, '/', entry.name);
      const isNamedAsSetting = GIT_SETTINGS.includes(name.toLowerCase());
      // Versions leave out links: going back to one would complete a repository around such a part of it.
      const isPart = () => /^head$/i.test(name) || (isNamedAsSetting && !isFolder(wayTo(pathOf())));
      const isObeyedLink = entry.isSymbolicLink() && (!isInProject || isPart());
      const isPlainFolder = entry.isDirectory() && /^config$/i.test(name); // git reads only a file
      const isSetting = isRepository && isNamedAsSetting && !isPlainFolder;
      if (isSetting || isObeyedLink || (isGit && !entry.isDirectory())) {
        const path = pathOf();
        const target = targetOf(wayTo(path));
        found.push({ folder, name: entry.name, place: String(path).slice(root.length + 1), target });
      }
      if (entry.isDirectory()) {
        const inside = isInProject || isSetting ? 'project' : 'in git';
        below.push(search(pathOf(), isGit ? 'git' : inside));
      }
    }
    await Promise.all(below);
  }

  await search(root, 'project');
  for (const [folder, place] of deep) {
    const descriptor = openDeep(folder);
    if (descriptor === undefined) continue;
    held = { folder, way: `/proc/self/fd/${descriptor}` };
    await search(folder, place).finally(() => closeSync(descriptor));
  }
  return found.sort((one, other) => other.place.length - one.place.length);
}

/** The `.git` of the project to which the setting belongs; otherwise the setting itself. */
export function gitFolderOf(place: string): string {
  const names = place.split('/');
  const depth = names.findIndex((name) => name.toLowerCase() === '.git');
  return depth === -1 ? place : names.slice(0, depth + 1).join('/');
}

/**
 * Whether a submodule or a worktree is led by this text to the `.git` around it, where all is looked at. It has to name
 * the way as git does, and through no link: on a detour, somebody could put one later.
 */
export function leadsBackInside(root: string, place: string, text: string): boolean {
  if (basename(place) !== '.git') {
    return /(^|\/)\.git\/worktrees\/[^/]+\/commondir$/.test(place) && text === '../..\n';
  }
  const asStored = text.replace(root.normalize(), () => root); // a Mac writes Korean names in two forms
  const [, way = ''] = /^gitdir: (.+)\n$/.exec(asStored) ?? [];
  const folder = join(root, dirname(place));
  const target = resolve(folder, way);
  const [, around] = /^((?:.+\/)?)\.git\/(?:modules|worktrees)\/./.exec(relative(root, target)) ?? [];
  const isDirect = way === target || way === relative(folder, target);
  const isAround = around !== undefined && `${relative(root, folder)}/`.startsWith(around);
  return isDirect && isAround && isReal(target);
}

function isReal(path: string): boolean {
  try {
    return realpathSync.native(path) === path;
  } catch {
    return false; // a link may lead to what somebody makes later
  }
}

/** Gives us the rights that git may do without: it finds its way through a folder that nobody can list. */
export function openToUs(folder: Path): Path {
  chmodSync(folder, statSync(folder).mode | 0o700);
  return folder;
}

export function isThere(path: Path): boolean {
  try {
    return lstatSync(path) !== undefined;
  } catch {
    return false; // or out of reach, for git too
  }
}

export function joined(...parts: readonly Path[]): Path {
  const isText = parts.every((part) => typeof part === 'string');
  return isText ? parts.join('') : Buffer.concat(parts.map((part) => Buffer.from(part)));
}

function openDeep(folder: Path): number | undefined {
  try {
    return openSync(openToUs(folder), 'r');
  } catch {
    return undefined; // missing, or nobody can work there either
  }
}

async function entriesOf(folder: Path): Promise<Dirent<Path>[]> {
  const named = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
  if (named?.every(({ name }) => !name.includes('\uFFFD'))) return named;
  try {
    return await readdir(openToUs(folder), { withFileTypes: true, encoding: 'buffer' });
  } catch {
    return []; // missing, or nobody can work there either
  }
}

function targetOf(path: Path): string {
  try {
    return String(readlinkSync(path));
  } catch {
    return ''; // it is no link
  }
}
