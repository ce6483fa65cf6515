import { chmodSync, type Dirent, readdir as listFolder, lstatSync, readlinkSync, statSync } from 'node:fs';
import { promisify } from 'node:util';
import { GIT_SETTINGS } from '../portable/workspace-policy';

/** Something in a project that git obeys. It can start programs. */
export interface GitSetting {
  folder: Path;
  name: string;
  /** Its path in the project, as text. */
  place: string;
  /** Where it leads, if it is a link. */
  target: string;
}

/** Bytes where a folder on the way has a name that is no valid text: a command can make such. */
export type Path = string | Buffer;

/** The names of the folders to search. Elsewhere in a `.git`, branches may be named like settings. */
const EVERY = /^/;
const OF_GIT = /^(modules|worktrees)$/i;
const OF_MODULES = /^(?!(logs|objects|refs)$)/i;

const readdir = promisify(listFolder);

/** A repository is each `.git`, and each other folder with a file HEAD. A `.git` that is no folder leads to one. */
export async function findGitSettings(root: string): Promise<GitSetting[]> {
  const found: GitSetting[] = [];

  function add(folder: Path, name: string): void {
    const path = inFolder(folder, name);
    found.push({ folder, name, place: String(path).slice(root.length + 1), target: targetOf(path) });
  }

  async function search(folder: Path, searched: RegExp): Promise<void> {
    const named = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
    const isText = named?.every(({ name }) => !name.includes('\uFFFD'));
    let isRepository = searched === OF_GIT;
    const below: Promise<void>[] = [];
    for (const entry of named && isText ? named : await listBytes(folder)) {
      const name = String(entry.name);
      const isGit = /^\.git$/i.test(name);
      if (!entry.isDirectory()) {
        if (isGit) add(folder, name);
        isRepository ||= /^head$/i.test(name);
      } else if (searched.test(name)) {
        const ofModules = searched === OF_GIT ? OF_MODULES : searched;
        below.push(search(inFolder(folder, entry.name), isGit ? OF_GIT : ofModules));
      }
    }
    if (isRepository) {
      for (const name of GIT_SETTINGS) if (isThere(inFolder(folder, name))) add(folder, name);
    }
    await Promise.all(below);
  }

  await search(root, EVERY);
  return found;
}

/** The `.git` of the project to which the setting belongs; otherwise the setting itself. */
export function gitFolderOf(place: string): string {
  const names = place.split('/');
  const depth = names.findIndex((name) => name.toLowerCase() === '.git');
  return depth === -1 ? place : names.slice(0, depth + 1).join('/');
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

async function listBytes(folder: Path): Promise<Dirent<Path>[]> {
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

function inFolder(folder: Path, name: Path): Path {
  if (typeof folder === 'string' && typeof name === 'string') return `${folder}/${name}`;
  return Buffer.concat([folder, '/', name].map((part) => Buffer.from(part)));
}
