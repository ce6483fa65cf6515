import { listRemoteFiles, type ProjectJob } from '../project-job';
import { questionOf } from '../questions';
import { isOutdated, mayBeEqual, sameRemoteVersion } from './classification';

/** Whether another computer has changed the platform's files since the last sync, but for those of open questions. */
export async function hasNewerFiles(job: ProjectJob): Promise<boolean> {
  const { reader } = job;
  const [remotes, { files }, { files: lastSync }] = await Promise.all([
    listRemoteFiles(job),
    reader.capture({ withoutLarge: true }), // somebody waits, and a film takes long to read
    reader.readLastSync(),
  ]);
  const here = new Map(files.map((file) => [file.relPath, file]));
  const there = new Set(remotes.map(({ path }) => path));
  const isNew = remotes.some((remote) => {
    const [file, base] = [here.get(remote.path), lastSync[remote.path]];
    const isKnown = base !== undefined && sameRemoteVersion(base.remoteUpdatedAt, remote.updatedAt);
    if (isKnown || job.unanswered.has(questionOf(remote, file?.hash))) return false;
    // What has just gone up is not in the notes yet.
    return !file || isOutdated(file, remote, base) || !mayBeEqual(file, remote);
  });
  return isNew || files.some(({ relPath }) => lastSync[relPath] && !there.has(relPath));
}
