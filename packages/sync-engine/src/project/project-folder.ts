import { lstatSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { isMissing, isOwnPath, isWithin, resolveSafe } from './project-paths';

/** An open folder. Its paths keep leading to this folder, even if a program puts another folder in its place. */
export interface HeldFolder {
  /** Returns the path of an entry. Use it only in calls that do not follow links, because the entry may be a link. */
  pathOf(name: string): string;
  /** Opens a subfolder. Throws for anything else, including a link to a folder. */
  enter(name: string): HeldFolder;
  release(): void;
}

/** A project's folder. `hold` opens a folder, because a program may replace the folder with a link at any moment. */
export interface ProjectFolder {
  path: string;
  hold(path: string): HeldFolder;
}

/**
 * Calls `work` with a path whose folder is inside the project, even if a program swaps folders for links meanwhile.
 * The file itself may be a link, which `work` must not follow. Returns undefined if the file's folder does not exist.
 * Throws if `relPath` leads outside the project or into ".zolt".
 */
export function withSafePath<T>(
  project: ProjectFolder,
  relPath: string,
  work: (path: string, folder: HeldFolder) => T,
): T | undefined {
  const path = resolveSafe(project.path, relPath);
  if (path === null) throw new Error('invalid_local_path');
  const folder = holdFolderOf(project, path);
  try {
    return folder && work(folder.pathOf(basename(path)), folder);
  } finally {
    folder?.release();
  }
}

/**
 * Returns what exists at a path of the project. A path that cannot be checked counts as a file, so that it does not
 * look deleted. This includes all paths of a project that was moved away.
 */
export function findEntryKind(project: ProjectFolder, relPath: string): 'file' | 'folder' | undefined {
  if (resolveSafe(project.path, relPath) === null) return undefined;
  try {
    const found = withSafePath(project, relPath, (path) => lstatSync(path, { throwIfNoEntry: false }));
    return found && (found.isDirectory() ? 'folder' : 'file');
  } catch {
    return 'file';
  }
}

/**
 * Returns a subfolder as a project folder of its own, undefined if it does not exist. Resolves links in the path now
 * and follows no later ones. Throws if the path leads outside the project.
 */
export function subfolderOf(project: ProjectFolder, relPath: string): ProjectFolder | undefined {
  const realFolder = realFolderWithin(project.path, join(project.path, relPath));
  if (realFolder === undefined) return undefined;
  return { path: join(project.path, realFolder), hold: () => descend(project, realFolder) };
}

function holdFolderOf(project: ProjectFolder, path: string): HeldFolder | undefined {
  const wanted = relative(resolveSafe(project.path, '.') ?? '', dirname(path));
  try {
    return descend(project, wanted);
  } catch {
    const real = realFolderWithin(project.path, dirname(path)); // the path contains a link or does not exist
    return real === undefined ? undefined : descend(project, real);
  }
}

/** Opens a subfolder without following links below the project's folder. */
function descend({ path, hold }: ProjectFolder, relFolder: string): HeldFolder {
  if (relFolder === '..' || isOwnPath(relFolder)) throw new Error('invalid_local_path');
  let folder = hold(path);
  for (const name of relFolder.split(sep).filter(Boolean)) {
    const parent = folder;
    try {
      folder = parent.enter(name);
    } finally {
      parent.release();
    }
  }
  return folder;
}

/**
 * Returns the folder's real path relative to the project, undefined if there is no such folder. Throws if the folder is
 * outside the project.
 */
function realFolderWithin(project: string, folder: string): string | undefined {
  const realProject = realpathSync.native(project);
  try {
    const realFolder = realpathSync.native(folder);
    if (!statSync(realFolder).isDirectory()) return undefined;
    if (isWithin(realProject, realFolder)) return relative(realProject, realFolder);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
  throw new Error('invalid_local_path');
}
