import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { OWN_FOLDER } from './project/project-paths';
import { hasWorkspaceMeta } from './project/workspace-store';

/**
 * Files that the app itself has put elsewhere since the last push. Their old places on the platform may go without a
 * question, for the student has deleted nothing.
 */
export interface MovedFiles {
  /** Where a file of this path was put. */
  placeOf(path: string): string | undefined;
  /** Drops the notes of all files but these. */
  forgetAllBut(paths: ReadonlySet<string>): Promise<void>;
}

/** A project that the platform knows nothing of needs no note. */
export async function noteMovedFile(project: string, from: string, to: string): Promise<void> {
  if (!hasWorkspaceMeta(project)) return;
  const notes = notesOf(project);
  await mkdir(notes, { recursive: true });
  await writeFile(join(notes, encodeURIComponent(from)), to);
}

export async function openMovedFiles(project: string): Promise<MovedFiles> {
  const notes = notesOf(project);
  const places = new Map<string, string>();
  for (const name of await readdir(notes).catch(() => [])) {
    places.set(name, await readFile(join(notes, name), 'utf8').catch(() => ''));
  }
  return {
    placeOf: (path) => places.get(encodeURIComponent(path)),
    async forgetAllBut(paths) {
      const kept = new Set([...paths].map(encodeURIComponent));
      for (const name of places.keys()) if (!kept.has(name)) await rm(join(notes, name), { force: true });
    },
  };
}

function notesOf(project: string): string {
  return join(project, OWN_FOLDER, 'moved-files');
}
