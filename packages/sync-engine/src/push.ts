import {
  type ConflictDecision,
  type ConflictPolicy,
  classifyFile,
  sameRemoteVersion,
} from './classification';
import type { CapturedFile, CapturedFiles } from './folder-capture';
import { createPacer, forEachPaced } from './main-thread';
import { findClashes } from './name-clashes';
import { matchNames } from './name-matching';
import { isContentRefused } from './platform-client';
import type { RemoteFile } from './platform-records';
import { type FileSnapshot, hashSnapshot } from './project-files';
import {
  fetchContent,
  listRemoteFiles,
  type ProjectJob,
  requireMeta,
  uploadBinaryBlob,
  writeContent,
} from './project-job';
import { isFolder, isGone } from './project-paths';
import { finishPull } from './pull';
import {
  type BaseManifest,
  type ManifestEntry,
  writeBaseManifest,
  writeWorkspaceMeta,
} from './workspace-store';

/** By then another computer may have gone on. */
const LATE_ANSWER_MS = 10_000;

class LateAnswer extends Error {}

/**
 * Brings the platform's files up to the folder. What has changed on disk since it was captured is left for the next
 * push: the content is out of date, and so is every answer given about it.
 */
export async function pushFolder(job: ProjectJob, captured?: CapturedFiles): Promise<void> {
  const patientJob = { ...job, decide: rememberAnswers(job.decide) };
  while (!(await pushOnce(patientJob, captured)));
}

/** Gives false when it must begin again, since the platform's files may have changed during a question. */
async function pushOnce(job: ProjectJob, captured?: CapturedFiles): Promise<boolean> {
  const { folder } = job;
  const meta = await requireMeta(job);
  await finishPull(job);
  const [remotes, { files }] = await Promise.all([listRemoteFiles(job), captured ?? job.reader.capture()]);
  const manifest = await job.reader.readLastSync();
  const remoteByPath = new Map<string, RemoteFile>();
  await forEachPaced(remotes, (remote) => remoteByPath.set(remote.path, remote));
  const remotePaths = remotes.map(({ path }) => path);
  const matches = await matchNames(
    files.map(({ relPath }) => relPath),
    remotePaths,
  );

  const entries = new Map<string, ManifestEntry | undefined>();
  let isAsBefore = true;
  const note = (path: string, entry: ManifestEntry | undefined, base: ManifestEntry | undefined) => {
    entries.set(path, entry);
    if (entry !== base) isAsBefore = false;
  };
  let refusal: unknown;
  const settle = async (path: string, file: CapturedFile, remote?: RemoteFile) => {
    const base = manifest.files[path];
    const isUntouched = remote && file.hash === base?.hash; // most files; their content need not even be read
    if (isUntouched) return note(path, base, base);
    const settled = await settleFile(job, path, file, remote, base).catch((error) => {
      if (!isContentRefused(error)) throw error;
      refusal = error; // told at the end: one such file must not keep the others from the platform
      return base;
    });
    note(path, settled, base);
  };

  const settleAll = async () => {
    const pacer = createPacer();
    const clashes = findClashes(remotePaths);
    const blocked: CapturedFile[] = [];
    for (const file of files) {
      if (pacer.isPauseDue()) await pacer.pause();
      const path = matches.get(file.relPath) ?? file.relPath;
      const remote = remoteByPath.get(path);
      if (!remote && clashes(path)) blocked.push(file);
      else await settle(path, file, remote);
    }
    for (const remote of remotes) {
      if (entries.has(remote.path)) continue;
      const base = manifest.files[remote.path];
      note(remote.path, await settleMissingFile(job, remote, base), base);
    }
    for (const file of blocked) await settle(file.relPath, file); // by now one of the two names is free
  };

  try {
    await settleAll();
  } catch (error) {
    const files = { ...manifest.files, ...Object.fromEntries(entries) } as BaseManifest['files'];
    await writeBaseManifest(folder, { ...manifest, files }); // what is done need not be asked about again
    if (error instanceof LateAnswer) return false;
    throw error;
  }
  if (!isAsBefore || entries.size !== Object.keys(manifest.files).length) {
    const files = Object.fromEntries(entries) as BaseManifest['files'];
    await writeBaseManifest(folder, { ...manifest, files });
  }
  if (refusal) throw refusal;
  await writeWorkspaceMeta(folder, { ...meta, lastPushedAt: new Date().toISOString() });
  return true;
}

/** An answer that takes until tomorrow counts only while both sides are still the ones that were asked about. */
function rememberAnswers(decide: ConflictPolicy): ConflictPolicy {
  const answers = new Map<string, ConflictDecision>();
  return async (pair) => {
    const question = [pair.remote.path, pair.remote.updatedAt, pair.local && hashSnapshot(pair.local)].join(
      '\n',
    );
    const known = answers.get(question);
    if (known) return known;
    const askedAt = Date.now();
    const decision = await decide(pair);
    answers.set(question, decision);
    if (Date.now() - askedAt > LATE_ANSWER_MS) throw new LateAnswer();
    return decision;
  };
}

/** Gives what both sides agree on afterwards; the old agreement stands where nothing was done. */
async function settleFile(
  job: ProjectJob,
  path: string,
  file: CapturedFile,
  remote?: RemoteFile,
  base?: ManifestEntry,
): Promise<ManifestEntry | undefined> {
  const local = await job.reader.readUnchanged(file);
  if (!local) return base;

  const verdict = classifyFile(local, file.hash, remote, base);
  if (verdict === 'skip') return base;
  if (remote && verdict === 'adopt') return { hash: file.hash, remoteUpdatedAt: remote.updatedAt };
  // Two computers may have made the same file since their last sync; neither may replace the other's unasked.
  if (remote && (verdict === 'conflict' || !base)) {
    const decision = await job.decide({ relPath: path, local, remote });
    if (decision === 'keep_remote') {
      const bytes = await fetchContent(job, remote);
      if (!(await job.reader.readUnchanged(file))) return base; // edited meanwhile
      const hash = bytes ? await writeContent(job, file.relPath, bytes) : file.hash;
      return { hash, remoteUpdatedAt: remote.updatedAt };
    }
  }
  return { hash: file.hash, remoteUpdatedAt: (await upload(job, path, local)).updatedAt };
}

async function upload(job: ProjectJob, path: string, local: FileSnapshot): Promise<RemoteFile> {
  const storageObjectPath = await uploadBinaryBlob(job, { ...local, relPath: path });
  return job.api.upsertFile(job.projectId, {
    path,
    content: local.content,
    storageObjectPath: storageObjectPath ?? null,
    sizeBytes: local.sizeBytes,
    mimeType: local.mimeType,
  });
}

/** For a file of the platform that the folder seems to lack. One that only could not be read is left alone. */
async function settleMissingFile(
  job: ProjectJob,
  remote: RemoteFile,
  base?: ManifestEntry,
): Promise<ManifestEntry | undefined> {
  if (!(await isGone(job.folder, remote.path))) return base;
  const isReplaced =
    base &&
    sameRemoteVersion(base.remoteUpdatedAt, remote.updatedAt) &&
    (await isFolder(job.folder, remote.path));
  const decision = isReplaced
    ? 'keep_local'
    : await job.decide({ relPath: remote.path, local: null, remote });
  const bytes = decision === 'keep_local' ? undefined : await fetchContent(job, remote);
  if (!(await isGone(job.folder, remote.path))) return base; // it came back meanwhile
  if (decision === 'keep_local') await job.api.deleteFile(job.projectId, remote.path);
  if (!bytes) return undefined;
  return { hash: await writeContent(job, remote.path, bytes), remoteUpdatedAt: remote.updatedAt };
}
