import { existsSync } from 'node:fs';
import { cp, mkdir, realpath, rename, rm } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { OWN_FOLDER } from '@zolt/sync-engine/project/project-paths';
import {
  listLocalProjects,
  readWorkspaceMeta,
  renewSlug,
  unlinkFolder,
} from '@zolt/sync-engine/project/workspace-store';

export interface ImportPlan {
  src: string;
  dest: string;
  /** The folder lies among the projects already: nothing moves. */
  alreadyManaged: boolean;
}

/** The folder itself where the student has chosen a link to it: a link that moves alone may lead nowhere. */
export async function followLinks(folder: string, root: string): Promise<string> {
  if (isUnderRoot(folder, root)) return folder;
  const target = await realpath(folder);
  const realRoot = await realpath(root).catch(() => root); // the move makes it when it is missing
  return isUnderRoot(target, realRoot) ? join(root, relative(realRoot, target)) : target;
}

/** Where a folder from anywhere goes among the projects in `root`, under a name that is free. */
export function planImport(folder: string, root: string): ImportPlan {
  const src = resolve(folder);
  if (isUnderRoot(src, root)) return { src, dest: src, alreadyManaged: true };
  const wanted = join(resolve(root), basename(src) || 'project');
  let dest = wanted;
  for (let number = 2; existsSync(dest); number += 1) dest = `${wanted}-${number}`;
  return { src, dest, alreadyManaged: false };
}

/** Moves the folder as planned. When that fails, it is still whole where it was. */
export async function moveFolderIntoWorkspace({ src, dest, alreadyManaged }: ImportPlan): Promise<void> {
  if (alreadyManaged) return;
  // Somebody's home folder, for one: where its projects lie on another disk, it would be copied and deleted.
  if (isUnderRoot(dest, src)) throw new Error('folder_contains_projects');
  await mkdir(dirname(dest), { recursive: true });
  try {
    await rename(src, dest);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await copyFolder(src, dest);
    await rm(src, { recursive: true }).catch((error) => {
      console.warn('[ZOLT] what was copied into the projects also stays where it was:', error);
    });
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

/** The notes on its project go last: half a copy that a crash leaves must not sync away what it lacks. */
async function copyFolder(src: string, dest: string): Promise<void> {
  const options = { recursive: true, preserveTimestamps: true, verbatimSymlinks: true };
  const notes = join(src, OWN_FOLDER);
  try {
    await cp(src, dest, { ...options, filter: (path) => path !== notes });
    if (existsSync(notes)) await cp(notes, join(dest, OWN_FOLDER), options);
  } catch (error) {
    await rm(dest, { recursive: true, force: true }); // half a project would look like a whole one
    throw error;
  }
}
