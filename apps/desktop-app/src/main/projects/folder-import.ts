import { existsSync } from 'node:fs';
import { cp, mkdir, rename, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';

export interface ImportPlan {
  src: string;
  dest: string;
  /** The folder lies among the projects already: nothing moves. */
  alreadyManaged: boolean;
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
    await rm(src, { recursive: true });
  }
}

export function isUnderRoot(path: string, root: string): boolean {
  const base = resolve(root);
  const target = resolve(path);
  return target === base || target.startsWith(base.endsWith(sep) ? base : base + sep);
}

async function copyFolder(src: string, dest: string): Promise<void> {
  try {
    await cp(src, dest, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
  } catch (error) {
    await rm(dest, { recursive: true, force: true }); // half a project would look like a whole one
    throw error;
  }
}
