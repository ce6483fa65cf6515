import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { OWN_FOLDER } from './project/project-paths';
import { hasWorkspaceMeta } from './project/workspace-store';

/**
 * Files that the app itself has moved since the last push. Their old paths can be deleted from the platform without a
 * question, because the student has deleted nothing.
 */
export interface MovedFiles {
  /** Returns the new path of a moved file. */
  placeOf(path: string): string | undefined;
  /** Forgets all moves except those from these old paths. */
  forgetAllBut(paths: ReadonlySet<string>): Promise<void>;
}

/** Records a move for the next push. Does nothing if the folder belongs to no platform project. */
export async function noteMovedFile(project: string, from: string, to: string): Promise<void> {
  if (!hasWorkspaceMeta(project)) return;
  const notes = notesOf(project);
  await mkdir(notes, { recursive: true });
  await writeFile(join(notes, encodeURIComponent(from)), to);
}

export async function openMovedFiles(project: string): Promise<MovedFiles> {
  const notes = notesOf(project);
  const newPaths = new Map<string, string>();
  for (const name of await readdir(notes).catch(() => [])) {
    newPaths.set(name, await readFile(join(notes, name), 'utf8').catch(() => ''));
  }
  return {
    placeOf: (path) => newPaths.get(encodeURIComponent(path)),
    async forgetAllBut(paths) {
      const kept = new Set([...paths].map(encodeURIComponent));
      for (const name of newPaths.keys()) if (!kept.has(name)) await rm(join(notes, name), { force: true });
    },
  };
}

function notesOf(project: string): string {
  return join(project, OWN_FOLDER, 'moved-files');
}
