import { listRemoteFiles, type ProjectJob } from '../project-job';
import { questionOf } from '../questions';
import { isOutdated, mayBeEqual, sameRemoteVersion } from './classification';

/**
 * Whether another computer has changed the platform's files since the last sync. Files with an open question do not
 * count.
 */
export async function hasNewerFiles(job: ProjectJob): Promise<boolean> {
  const { reader } = job;
  const [remotes, { files }, { files: lastSync }] = await Promise.all([
    listRemoteFiles(job),
    reader.capture({ withoutLarge: true }), // the caller waits, and large files such as videos take long
    reader.readLastSync(),
  ]);
  const here = new Map(files.map((file) => [file.relPath, file]));
  const there = new Set(remotes.map(({ path }) => path));
  const isNew = remotes.some((remote) => {
    const [file, base] = [here.get(remote.path), lastSync[remote.path]];
    const isKnown = base !== undefined && sameRemoteVersion(base.remoteUpdatedAt, remote.updatedAt);
    if (isKnown || job.unanswered.has(questionOf(remote, file?.hash))) return false;
    // A file that was just uploaded is not in the manifest yet, so equal content does not count as new.
    return !file || isOutdated(file, remote, base) || !mayBeEqual(file, remote);
  });
  return isNew || files.some(({ relPath }) => lastSync[relPath] && !there.has(relPath));
}
