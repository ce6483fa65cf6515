import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { classifyForPull, sameRemoteVersion } from './comparison/classification';
import { findClashes } from './comparison/name-clashes';
import { foldName, isOneFile, matchNames, spellingOf } from './comparison/name-matching';
import { QarnApiError } from './platform/platform-client';
import type { FileVersionRecord, RemoteFile } from './platform/platform-records';
import type { CapturedFile, CapturedFiles } from './project/folder-capture';
import { hashPieces, openFile } from './project/project-files';
import { isOwnPath, OWN_FOLDER } from './project/project-paths';
import { deleteLocalFile, removeLeftovers } from './project/project-writes';
import {
  type BaseManifest,
  type ManifestEntry,
  readBaseManifest,
  readWayBack,
  type WorkspaceMeta,
  writeBaseManifest,
  writeWorkspaceMeta,
} from './project/workspace-store';
import {
  hasContent,
  hashRemote,
  listRemoteFiles,
  type ProjectJob,
  requireMeta,
  takeRemote,
} from './project-job';
import { settleWayBack } from './way-back';

/** Why the platform's files come down. A restore has also removed files there. */
type PullCause = 'pull' | 'restore';

/** A look at the folder from before a pull. */
export interface FilesBefore extends CapturedFiles {
  /** The platform's paths of files that it takes into no version: they stay as they are. */
  refused?: readonly string[];
  /** The one that shows these files. */
  version?: Pick<FileVersionRecord, 'id' | 'createdAt'> | null;
}

type FoundHere = Pick<CapturedFile, 'relPath' | 'stamp' | 'hash'>;

interface BothSides {
  files: readonly CapturedFile[];
  /** Those that the platform has, by its paths. */
  localFiles: ReadonlyMap<string | undefined, CapturedFile>;
  remotes: readonly RemoteFile[];
  lastSync: BaseManifest;
}

/**
 * Writes every file of the platform into the folder. Files that only the folder has stay, and so does what somebody
 * has written since the folder was captured, or what no version could bring back. With `sparesEdits`, what was edited
 * or deleted here since the last sync stays, too.
 */
export async function pullFolder(
  job: ProjectJob,
  before?: FilesBefore,
  { sparesEdits = false } = {},
): Promise<void> {
  const { folder, reader } = job;
  const { files, refused }: FilesBefore = before ?? (await reader.capture());
  const cause = await findUnfinishedPull(job);
  const meta = await notePullBegun(job, cause);
  const sides = await readBothSides(job, { files });
  await removeLeftovers(folder.path);
  if (cause === 'restore') await removeGone(job, sides);

  const { localFiles, remotes, lastSync } = sides;
  const entries = new Map<string, ManifestEntry | undefined>();
  const written = new Map<string, string>();
  // What makes room for a file takes another name, which must not be one that is written over later.
  const clashes = findClashes(files.map(({ relPath }) => relPath));
  const inOrder = [
    ...remotes.filter(({ path }) => !clashes(path)),
    ...remotes.filter(({ path }) => clashes(path)),
  ];
  for (const remote of inOrder) {
    const { path, updatedAt } = remote;
    const file = localFiles.get(path) ?? (await findIgnored(job, path));
    const relPath = file?.relPath ?? path;
    const name = foldName(relPath);
    const namesake = written.get(name);
    // On this disk two records may be one file; the second must not end up in the first.
    if (namesake !== undefined && isOneFile(folder, namesake, relPath)) continue;
    if (!hasContent(remote)) continue;
    written.set(name, relPath);
    const base = lastSync.files[path];
    const verdict = classifyForPull(file?.hash, remote, base, {
      isOnlyHere: isOnlyHere(job, path, file, { base, refused }),
      sparesEdits,
    });
    let hash: string | undefined;
    if (verdict === 'take') hash = await takeRemote(job, remote, relPath, file);
    if (verdict === 'rebase') hash = await hashRemote(job, remote);
    entries.set(
      path,
      hash === undefined ? base : { hash, remoteUpdatedAt: updatedAt, ...spellingOf(path, relPath, base) },
    );
  }
  const agreed = Object.fromEntries(entries) as Record<string, ManifestEntry>;
  await writeBaseManifest(folder.path, { ...lastSync, files: agreed });
  await writeWorkspaceMeta(folder.path, { ...meta, lastPulledAt: new Date().toISOString() });
  await notePullEnded(job);
}

/** The platform's paths of files that were edited here since the last sync, and that a pull would replace. */
export async function findReplacedEdits(job: ProjectJob): Promise<string[]> {
  const { localFiles, remotes, lastSync } = await readBothSides(job);
  const edited: string[] = [];
  for (const remote of remotes) {
    const file = localFiles.get(remote.path);
    if (!file || file.hash === lastSync.files[remote.path]?.hash) continue;
    const isEqual = remote.content !== null && file.hash === (await hashRemote(job, remote));
    if (!isEqual) edited.push(remote.path);
  }
  return edited;
}

/**
 * Brings what a pull that broke off did not get to. Without it the missing files would look deleted here, and
 * those that a restore removed would go up again. Nothing that was edited since is replaced or removed.
 */
export async function finishPull(job: ProjectJob): Promise<void> {
  const cause = await findUnfinishedPull(job);
  if (cause === undefined) return;
  await requireMeta(job);
  const sides = await readBothSides(job);
  const { localFiles, remotes, lastSync } = sides;

  const entries = new Map(Object.entries(lastSync.files));
  const writeEntries = () =>
    writeBaseManifest(job.folder.path, { ...lastSync, files: Object.fromEntries(entries) });
  for (const remote of remotes) {
    const base = entries.get(remote.path);
    if (isAsBefore(remote, base)) continue;
    const file = localFiles.get(remote.path);
    const hash = await takeUnlessEdited(job, remote, file, base).catch(async (error) => {
      if (error instanceof QarnApiError && error.status === 0) {
        if (cause === 'pull') await writeEntries(); // a restore is known by files that are all newer than these
        throw error;
      }
      return undefined; // a file that cannot be had must not keep the folder's own changes from the platform
    });
    if (hash === undefined) continue;
    const spelling = spellingOf(remote.path, file?.relPath ?? remote.path, base);
    entries.set(remote.path, { hash, remoteUpdatedAt: remote.updatedAt, ...spelling });
  }
  if (cause === 'restore') {
    const gone = await removeGone(job, sides);
    for (const path of gone) entries.delete(path);
  }
  await writeEntries();
  await notePullEnded(job);
}

/** For a folder that was never filled, or not to the end. What somebody has written in it stays. */
export async function fillFolder(job: ProjectJob): Promise<void> {
  const { path } = job.folder;
  const meta = await notePullBegun(job);
  const manifest = await readBaseManifest(path);
  const hashes = new Map((await job.reader.capture()).files.map(({ relPath, hash }) => [relPath, hash]));
  const arrived = Object.entries(manifest.files).filter(
    ([relPath, { localPath = relPath, hash }]) => hashes.get(localPath) === hash,
  );
  await writeBaseManifest(path, { ...manifest, files: Object.fromEntries(arrived) });
  await finishPull(job);
  await writeWorkspaceMeta(path, { ...meta, lastPulledAt: new Date().toISOString() });
}

/** Files that are gone from the platform, however this disk spells them. What was written since the capture stays. */
export async function removeFiles(
  job: ProjectJob,
  platformPaths: readonly string[],
  { files, refused }: FilesBefore,
): Promise<void> {
  const localFiles = await matchFiles(job, files, platformPaths);
  const { files: lastSync } = await job.reader.readLastSync();
  for (const path of platformPaths) {
    const file = localFiles.get(path) ?? (await findIgnored(job, path));
    if (!file || isOwnPath(path) || isOnlyHere(job, path, file, { base: lastSync[path], refused })) continue;
    await deleteLocalFile(job.folder, file.relPath, file);
  }
}

/**
 * Removes what a restore has removed from the platform, and gives the paths. What was edited since the last sync stays,
 * as everything does when the restore did not happen.
 */
async function removeGone(job: ProjectJob, sides: BothSides): Promise<string[]> {
  const { files, localFiles, lastSync } = sides;
  const hasHappened = isRestored(sides);
  await settleWayBack(job, hasHappened);
  if (!hasHappened) return [];
  const stillThere = new Set(localFiles.values());
  const gone = files.filter(
    (file) => !stillThere.has(file) && file.hash === lastSync.files[file.relPath]?.hash,
  );
  for (const file of gone) await deleteLocalFile(job.folder, file.relPath, file);
  return gone.map(({ relPath }) => relPath);
}

/** A restore writes every file of the platform anew. One that lists nothing at all is not believed. */
function isRestored({ remotes, lastSync }: BothSides): boolean {
  return remotes.length > 0 && !remotes.some((remote) => isAsBefore(remote, lastSync.files[remote.path]));
}

function isAsBefore({ updatedAt }: RemoteFile, base?: ManifestEntry): boolean {
  return base !== undefined && sameRemoteVersion(base.remoteUpdatedAt, updatedAt);
}

/** The answer of a restore may get lost. One that was refused takes its note back by what this gives. */
export async function noteRestoreBegun(job: ProjectJob): Promise<() => Promise<unknown>> {
  const before = await findUnfinishedPull(job);
  await notePullBegun(job, 'restore');
  return () => (before ? notePullBegun(job, before) : notePullEnded(job));
}

/**
 * A restore that has happened on the platform and has not come to its end here. With the files as they are now and the
 * version from before it, which shows also what only the platform had, unless that may lack edits made here.
 */
export async function findHalfRestore(job: ProjectJob): Promise<Partial<FilesBefore> | undefined> {
  if ((await findUnfinishedPull(job)) !== 'restore') return undefined;
  const sides = await readBothSides(job);
  if (!isRestored(sides)) return undefined;
  const { files, remotes, lastSync } = sides;
  const remoteByPath = new Map(remotes.map((remote) => [remote.path, remote]));
  for (const file of files) {
    if (file.hash === lastSync.files[file.relPath]?.hash) continue;
    const remote = remoteByPath.get(file.relPath);
    if (!remote || !(await hasCome(job, remote, file))) return {};
  }
  const wayBack = await readWayBack(job.folder.path);
  if (wayBack?.projectId !== job.projectId) return {};
  return { files, version: { id: wayBack.versionId, createdAt: wayBack.createdAt } };
}

/** Gives the hash of the file when both sides agree on it afterwards. */
async function takeUnlessEdited(
  job: ProjectJob,
  remote: RemoteFile,
  file?: CapturedFile,
  base?: ManifestEntry,
): Promise<string | undefined> {
  if (!hasContent(remote)) return undefined;
  if (!file || file.hash === base?.hash) return takeRemote(job, remote, file?.relPath ?? remote.path, file);
  return (await hasCome(job, remote, file)) ? file.hash : undefined;
}

/** Whether the file is the platform's copy already, whose bytes come down only for one of the same size. */
async function hasCome(job: ProjectJob, remote: RemoteFile, { hash, stamp }: CapturedFile): Promise<boolean> {
  const mayBeEqual = remote.content !== null || remote.sizeBytes === stamp.sizeBytes;
  return mayBeEqual && (await hashRemote(job, remote)) === hash;
}

/** The note stays in the project's folder until a pull has ended well. */
async function notePullBegun(job: ProjectJob, cause: PullCause = 'pull'): Promise<WorkspaceMeta> {
  const meta = await requireMeta(job);
  await writeFile(unfinishedPullPath(job), cause);
  return meta;
}

function notePullEnded(job: ProjectJob): Promise<void> {
  return rm(unfinishedPullPath(job), { force: true });
}

export async function findUnfinishedPull(job: Pick<ProjectJob, 'folder'>): Promise<PullCause | undefined> {
  const cause = await readFile(unfinishedPullPath(job), 'utf8').catch(() => undefined);
  return cause as PullCause | undefined;
}

function unfinishedPullPath({ folder }: Pick<ProjectJob, 'folder'>): string {
  return join(folder.path, OWN_FOLDER, 'unfinished-pull');
}

async function readBothSides(job: ProjectJob, captured?: CapturedFiles): Promise<BothSides> {
  const [remotes, { files }] = await Promise.all([listRemoteFiles(job), captured ?? job.reader.capture()]);
  const lastSync = await job.reader.readLastSync();
  const paths = remotes.map(({ path }) => path);
  return { files, localFiles: await matchFiles(job, files, paths), remotes, lastSync };
}

/** By the platform's paths. */
async function matchFiles(
  { folder }: ProjectJob,
  files: readonly CapturedFile[],
  platformPaths: readonly string[],
): Promise<Map<string | undefined, CapturedFile>> {
  const matches = await matchNames(
    folder,
    files.map(({ relPath }) => relPath),
    platformPaths,
  );
  return new Map(
    files.flatMap((file) => (matches.has(file.relPath) ? [[matches.get(file.relPath), file]] : [])),
  );
}

/** No capture shows what takes no part in sync, though the platform may have it. */
async function findIgnored({ folder, ignorer }: ProjectJob, relPath: string): Promise<FoundHere | undefined> {
  const file = ignorer.isIgnored(relPath) ? openFile(folder, relPath) : undefined;
  try {
    return file && { relPath, stamp: file.stamp, hash: await hashPieces(file.pieces()) };
  } finally {
    file?.close();
  }
}

/** Whether no version holds the local file: the platform refused it, or it is ignored and was edited. */
function isOnlyHere(
  { ignorer }: ProjectJob,
  path: string,
  file: FoundHere | undefined,
  { base, refused }: { base: ManifestEntry | undefined; refused: readonly string[] | undefined },
): boolean {
  if (!file) return false;
  return refused?.includes(path) || (ignorer.isIgnored(path) && file.hash !== base?.hash);
}
