import { lstatSync } from 'node:fs';
import { mkdir, realpath, rename } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import { LEGACY_SEGMENT_RE } from '@zolt/agent-runtime/accounts/projects-base';
import {
  getDefaultWorkspaceRoot,
  listLocalProjects,
  readWorkspaceMeta,
  renewSlug,
  unlinkFolder,
} from '@zolt/sync-engine/project/workspace-store';
import { moveAcrossDisks } from './move-across-disks';

export interface ImportPlan {
  src: string;
  dest: string;
  /** Whether the folder is already among the projects, so that nothing moves. */
  alreadyManaged: boolean;
}

/** The sandbox would read a path with these characters as a pattern. */
const PATTERN_CHARACTERS = /[[\]*?]/g;
/** Matches the names of account folders. */
const ACCOUNT_FOLDER = /^acct-/;

/** Returns the real folder if the student has chosen a link to it: moving only the link could break it. */
export async function followLinks(folder: string, root: string): Promise<string> {
  if (isUnderRoot(folder, root)) return folder;
  const target = await realpath(folder);
  const realRoot = await realPathOf(root); // the projects folder may not exist yet
  return isUnderRoot(target, realRoot) ? join(root, relative(realRoot, target)) : target;
}

/** Plans the move of a folder into `root`, under an unused name. */
export function planImport(folder: string, root: string): ImportPlan {
  const src = resolve(folder);
  if (isUnderRoot(src, root)) return { src, dest: src, alreadyManaged: true };
  const wanted = join(resolve(root), basename(src).replace(PATTERN_CHARACTERS, '-') || 'project');
  let dest = wanted;
  for (let number = 2; isTaken(dest); number += 1) dest = `${wanted}-${number}`;
  return { src, dest, alreadyManaged: false };
}

/** Throws if the folder contains the app or belongs to another account. */
export async function assertMayMove({ src }: ImportPlan, appFolders: readonly string[]): Promise<void> {
  for (const folder of appFolders) {
    if (isUnderRoot(await realPathOf(folder), src))
      throw failureError('folder_contains_app', 'folderHoldsApp');
  }
  const [owner = ''] = relative(await realPathOf(getDefaultWorkspaceRoot()), src).split(sep);
  if (ACCOUNT_FOLDER.test(owner) || LEGACY_SEGMENT_RE.test(owner)) {
    throw failureError('folder_of_another_account', 'folderOfAnother');
  }
}

function realPathOf(path: string): Promise<string> {
  return realpath(path).catch(() => path); // the path may not exist
}

/** Moves the folder as planned. If that fails, the original stays complete. */
export async function moveFolderIntoWorkspace({ src, dest, alreadyManaged }: ImportPlan): Promise<void> {
  if (alreadyManaged) return;
  // The home folder, for example. If the projects are on another disk, it would be copied there and deleted.
  if (isUnderRoot(dest, src)) throw failureError('folder_contains_projects', 'folderHoldsProjects');
  await mkdir(dirname(dest), { recursive: true });
  try {
    await rename(src, dest);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await moveAcrossDisks(src, dest);
  }
}

/** Keeps an imported folder linked to its project, unless another folder is already linked to that project. */
export async function updateProjectLink({ dest }: ImportPlan): Promise<void> {
  const id = (await readWorkspaceMeta(dest))?.projectId;
  if (id === undefined) return;
  const others = (await listLocalProjects(dirname(dest))).filter(({ folderPath }) => folderPath !== dest);
  const isTaken = others.some(({ meta }) => meta?.projectId === id);
  await (isTaken ? unlinkFolder(dest) : renewSlug(dest));
}

export function isUnderRoot(path: string, root: string): boolean {
  const base = resolve(root);
  const target = resolve(path);
  return target === base || target.startsWith(base.endsWith(sep) ? base : base + sep);
}

/** Whether the name is in use, even by a broken link. */
const isTaken = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;
