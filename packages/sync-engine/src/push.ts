import type { FailureCode } from '@zolt/agent-protocol/failures';
import { type ConflictDecision, classifyFile, sameRemoteVersion } from './comparison/classification';
import { createMissingFileJudge, type MissingVerdict } from './comparison/missing-files';
import { findClashes } from './comparison/name-clashes';
import { isSameSpelling, matchNames, spellingOf } from './comparison/name-matching';
import { createPacer, forEachPaced } from './main-thread';
import { openMovedFiles } from './moved-files';
import { isContentRefused, type QarnApiError } from './platform/platform-client';
import type { PushOutcome, RemoteFile } from './platform/platform-records';
import type { CapturedFile, CapturedFiles } from './project/folder-capture';
import type { FileSnapshot } from './project/project-files';
import { findStanding } from './project/project-folder';
import {
  type BaseManifest,
  type ManifestEntry,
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
  UndeliverableError,
  uploadBinaryBlob,
  uploadLargeFile,
} from './project-job';
import { finishPull } from './pull';
import { type Ask, createQuestions, LateAnswer, type Questions } from './questions';
import { openSentFiles, type SentFiles } from './sent-files';

interface PushJob extends ProjectJob {
  ask: Ask;
  isOpen: Questions['isOpen'];
  sent: SentFiles;
}

const CONTENT_TOO_LARGE = 413;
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
  let capture = async () => captured ?? job.reader.capture({ withoutLarge: true });
  while ((await pushOnce(job, questions, capture)) !== 'done') {
    // Large files take long to read, and the platform's list must not grow old meanwhile.
    const files = captured ?? (await job.reader.capture());
    capture = async () => files;
  }
  return questions.areOpen() ? 'conflict' : 'idle';
}

/**
 * It must begin again when large files were left out, or when the platform's files may have changed during a question.
 */
async function pushOnce(
  job: ProjectJob,
  questions: Questions,
  capture: () => Promise<CapturedFiles>,
): Promise<'done' | 'again'> {
  const folder = job.folder.path;
  const meta = await requireMeta(job);
  const [remotes, sent, moved, { files, isPartial }] = await Promise.all([
    listRemoteFiles(job),
    openSentFiles(folder),
    openMovedFiles(folder),
    capture(),
  ]);
  const manifest = await job.reader.readLastSync();
  const remoteByPath = new Map<string, RemoteFile>();
  await forEachPaced(remotes, (remote) => remoteByPath.set(remote.path, remote));
  const remotePaths = remotes.map(({ path }) => path);
  const matches = await matchNames(
    job.folder,
    files.map(({ relPath }) => relPath),
    remotePaths,
  );
  const ask = questions.about(() => {
    const hashes = new Map(files.map(({ relPath, hash }) => [matches.get(relPath), hash]));
    return remotes.map((remote) => {
      const hash = hashes.get(remote.path);
      return { remote, hash, wasHere: (hash ?? manifest.files[remote.path]) !== undefined };
    });
  });
  const pushJob: PushJob = { ...job, ask, isOpen: questions.isOpen, sent };

  const entries = new Map<string, ManifestEntry | undefined>();
  let isAsBefore = true;
  const note = (path: string, entry: ManifestEntry | undefined, base: ManifestEntry | undefined) => {
    entries.set(path, entry);
    if (entry !== base) isAsBefore = false;
  };
  let refusal: unknown;
  /** One file that the platform does not take, or not give, must not keep the others from it: that is told at the end. */
  const unlessRefused = (
    path: string,
    settling: Promise<ManifestEntry | undefined>,
    base: ManifestEntry | undefined,
  ) =>
    settling.catch((error) => {
      const code = refusalOf(error);
      if (!code) throw error;
      refusal = Object.assign(error, { failure: { code, file: path } });
      return base;
    });
  const settle = async (path: string, file: CapturedFile, remote?: RemoteFile) => {
    const base = manifest.files[path];
    const isUntouched = remote && file.hash === base?.hash; // most files; their content need not even be read
    // Some are only again what they were before an upload that nobody answered.
    if (isUntouched && !sent.has(path)) return note(path, base, base);
    const settled = await unlessRefused(path, settleFile(pushJob, path, file, remote, base), base);
    note(path, settled && { ...settled, ...spellingOf(path, file.relPath, base) }, base);
  };
  const rename = async (path: string, file: CapturedFile) => {
    await settle(file.relPath, file);
    const base = manifest.files[path];
    const hasArrived = entries.get(file.relPath) !== undefined;
    if (hasArrived) await job.api.deleteFile(job.projectId, path);
    note(path, hasArrived ? undefined : base, base);
  };

  /** Files whose new places the platform does not have yet. */
  const waiting = new Set<string>();
  const settleAll = async () => {
    const pacer = createPacer();
    const clashes = findClashes(remotePaths);
    const blocked: CapturedFile[] = [];
    for (const file of smallFilesFirst(files)) {
      if (pacer.isPauseDue()) await pacer.pause();
      const path = matches.get(file.relPath) ?? file.relPath;
      const remote = remoteByPath.get(path);
      if (!remote && clashes(path)) blocked.push(file);
      else if (remote && isRenamed(file, remote, manifest.files[path])) await rename(path, file);
      else await settle(path, file, remote);
    }
    const missing = remotes.filter(({ path }) => !entries.has(path));
    if (isPartial) {
      for (const { path } of missing) note(path, manifest.files[path], manifest.files[path]);
      return; // a large file may only have been moved
    }
    const judge = createMissingFileJudge({
      files: files.map(({ relPath }) => relPath),
      remotes: remoteByPath,
      lastSync: manifest.files,
      agreed: entries,
      placeOf: moved.placeOf,
    });
    for (const remote of missing) {
      const base = manifest.files[remote.path];
      const verdict = judge(remote);
      if (verdict === 'leave') waiting.add(remote.path);
      note(
        remote.path,
        await unlessRefused(remote.path, settleMissingFile(pushJob, remote, verdict, base), base),
        base,
      );
    }
    const isTaken = findClashes(remotes.filter((remote) => questions.isOpen(remote)).map(({ path }) => path));
    for (const file of blocked) {
      if (!isTaken(file.relPath)) await settle(file.relPath, file); // by now one of the two names is free
    }
  };

  try {
    await settleAll();
  } catch (error) {
    const files = { ...manifest.files, ...Object.fromEntries(entries) } as BaseManifest['files'];
    await writeBaseManifest(folder, { ...manifest, files }); // what is done need not be asked about again
    if (error instanceof LateAnswer) return 'again';
    throw error;
  }
  if (!isAsBefore || entries.size !== Object.keys(manifest.files).length) {
    const files = Object.fromEntries(entries) as BaseManifest['files'];
    await writeBaseManifest(folder, { ...manifest, files });
  }
  await sent.forget();
  if (!isPartial) await moved.forgetAllBut(waiting);
  if (refusal && !isPartial) throw refusal;
  await writeWorkspaceMeta(folder, { ...meta, lastPushedAt: new Date().toISOString() });
  return isPartial ? 'again' : 'done';
}

/** Nothing for a failure that others would meet too. */
function refusalOf(error: unknown): FailureCode | undefined {
  if (error instanceof UndeliverableError) return 'fileNotGiven';
  if (!isContentRefused(error)) return undefined;
  return (error as QarnApiError).status === CONTENT_TOO_LARGE ? 'fileTooLargeForCloud' : 'fileNotTaken';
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
    const winner = verdict === 'adopt' ? 'equal' : await findWinner(job, path, file, local, remote, base);
    if (winner === 'keep_both') return base;
    if (winner === 'equal') return { hash: file.hash, remoteUpdatedAt: remote.updatedAt };
    if (winner === 'keep_remote') {
      const hash = hasContent(remote) ? await takeRemote(job, remote, file.relPath, file) : file.hash;
      return hash === undefined ? base : { hash, remoteUpdatedAt: remote.updatedAt };
    }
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
