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

/** Why the platform's files are downloaded. A restore may also have removed files from the platform. */
type PullCause = 'pull' | 'restore';

/** The folder's files from before a pull. */
export interface FilesBefore extends CapturedFiles {
  /** Platform paths of files that the platform refuses for versions. A pull does not replace these files. */
  refused?: readonly string[];
  /** The version that contains these files. */
  version?: Pick<FileVersionRecord, 'id' | 'createdAt'> | null;
}

type LocalFile = Pick<CapturedFile, 'relPath' | 'stamp' | 'hash'>;

interface BothSides {
  files: readonly CapturedFile[];
  /** Local files that the platform has too, by the platform's paths. */
  localFiles: ReadonlyMap<string | undefined, CapturedFile>;
  remotes: readonly RemoteFile[];
  lastSync: BaseManifest;
}

/**
 * Replaces the folder's files with the platform's. Keeps files that only the folder has, edits made since the capture,
 * and files that no version contains. `sparesEdits` also keeps edits and deletions since the last sync.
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
  if (cause === 'restore') await applyRestoreDeletions(job, sides);

  const { localFiles, remotes, lastSync } = sides;
  const entries = new Map<string, ManifestEntry | undefined>();
  const written = new Map<string, string>();
  // A local file that blocks a platform file is renamed. The other platform files are written first, so that its new
  // name differs from theirs.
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
    // On a case-insensitive disk, two platform files may share one local file. The second must not overwrite the first.
    if (namesake !== undefined && isOneFile(folder, namesake, relPath)) continue;
    if (!hasContent(remote)) continue;
    written.set(name, relPath);
    const base = lastSync.files[path];
    const verdict = classifyForPull(file?.hash, remote, base, {
      isOnlyCopy: isOnlyCopy(job, path, file, { base, refused }),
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

/**
 * Returns the platform paths of files that were edited here since the last sync and that a pull would replace. Also
 * lists edited binary files that equal the platform's copy.
 */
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
 * Downloads what an interrupted pull has left out. Otherwise the missing files would look deleted here, and files that
 * a restore removed would be uploaded again. Keeps everything that was edited since.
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
        if (cause === 'pull') await writeEntries(); // new entries would hide that a restore has happened
        throw error;
      }
      return undefined; // an unavailable file must not block the upload of the folder's own changes
    });
    if (hash === undefined) continue;
    const spelling = spellingOf(remote.path, file?.relPath ?? remote.path, base);
    entries.set(remote.path, { hash, remoteUpdatedAt: remote.updatedAt, ...spelling });
  }
  if (cause === 'restore') {
    const gone = await applyRestoreDeletions(job, sides);
    for (const path of gone) entries.delete(path);
  }
  await writeEntries();
  await notePullEnded(job);
}

/** Downloads the project into a new or partly filled folder. Keeps files that were written there meanwhile. */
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

/**
 * Removes local files that are gone from the platform. Keeps those that were edited since the capture or that no
 * version contains.
 */
export async function removeFiles(
  job: ProjectJob,
  platformPaths: readonly string[],
  { files, refused }: FilesBefore,
): Promise<void> {
  const localFiles = await matchFiles(job, files, platformPaths);
  const { files: lastSync } = await job.reader.readLastSync();
  for (const path of platformPaths) {
    const file = localFiles.get(path) ?? (await findIgnored(job, path));
    if (!file || isOwnPath(path) || isOnlyCopy(job, path, file, { base: lastSync[path], refused })) continue;
    await deleteLocalFile(job.folder, file.relPath, file);
  }
}

/**
 * Removes local files that a restore has removed from the platform, and returns their paths. Keeps files that were
 * edited since the last sync, and all files if the restore did not happen.
 */
async function applyRestoreDeletions(job: ProjectJob, sides: BothSides): Promise<string[]> {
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

/** Whether a restore has happened: a restore rewrites every file on the platform. An empty file list proves nothing. */
function isRestored({ remotes, lastSync }: BothSides): boolean {
  return remotes.length > 0 && !remotes.some((remote) => isAsBefore(remote, lastSync.files[remote.path]));
}

function isAsBefore({ updatedAt }: RemoteFile, base?: ManifestEntry): boolean {
  return base !== undefined && sameRemoteVersion(base.remoteUpdatedAt, updatedAt);
}

/**
 * Records that a restore has begun, because the platform's response may get lost. If the platform refuses the restore,
 * call the returned function to undo the record.
 */
export async function noteRestoreBegun(job: ProjectJob): Promise<() => Promise<unknown>> {
  const before = await findUnfinishedPull(job);
  await notePullBegun(job, 'restore');
  return () => (before ? notePullBegun(job, before) : notePullEnded(job));
}

/**
 * Finds a restore that has happened on the platform but is unfinished here. Returns the current files and the version
 * from before the restore, which also contains the files that only the platform had. Returns an empty object if that
 * version may lack local edits.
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
    if (!remote || !(await matchesRemote(job, remote, file))) return {};
  }
  const wayBack = await readWayBack(job.folder.path);
  if (wayBack?.projectId !== job.projectId) return {};
  return { files, version: { id: wayBack.versionId, createdAt: wayBack.createdAt } };
}

/** Returns the file's hash if both copies are equal afterwards. */
async function takeUnlessEdited(
  job: ProjectJob,
  remote: RemoteFile,
  file?: CapturedFile,
  base?: ManifestEntry,
): Promise<string | undefined> {
  if (!hasContent(remote)) return undefined;
  if (!file || file.hash === base?.hash) return takeRemote(job, remote, file?.relPath ?? remote.path, file);
  return (await matchesRemote(job, remote, file)) ? file.hash : undefined;
}

/** Whether the file already equals the platform's copy. Downloads a binary file only if the sizes match. */
async function matchesRemote(
  job: ProjectJob,
  remote: RemoteFile,
  { hash, stamp }: CapturedFile,
): Promise<boolean> {
  const mayBeEqual = remote.content !== null || remote.sizeBytes === stamp.sizeBytes;
  return mayBeEqual && (await hashRemote(job, remote)) === hash;
}

/** Records in the project's folder that a pull is unfinished, until `notePullEnded` removes the record. */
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

/** Returns the local files that the platform has too, by the platform's paths. */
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

/** Finds a local file that sync ignores and captures leave out, although the platform may have it. */
async function findIgnored({ folder, ignorer }: ProjectJob, relPath: string): Promise<LocalFile | undefined> {
  const file = ignorer.isIgnored(relPath) ? openFile(folder, relPath) : undefined;
  try {
    return file && { relPath, stamp: file.stamp, hash: await hashPieces(file.pieces()) };
  } finally {
    file?.close();
  }
}

/** Whether no version contains the local file: the platform refused it, or it is ignored and was edited. */
function isOnlyCopy(
  { ignorer }: ProjectJob,
  path: string,
  file: LocalFile | undefined,
  { base, refused }: { base: ManifestEntry | undefined; refused: readonly string[] | undefined },
): boolean {
  if (!file) return false;
  return refused?.includes(path) || (ignorer.isIgnored(path) && file.hash !== base?.hash);
}
