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
  /** The folder lies among the projects already: nothing moves. */
  alreadyManaged: boolean;
}

/** The sandbox reads a path that holds one as a pattern. */
const PATTERN_SIGNS = /[[\]*?]/g;
/** Among the folders of all who use the app on this computer. */
const ACCOUNT_FOLDER = /^acct-/;

/** The folder itself where the student has chosen a link to it: a link that moves alone may lead nowhere. */
export async function followLinks(folder: string, root: string): Promise<string> {
  if (isUnderRoot(folder, root)) return folder;
  const target = await realpath(folder);
  const realRoot = await realPathOf(root); // the move makes it when it is missing
  return isUnderRoot(target, realRoot) ? join(root, relative(realRoot, target)) : target;
}

/** Where a folder from anywhere goes among the projects in `root`, under a name that is free. */
export function planImport(folder: string, root: string): ImportPlan {
  const src = resolve(folder);
  if (isUnderRoot(src, root)) return { src, dest: src, alreadyManaged: true };
  const wanted = join(resolve(root), basename(src).replace(PATTERN_SIGNS, '-') || 'project');
  let dest = wanted;
  for (let number = 2; isTaken(dest); number += 1) dest = `${wanted}-${number}`;
  return { src, dest, alreadyManaged: false };
}

/** Fails for a folder that others need where it is. */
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
  return realpath(path).catch(() => path); // what is missing cannot be held either
}

/** Moves the folder as planned. When that fails, it is still whole where it was. */
export async function moveFolderIntoWorkspace({ src, dest, alreadyManaged }: ImportPlan): Promise<void> {
  if (alreadyManaged) return;
  // Somebody's home folder, for one: where its projects lie on another disk, it would be copied and deleted.
  if (isUnderRoot(dest, src)) throw failureError('folder_contains_projects', 'folderHoldsProjects');
  await mkdir(dirname(dest), { recursive: true });
  try {
    await rename(src, dest);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await moveAcrossDisks(src, dest);
  }
}

/** What was moved in goes on with its project, unless another folder has that already. */
export async function settleNotes({ dest }: ImportPlan): Promise<void> {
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

/** A link that leads nowhere takes the name, too. */
const isTaken = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;
