import {
  type ConflictDecision,
  classifyFile,
  isOutdated,
  mayBeEqual,
  sameRemoteVersion,
} from './comparison/classification';
import { createMissingFileJudge, type MissingVerdict } from './comparison/missing-files';
import { findClashes } from './comparison/name-clashes';
import { isSameSpelling, matchNames, spellingOf } from './comparison/name-matching';
import { createPacer, forEachPaced } from './main-thread';
import { type MovedFiles, openMovedFiles } from './moved-files';
import type { PushOutcome, RemoteFile } from './platform/platform-records';
import type { CapturedFile, CapturedFiles } from './project/folder-capture';
import type { FileSnapshot } from './project/project-files';
import { findStanding } from './project/project-folder';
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

/** One look at both sides, and what comes of it. */
interface PushJob extends ProjectJob {
  files: readonly CapturedFile[];
  remotes: ReadonlyMap<string, RemoteFile>;
  /** What the platform calls the files of the folder, which other computers may spell otherwise. */
  names: ReadonlyMap<string, string>;
  ledger: PushLedger;
  ask: Ask;
  isOpen: Questions['isOpen'];
  sent: SentFiles;
}

/** Larger files wait until the others have arrived. */
const SMALL_FILE_BYTES = 1024 * 1024;

/**
 * Brings the platform's files up to the folder. What has changed on disk since it was captured is left for the next
 * push: the content is out of date, and so is every answer given about it.
 */
export async function pushFolder(job: ProjectJob, captured?: CapturedFiles): Promise<PushOutcome> {
  await requireMeta(job);
  await finishPull(job);
  const questions = createQuestions(job);
  let files = captured;
  for (;;) {
    const outcome = await pushOnce(job, questions, files);
    if (outcome !== 'again') return outcome;
    files = await job.turns.look(); // it may take long, and the platform's list must not grow old meanwhile
  }
}

/**
 * It must begin again when large files were left out, when a turn of the agent needs its versions first, or when the
 * platform's files may have changed during a question.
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
    captured ?? job.turns.glance(),
  ]);
  if (!seen) return 'again';
  const { files, isPartial } = seen;
  const push = await compare(job, questions, { remotes, files, sent });
  const { ledger } = push;

  /** Files whose new places the platform does not have yet. */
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

/** Gives those that must wait for what only the platform has: it blocks their name, or is the same file moved. */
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
    else if (findNewPlace(push, path, file) !== undefined) {
      ledger.note(path, ledger.lastSync[path]);
      later.push(file);
    } else if (remote && isRenamed(file, remote, ledger.lastSync[path])) await rename(push, path, file);
    else await settle(push, path, file, remote);
  }
  return later;
}

/** Where another computer has put a file that nobody has changed here since. */
function findNewPlace(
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
  const isUntouched = remote && file.hash === base?.hash; // most files; their content need not even be read
  // Some are only again what they were before an upload that nobody answered.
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

/** Gives the files that were moved to a place that the platform does not have yet. */
async function settleMissingFiles(push: PushJob, { placeOf }: MovedFiles): Promise<Set<string>> {
  const { files, remotes, ledger } = push;
  const missing = missingFiles(push);
  const waiting = new Set<string>();
  if (missing.length === 0) return waiting; // the judge takes its time with a large project
  const judge = createMissingFileJudge({
    files: files.map(({ relPath }) => relPath),
    remotes,
    lastSync: ledger.lastSync,
    agreed: ledger.agreed,
    placeOf,
  });
  for (const remote of missing) {
    const verdict = judge(remote);
    if (verdict === 'leave') waiting.add(remote.path);
    await ledger.settle(remote.path, settleMissingFile(push, remote, verdict, ledger.lastSync[remote.path]));
  }
  return waiting;
}

/** A large file may only have been moved. */
function leaveMissingFiles(push: PushJob): void {
  for (const { path } of missingFiles(push)) push.ledger.note(path, push.ledger.lastSync[path]);
}

function missingFiles({ remotes, ledger }: PushJob): RemoteFile[] {
  return [...remotes.values()].filter(({ path }) => !ledger.agreed.has(path));
}

/** By now the moved ones have come, and of two names that clash one may be free. */
async function settleLaterFiles(push: PushJob, later: readonly CapturedFile[]): Promise<void> {
  const { remotes, names, ledger, folder } = push;
  const open = [...remotes.values()].filter((remote) => push.isOpen(remote));
  const isTaken = findClashes(open.map(({ path }) => path));
  for (const file of later) {
    const path = names.get(file.relPath) ?? file.relPath;
    const place = findNewPlace(push, path, file);
    if (place !== undefined && ledger.agreed.get(place)?.hash === file.hash) {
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

/** In letter case alone, on a disk that takes both names for one file. */
function isRenamed(
  { relPath }: CapturedFile,
  { path, updatedAt }: RemoteFile,
  base?: ManifestEntry,
): boolean {
  if (!base || !sameRemoteVersion(base.remoteUpdatedAt, updatedAt)) return false;
  return !isSameSpelling(base.localPath ?? path, relPath);
}

/** Gives what both sides agree on afterwards; the old agreement stands where nothing was done. */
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
    const isKept = job.refusals.get(path) === file.hash; // no version holds it
    if (winner === 'keep_remote') {
      const place = { ...file, isKept };
      const hash = hasContent(remote) ? await takeRemote(job, remote, file.relPath, place) : file.hash;
      return hash === undefined ? base : { hash, remoteUpdatedAt };
    }
    // It counts as an edit of the platform's copy: should the upload be refused, too, nobody need be asked again.
    if (isKept) job.ledger.note(path, { hash: await hashRemote(job, remote), remoteUpdatedAt });
  }
  await job.sent.note(path, file.hash);
  const updatedAt = await upload(job, path, file, local);
  return updatedAt === undefined ? base : { hash: file.hash, remoteUpdatedAt: updatedAt };
}

/**
 * What looks like the work of two may be equal. And the platform's copy may be what both had before, only written anew,
 * or this computer's own, whose arrival nobody has confirmed.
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
  if (file.hash === base?.hash) return 'keep_both'; // only another computer has changed it
  return job.ask({ relPath: path, local, remote, wasHere: true }, file.hash);
}

/** Gives the time of the platform's new copy, undefined when the file changed before all of it was sent. */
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

/** For a file of the platform that the folder seems to lack. One that only could not be read is left alone. */
async function settleMissingFile(
  job: PushJob,
  remote: RemoteFile,
  verdict: MissingVerdict,
  base?: ManifestEntry,
): Promise<ManifestEntry | undefined> {
  const { path, updatedAt } = remote;
  if (verdict === 'leave' || findStanding(job.folder, path) === 'file') return base;
  const pair = { relPath: path, local: null, remote, wasHere: base !== undefined };
  const decision = verdict === 'delete' ? 'keep_local' : await job.ask(pair);
  if (decision === 'keep_both') return base;
  if (findStanding(job.folder, path) === 'file') return base; // it came back meanwhile
  if (decision === 'keep_local') await job.api.deleteFile(job.projectId, path);
  else if (hasContent(remote)) {
    const hash = await takeRemote(job, remote, path);
    return hash === undefined ? base : { hash, remoteUpdatedAt: updatedAt };
  }
  return undefined;
}
