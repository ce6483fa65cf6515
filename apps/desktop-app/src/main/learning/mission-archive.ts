import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { projectFiles } from '@zolt/agent-runtime/project/project-files';
import { MAX_IMPORT_FILE_BYTES, saveUnderFreeName } from '@zolt/agent-runtime/project/workspace-files';
import type { ArchiveResult } from '@zolt/agent-runtime/protocol/learning';
import { HISTORY_DIR } from '@zolt/agent-runtime/tools/portable/workspace-policy';
import { noteMovedFile } from '@zolt/sync-engine/moved-files';
import { ASSET_ID_PATTERN } from './starters/starters';

export interface ArchiveRequest {
  workspaceRoot: string;
  /** Name of the new folder in ".history". */
  folder: unknown;
  /** Names of files at the top of the project. */
  files: unknown;
}

export const MAX_FILES = 32;

const FILE_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;

/**
 * Moves the results of an earlier mission to ".history", so that the next mission starts without them. Does this only
 * once per `folder`, even if there was nothing to move: later files are new work.
 */
export async function archiveMissionFiles({
  workspaceRoot,
  folder,
  files,
}: ArchiveRequest): Promise<ArchiveResult> {
  if (typeof folder !== 'string' || !ASSET_ID_PATTERN.test(folder)) throw new Error('bad_folder');
  if (!isFileList(files) || files.length === 0) throw new Error('bad_files');

  const archive = join(workspaceRoot, HISTORY_DIR, folder);
  if (exists(archive)) return { status: 'already' };
  const project = projectFiles(workspaceRoot, () => false);
  const unfinished = `${archive}.part`; // if the app is killed, the next call continues with this folder
  const isMoved = (name: string) => exists(join(unfinished, name));
  for (const name of files) {
    const file = join(workspaceRoot, name);
    if (exists(file) && !isMoved(name)) await project.move(file, join(unfinished, name));
  }
  const moved = files.filter(isMoved);
  if (moved.length > 0) {
    for (const name of moved) await noteMovedFile(workspaceRoot, name, `${HISTORY_DIR}/${folder}/${name}`);
    await project.move(unfinished, archive);
    return { status: 'archived', files: moved };
  }
  // Sync skips empty folders: without this file, another computer would archive new work.
  await project.create(join(archive, '.keep'), '');
  return { status: 'nothing' };
}

/** Copies files that a repeated mission may overwrite. Returns the names of the copies. */
export async function copyEarlierWork(workspaceRoot: string, files: unknown): Promise<string[]> {
  if (!isFileList(files)) throw new Error('bad_files');
  const project = projectFiles(workspaceRoot, () => false);
  const copies: string[] = [];
  for (const name of files) {
    const file = join(workspaceRoot, name);
    if (!exists(file)) continue;
    const bytes = await project.read(file, MAX_IMPORT_FILE_BYTES);
    copies.push(await saveUnderFreeName(workspaceRoot, `earlier-${name}`, bytes));
  }
  return copies;
}

function isFileList(value: unknown): value is string[] {
  return (
    Array.isArray(value) &&
    value.length <= MAX_FILES &&
    value.every((name) => typeof name === 'string' && FILE_PATTERN.test(name))
  );
}

function exists(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}
