import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { scanFolder } from './folder-scan';
import { foldName, matchNames } from './name-matching';
import { listRemoteFiles, type ProjectJob, requireMeta, writeRemoteToDisk } from './project-job';
import { removeLeftovers } from './project-writes';
import {
  type ManifestEntry,
  readBaseManifest,
  writeBaseManifest,
  writeWorkspaceMeta,
} from './workspace-store';

/** Writes every file of the platform into the folder. Files that only the folder has stay. */
export async function pullFolder(job: ProjectJob): Promise<void> {
  const { folder, ignorer } = job;
  const meta = await requireMeta(job);
  const { manifestVersion } = await readBaseManifest(folder);
  const remotes = await listRemoteFiles(job);
  await removeLeftovers(folder);

  const localPaths = (await scanFolder(folder, ignorer)).map(({ relPath }) => relPath);
  const matches = matchNames(
    localPaths,
    remotes.map(({ path }) => path),
  );
  const places = new Map([...matches].map(([relPath, path]) => [path, relPath]));
  const entries = new Map<string, ManifestEntry>();
  const written = new Map<string, string>();
  for (const remote of remotes) {
    const relPath = places.get(remote.path) ?? remote.path;
    const name = foldName(relPath);
    // On this disk two records may be one file; the second must not end up in the first.
    if (await isSameFile(folder, written.get(name), relPath)) continue;
    const hash = await writeRemoteToDisk(job, remote, relPath);
    if (hash === undefined) continue;
    written.set(name, relPath);
    entries.set(remote.path, { hash, remoteUpdatedAt: remote.updatedAt });
  }
  await writeBaseManifest(folder, { manifestVersion, files: Object.fromEntries(entries) });
  await writeWorkspaceMeta(folder, { ...meta, lastPulledAt: new Date().toISOString() });
}

async function isSameFile(folder: string, one: string | undefined, other: string): Promise<boolean> {
  if (one === undefined) return false;
  const [a, b] = await Promise.all(
    [one, other].map((relPath) => stat(join(folder, relPath)).catch(() => undefined)),
  );
  return a !== undefined && b !== undefined && a.ino === b.ino && a.dev === b.dev;
}
