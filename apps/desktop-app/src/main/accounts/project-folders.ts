import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, sep } from 'node:path';
import { getDefaultWorkspaceRoot, listLocalProjects } from '@zolt/sync-engine/project/workspace-store';

/** Returns the folder for work outside any project. */
export function freeRootPath(projectsBase: string | undefined): string {
  return join(projectsBase ?? getDefaultWorkspaceRoot(), 'default');
}

/** Lists all local project folders, including those that the platform does not know. */
export async function listProjectFolders(projectsBase: string): Promise<string[]> {
  const folders = (await listLocalProjects(projectsBase)).map(({ folderPath }) => folderPath);
  return folders.filter((folder) => folder !== freeRootPath(projectsBase));
}

export function tildeify(path: string): string {
  const home = homedir();
  return path === home || path.startsWith(home + sep) ? `~${path.slice(home.length)}` : path;
}

/** Whether the project looks unused: it has at most one visible file or folder. */
export async function isFreshProject(folder: string): Promise<boolean> {
  try {
    const names = await readdir(folder);
    return names.filter((name) => !name.startsWith('.')).length <= 1;
  } catch {
    return false;
  }
}
