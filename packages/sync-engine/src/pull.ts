import { readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sameRemoteVersion } from './classification';
import { filesEqual } from './delta';
import type { CapturedFile } from './folder-capture';
import { scanFolder } from './folder-scan';
import { findClashes } from './name-clashes';
import { foldName, matchNames } from './name-matching';
import { QarnApiError } from './platform-client';
import type { RemoteFile } from './platform-records';
import {
  fetchContent,
  listRemoteFiles,
  type ProjectJob,
  requireMeta,
  writeContent,
  writeRemoteToDisk,
} from './project-job';
import { isAbsent, isOwnPath, OWN_FOLDER } from './project-paths';
import { deleteLocalFile, removeLeftovers } from './project-writes';
import {
  type ManifestEntry,
  readBaseManifest,
  type WorkspaceMeta,
  writeBaseManifest,
  writeWorkspaceMeta,
} from './workspace-store';

/** Why the platform's files come down. A restore has also removed files there. */
type PullCause = 'pull' | 'restore';

/** Writes every file of the platform into the folder. Files that only the folder has stay. */
export async function pullFolder(job: ProjectJob): Promise<void> {
  const { folder } = job;
  const meta = await notePullBegun(job);
  const { manifestVersion } = await readBaseManifest(folder);
  const remotes = await listRemoteFiles(job);
  await removeLeftovers(folder);

  const localPaths = await listLocalPaths(job);
  const remotePaths = remotes.map(({ path }) => path);
  const places = invert(await matchNames(localPaths, remotePaths));
  const entries = new Map<string, ManifestEntry>();
  const written = new Map<string, string>();
  // What makes room for a file takes another name, which must not be one that is written over later.
  const clashes = findClashes(localPaths);
  const inOrder = [
    ...remotes.filter(({ path }) => !clashes(path)),
    ...remotes.filter(({ path }) => clashes(path)),
  ];
  for (const remote of inOrder) {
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
  await notePullEnded(folder);
}

/**
 * Brings what a pull that broke off did not get to. Without it the missing files would look deleted here, and
 * those that a restore removed would go up again. Nothing that was edited since is replaced or removed.
 */
export async function finishPull(job: ProjectJob): Promise<void> {
  const { folder, reader } = job;
  const cause = await findUnfinishedPull(folder);
  if (cause === undefined) return;
  await requireMeta(job);
  const [remotes, { files }] = await Promise.all([listRemoteFiles(job), reader.capture()]);
  const manifest = await reader.readLastSync();
  const matches = await matchNames(
    files.map(({ relPath }) => relPath),
    remotes.map(({ path }) => path),
  );
  const fileByPath = new Map(files.map((file) => [matches.get(file.relPath), file]));

  const entries = new Map(Object.entries(manifest.files));
  for (const remote of remotes) {
    const base = entries.get(remote.path);
    if (base && sameRemoteVersion(base.remoteUpdatedAt, remote.updatedAt)) continue;
    const hash = await takeUnlessEdited(job, remote, fileByPath.get(remote.path), base).catch((error) => {
      if (error instanceof QarnApiError && error.status === 0) throw error;
      return undefined; // a file that cannot be had must not keep the folder's own changes from the platform
    });
    if (hash !== undefined) entries.set(remote.path, { hash, remoteUpdatedAt: remote.updatedAt });
  }
  // A platform that lists nothing at all is not believed.
  if (cause === 'restore' && remotes.length > 0) {
    const gone = files.filter(({ relPath }) => !matches.has(relPath));
    for (const file of gone) {
      if (file.hash !== manifest.files[file.relPath]?.hash || !(await reader.readUnchanged(file))) continue;
      await deleteLocalFile(folder, file.relPath);
      entries.delete(file.relPath);
    }
  }
  await writeBaseManifest(folder, { ...manifest, files: Object.fromEntries(entries) });
  await notePullEnded(folder);
}

/** Files that are gone from the platform, however this disk spells them. */
export async function removeFiles(job: ProjectJob, platformPaths: readonly string[]): Promise<void> {
  const places = invert(await matchNames(await listLocalPaths(job), platformPaths));
  for (const path of platformPaths) {
    if (!isOwnPath(path)) await deleteLocalFile(job.folder, places.get(path) ?? path);
  }
}

/** For what replaces all files anyway, but would not remove any that a restore before it removed. */
export async function finishRestore(job: ProjectJob): Promise<void> {
  if ((await findUnfinishedPull(job.folder)) === 'restore') await finishPull(job);
}

/** Gives the hash of the file when both sides agree on it afterwards. */
async function takeUnlessEdited(
  job: ProjectJob,
  remote: RemoteFile,
  file?: CapturedFile,
  base?: ManifestEntry,
): Promise<string | undefined> {
  if (file && file.hash !== base?.hash) {
    const local = await job.reader.readUnchanged(file);
    return local && filesEqual(local, remote) ? file.hash : undefined; // the pull had got to this one
  }
  const bytes = await fetchContent(job, remote);
  const relPath = file?.relPath ?? remote.path;
  const isFree = file ? await job.reader.readUnchanged(file) : await isAbsent(job.folder, relPath);
  return bytes && isFree ? writeContent(job, relPath, bytes) : undefined;
}

/** The note stays in the project's folder until a pull has ended well. */
export async function notePullBegun(job: ProjectJob, cause: PullCause = 'pull'): Promise<WorkspaceMeta> {
  const meta = await requireMeta(job);
  await writeFile(unfinishedPullPath(job.folder), cause);
  return meta;
}

function notePullEnded(folder: string): Promise<void> {
  return rm(unfinishedPullPath(folder), { force: true });
}

async function findUnfinishedPull(folder: string): Promise<PullCause | undefined> {
  const cause = await readFile(unfinishedPullPath(folder), 'utf8').catch(() => undefined);
  return cause as PullCause | undefined;
}

function unfinishedPullPath(folder: string): string {
  return join(folder, OWN_FOLDER, 'unfinished-pull');
}

async function listLocalPaths({ folder, ignorer }: ProjectJob): Promise<string[]> {
  return (await scanFolder(folder, ignorer)).map(({ relPath }) => relPath);
}

function invert(matches: ReadonlyMap<string, string>): Map<string, string> {
  return new Map([...matches].map(([relPath, path]) => [path, relPath]));
}

async function isSameFile(folder: string, one: string | undefined, other: string): Promise<boolean> {
  if (one === undefined) return false;
  const [a, b] = await Promise.all(
    [one, other].map((relPath) => stat(join(folder, relPath)).catch(() => undefined)),
  );
  return a !== undefined && b !== undefined && a.ino === b.ino && a.dev === b.dev;
}
