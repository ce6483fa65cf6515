import {
  type ConflictDecision,
  classifyFile,
  isOutdated,
  mayBeEqual,
  sameRemoteVersion,
} from './comparison/classification';
import { createMissingFileClassifier, type MissingVerdict } from './comparison/missing-files';
import { findClashes } from './comparison/name-clashes';
import { isSameSpelling, matchNames, spellingOf } from './comparison/name-matching';
import { createPacer, forEachPaced } from './main-thread';
import { type MovedFiles, openMovedFiles } from './moved-files';
import type { PushOutcome, RemoteFile } from './platform/platform-records';
import type { CapturedFile, CapturedFiles } from './project/folder-capture';
import type { FileSnapshot } from './project/project-files';
import { findEntryKind } from './project/project-folder';
import { deleteLocalFile } from './project/project-writes';
import { type ManifestEntry, writeWorkspaceMeta } from './project/workspace-store';
import {
  hasContent,
  hashRemote,
  listRemoteFiles,
  type ProjectJob,
  requireMeta,
  takeRemote,
  uploadBinaryBlob,
  uploadLargeFile,
} from './project-job';
import { finishPull } from './pull';
import { createPushLedger, type PushLedger } from './push-ledger';
import { type Ask, createQuestions, LateAnswer, type Questions } from './questions';
import { openSentFiles, type SentFiles } from './sent-files';

/** One comparison of both sides, with the results so far. */
interface PushJob extends ProjectJob {
  files: readonly CapturedFile[];
  remotes: ReadonlyMap<string, RemoteFile>;
  /** The platform's path for each local path. The two may differ in spelling. */
  names: ReadonlyMap<string, string>;
  ledger: PushLedger;
  ask: Ask;
  isOpen: Questions['isOpen'];
  sent: SentFiles;
}

/** Files above this size are uploaded last. */
const SMALL_FILE_BYTES = 1024 * 1024;

/**
 * Updates the platform with the folder's changes. A file that has changed since its capture is left for the next push,
 * because its captured content and any decision about it are out of date.
 */
export async function pushFolder(job: ProjectJob, captured?: CapturedFiles): Promise<PushOutcome> {
  await requireMeta(job);
  await finishPull(job);
  const questions = createQuestions(job);
  let files = captured;
  for (;;) {
    const outcome = await pushOnce(job, questions, files);
    if (outcome !== 'again') return outcome;
    files = await job.turns.captureForPush(); // captured first, so that the platform's file list is recent
  }
}

/**
 * Returns "again" if large files were left out, if a turn of the agent needs its versions first, or if the platform's
 * files may have changed during a question.
 */
async function pushOnce(
  job: ProjectJob,
  questions: Questions,
  captured?: CapturedFiles,
): Promise<PushOutcome | 'again'> {
  const folder = job.folder.path;
  const meta = await requireMeta(job);
  const [remotes, sent, moved, seen] = await Promise.all([
    listRemoteFiles(job),
    openSentFiles(folder),
    openMovedFiles(folder),
    captured ?? job.turns.captureQuickly(),
  ]);
  if (!seen) return 'again';
  const { files, isPartial } = seen;
  const push = await compare(job, questions, { remotes, files, sent });
  const { ledger } = push;

  /** Old paths of moved files whose new path is not on the platform yet. */
  let waiting: ReadonlySet<string> = new Set();
  try {
    const later = await settleFiles(push);
    if (isPartial) leaveMissingFiles(push);
    else {
      waiting = await settleMissingFiles(push, moved);
      await settleLaterFiles(push, later);
    }
  } catch (error) {
    await ledger.saveUnfinished();
    if (error instanceof LateAnswer) return 'again';
    throw error;
  }
  await ledger.save();
  await sent.forget();
  if (!isPartial) {
    await moved.forgetAllBut(waiting);
    if (ledger.refusal) throw ledger.refusal;
  }
  await writeWorkspaceMeta(folder, { ...meta, lastPushedAt: new Date().toISOString() });
  if (isPartial) return 'again';
  if (questions.areOpen()) return 'conflict';
  return isBehind(push) ? 'behind' : 'idle';
}

async function compare(
  job: ProjectJob,
  questions: Questions,
  { remotes, files, sent }: { remotes: RemoteFile[]; files: readonly CapturedFile[]; sent: SentFiles },
): Promise<PushJob> {
  const lastSync = await job.reader.readLastSync();
  const remoteByPath = new Map<string, RemoteFile>();
  await forEachPaced(remotes, (remote) => remoteByPath.set(remote.path, remote));
  const names = await matchNames(
    job.folder,
    files.map(({ relPath }) => relPath),
    remotes.map(({ path }) => path),
  );
  const ask = questions.about(() => {
    const hashes = new Map(files.map(({ relPath, hash }) => [names.get(relPath), hash]));
    return remotes.map((remote) => {
      const hash = hashes.get(remote.path);
      return { remote, hash, wasHere: (hash ?? lastSync.files[remote.path]) !== undefined };
    });
  });
  const ledger = createPushLedger(job.folder.path, lastSync);
  return { ...job, files, remotes: remoteByPath, names, ledger, ask, isOpen: questions.isOpen, sent };
}

/**
 * Settles the folder's files. Returns those that must wait, because a platform file blocks their name or another
 * computer has moved them.
 */
async function settleFiles(push: PushJob): Promise<CapturedFile[]> {
  const { files, remotes, names, ledger } = push;
  const pacer = createPacer();
  const clashes = findClashes([...remotes.keys()]);
  const later: CapturedFile[] = [];
  for (const file of smallFilesFirst(files)) {
    if (pacer.isPauseDue()) await pacer.pause();
    const path = names.get(file.relPath) ?? file.relPath;
    const remote = remotes.get(path);
    if (!remote && clashes(path)) later.push(file);
    else if (findNewPath(push, path, file) !== undefined) {
      ledger.note(path, ledger.lastSync[path]);
      later.push(file);
    } else if (remote && isRenamed(file, remote, ledger.lastSync[path])) await rename(push, path, file);
    else await settle(push, path, file, remote);
  }
  return later;
}

/** Returns the path to which another computer has moved a file, if the file is unchanged here. */
function findNewPath(
  { remotes, ledger: { lastSync } }: PushJob,
  path: string,
  file: CapturedFile,
): string | undefined {
  if (remotes.has(path) || file.hash !== lastSync[path]?.hash || file.stamp.sizeBytes === 0) return undefined;
  return [...remotes.values()].find((remote) => !lastSync[remote.path] && mayBeEqual(file, remote))?.path;
}

async function settle(push: PushJob, path: string, file: CapturedFile, remote?: RemoteFile): Promise<void> {
  const { ledger, sent } = push;
  const base = ledger.lastSync[path];
  const isUntouched = remote && file.hash === base?.hash; // true for most files, whose content is not even read
  // If an upload got no response, the platform may have that content now. So the file is compared again, even if the
  // edit has been undone here.
  if (isUntouched && !sent.has(path)) return ledger.note(path, base);
  const settling = settleFile(push, path, file, remote, base);
  const spelled = settling.then((entry) => entry && { ...entry, ...spellingOf(path, file.relPath, base) });
  await ledger.settle(path, spelled);
}

async function rename(push: PushJob, path: string, file: CapturedFile): Promise<void> {
  const { ledger, api, projectId } = push;
  await settle(push, file.relPath, file);
  const hasArrived = ledger.agreed.get(file.relPath) !== undefined;
  if (hasArrived) await api.deleteFile(projectId, path);
  ledger.note(path, hasArrived ? undefined : ledger.lastSync[path]);
}

/**
 * Settles the files that only the platform has. Returns those that were moved to a path that is not on the platform
 * yet.
 */
async function settleMissingFiles(push: PushJob, { placeOf }: MovedFiles): Promise<Set<string>> {
  const { files, remotes, ledger } = push;
  const missing = missingFiles(push);
  const waiting = new Set<string>();
  if (missing.length === 0) return waiting; // building the classifier is slow for a large project
  const classify = createMissingFileClassifier({
    files: files.map(({ relPath }) => relPath),
    remotes,
    lastSync: ledger.lastSync,
    agreed: ledger.agreed,
    placeOf,
  });
  for (const remote of missing) {
    const verdict = classify(remote);
    if (verdict === 'leave') waiting.add(remote.path);
    await ledger.settle(remote.path, settleMissingFile(push, remote, verdict, ledger.lastSync[remote.path]));
  }
  return waiting;
}

/** Postpones the decision about missing files, because an unread large file may be one of them under a new path. */
function leaveMissingFiles(push: PushJob): void {
  for (const { path } of missingFiles(push)) push.ledger.note(path, push.ledger.lastSync[path]);
}

function missingFiles({ remotes, ledger }: PushJob): RemoteFile[] {
  return [...remotes.values()].filter(({ path }) => !ledger.agreed.has(path));
}

/** Settles the files that had to wait. By now, moved files have arrived and blocked names may be free. */
async function settleLaterFiles(push: PushJob, later: readonly CapturedFile[]): Promise<void> {
  const { remotes, names, ledger, folder } = push;
  const open = [...remotes.values()].filter((remote) => push.isOpen(remote));
  const isTaken = findClashes(open.map(({ path }) => path));
  for (const file of later) {
    const path = names.get(file.relPath) ?? file.relPath;
    const newPath = findNewPath(push, path, file);
    if (newPath !== undefined && ledger.agreed.get(newPath)?.hash === file.hash) {
      await deleteLocalFile(folder, file.relPath, file);
      ledger.note(path, undefined);
    } else if (!isTaken(file.relPath)) await settle(push, path, file);
  }
}

function isBehind({ files, remotes, names, ledger }: PushJob): boolean {
  return files.some((file) => {
    const path = names.get(file.relPath) ?? file.relPath;
    const [remote, base] = [remotes.get(path), ledger.lastSync[path]];
    return remote !== undefined && ledger.agreed.get(path) === base && isOutdated(file, remote, base);
  });
}

function smallFilesFirst(files: readonly CapturedFile[]): CapturedFile[] {
  const isSmall = ({ stamp }: CapturedFile) => stamp.sizeBytes <= SMALL_FILE_BYTES;
  const large = files.filter((file) => !isSmall(file));
  return [...files.filter(isSmall), ...large.sort((a, b) => a.stamp.sizeBytes - b.stamp.sizeBytes)];
}

/** Whether only the letter case of the name has changed, on a case-insensitive disk. */
function isRenamed(
  { relPath }: CapturedFile,
  { path, updatedAt }: RemoteFile,
  base?: ManifestEntry,
): boolean {
  if (!base || !sameRemoteVersion(base.remoteUpdatedAt, updatedAt)) return false;
  return !isSameSpelling(base.localPath ?? path, relPath);
}

/** Returns the new manifest entry, or the old one if nothing was done. */
async function settleFile(
  job: PushJob,
  path: string,
  file: CapturedFile,
  remote?: RemoteFile,
  base?: ManifestEntry,
): Promise<ManifestEntry | undefined> {
  const local = await job.reader.readUnchanged(file);
  if (!local) return base;

  const verdict = classifyFile(local, file.hash, remote, base);
  if (remote && verdict !== 'push') {
    const { updatedAt: remoteUpdatedAt } = remote;
    const winner = verdict === 'adopt' ? 'equal' : await findWinner(job, path, file, local, remote, base);
    if (winner === 'keep_both') return base;
    if (winner === 'equal') return { hash: file.hash, remoteUpdatedAt };
    const isKept = job.refusals.get(path) === file.hash; // no version contains the local file
    if (winner === 'keep_remote') {
      const expected = { ...file, isKept };
      const hash = hasContent(remote) ? await takeRemote(job, remote, file.relPath, expected) : file.hash;
      return hash === undefined ? base : { hash, remoteUpdatedAt };
    }
    // Records the file as an edit of the platform's copy. If the upload is refused too, the question does not come
    // again.
    if (isKept) job.ledger.note(path, { hash: await hashRemote(job, remote), remoteUpdatedAt });
  }
  await job.sent.note(path, file.hash);
  const updatedAt = await upload(job, path, file, local);
  return updatedAt === undefined ? base : { hash: file.hash, remoteUpdatedAt: updatedAt };
}

/**
 * Asks only about a real conflict. There is none if both copies are equal, or if the platform's copy has the last
 * synced content or was uploaded by this computer.
 */
async function findWinner(
  job: PushJob,
  path: string,
  file: CapturedFile,
  local: FileSnapshot,
  remote: RemoteFile,
  base?: ManifestEntry,
): Promise<ConflictDecision | 'equal'> {
  if (hasContent(remote) && !job.isOpen(remote, file.hash)) {
    const remoteHash = await hashRemote(job, remote);
    if (remoteHash === file.hash) return 'equal';
    if (remoteHash === base?.hash || job.sent.has(path, remoteHash)) return 'keep_local';
  }
  if (file.hash === base?.hash) return 'keep_both'; // only another computer has changed the file
  return job.ask({ relPath: path, local, remote, wasHere: true }, file.hash);
}

/** Returns the modification time of the platform's new copy, undefined if the file changed during the upload. */
async function upload(
  job: PushJob,
  path: string,
  file: CapturedFile,
  { content, bytes, sizeBytes, mimeType }: FileSnapshot,
): Promise<string | undefined> {
  const storageObjectPath = file.isLarge
    ? await uploadLargeFile(job, path, file, mimeType)
    : await uploadBinaryBlob(job, { relPath: path, content, mimeType, ...(bytes && { bytes }) });
  if (file.isLarge && storageObjectPath === undefined) return undefined;
  const sent = { path, content, storageObjectPath: storageObjectPath ?? null, sizeBytes, mimeType };
  return (await job.api.upsertFile(job.projectId, sent)).updatedAt;
}

/**
 * Settles a platform file that seems to be missing from the folder. Does nothing if the file exists but is unreadable.
 */
async function settleMissingFile(
  job: PushJob,
  remote: RemoteFile,
  verdict: MissingVerdict,
  base?: ManifestEntry,
): Promise<ManifestEntry | undefined> {
  const { path, updatedAt } = remote;
  if (verdict === 'leave' || findEntryKind(job.folder, path) === 'file') return base;
  const pair = { relPath: path, local: null, remote, wasHere: base !== undefined };
  const decision = verdict === 'delete' ? 'keep_local' : await job.ask(pair);
  if (decision === 'keep_both') return base;
  if (findEntryKind(job.folder, path) === 'file') return base; // the file came back meanwhile
  if (decision === 'keep_local') await job.api.deleteFile(job.projectId, path);
  else if (hasContent(remote)) {
    const hash = await takeRemote(job, remote, path);
    return hash === undefined ? base : { hash, remoteUpdatedAt: updatedAt };
  }
  return undefined;
}
