import { lstatSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { isMissing, isOwnPath, isWithin, resolveSafe } from './project-paths';

/** A folder held open: what is done by its paths happens in this very folder, whatever takes its place meanwhile. */
export interface HeldFolder {
  /** For calls that follow no link standing there. */
  pathOf(name: string): string;
  /** Holds one of its folders. Fails for anything else, also for a link to a folder. */
  enter(name: string): HeldFolder;
  release(): void;
}

/** A program that runs in a project can swap its files and folders for links at any moment. */
export interface ProjectFolder {
  path: string;
  hold(path: string): HeldFolder;
}

/**
 * Gives `work` a path that leads to this file of the project and nowhere else, and does nothing when not even the
 * file's folder exists. Fails for a place outside the project or in ".zolt", whatever links the project holds.
 */
export function atPlace<T>(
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
 * Nothing stands outside the project. A file may stand where nobody can look, and anywhere when the project itself is
 * gone: it was moved, say.
 */
export function findStanding(project: ProjectFolder, relPath: string): 'file' | 'folder' | undefined {
  if (resolveSafe(project.path, relPath) === null) return undefined;
  try {
    const found = atPlace(project, relPath, (path) => lstatSync(path, { throwIfNoEntry: false }));
    return found && (found.isDirectory() ? 'folder' : 'file');
  } catch {
    return 'file';
  }
}

/**
 * A folder of the project as one of its own, undefined when there is none. Links may lead to it now; afterwards none is
 * followed. Fails for a place outside the project.
 */
export function subfolderOf(project: ProjectFolder, relPath: string): ProjectFolder | undefined {
  const place = realFolderWithin(project.path, join(project.path, relPath));
  if (place === undefined) return undefined;
  return { path: join(project.path, place), hold: () => descend(project, place) };
}

function holdFolderOf(project: ProjectFolder, path: string): HeldFolder | undefined {
  const wanted = relative(resolveSafe(project.path, '.') ?? '', dirname(path));
  try {
    return descend(project, wanted);
  } catch {
    const real = realFolderWithin(project.path, dirname(path)); // a link stands on the way, or nothing
    return real === undefined ? undefined : descend(project, real);
  }
}

/** Follows no link below the project's folder itself. */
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

/** The folder's real path in the project, undefined when there is none. Fails when it lies elsewhere. */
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
