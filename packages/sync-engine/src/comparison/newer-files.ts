import { listRemoteFiles, type ProjectJob } from '../project-job';
import { mayBeEqual, sameRemoteVersion } from './classification';

/** Whether another computer has changed the platform's files since the last sync. */
export async function hasNewerFiles(job: ProjectJob): Promise<boolean> {
  const { reader } = job;
  const [remotes, { files }, { files: lastSync }] = await Promise.all([
    listRemoteFiles(job),
    reader.capture(),
    reader.readLastSync(),
  ]);
  const here = new Map(files.map((file) => [file.relPath, file]));
  const there = new Set(remotes.map(({ path }) => path));
  const isNew = remotes.some((remote) => {
    const [file, base] = [here.get(remote.path), lastSync[remote.path]];
    const isKnown = base !== undefined && sameRemoteVersion(base.remoteUpdatedAt, remote.updatedAt);
    return !isKnown && !(file && mayBeEqual(file, remote)); // what has just gone up is not in the notes yet
  });
  return isNew || files.some(({ relPath }) => lastSync[relPath] && !there.has(relPath));
}
