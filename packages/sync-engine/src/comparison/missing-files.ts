import type { RemoteFile } from '../platform/platform-records';
import type { ManifestEntry } from '../project/workspace-store';
import { sameRemoteVersion } from './classification';
import { foldersOf } from './name-clashes';

/**
 * What a push does with a file of the platform that the folder lacks: delete it there too, leave it for a later push,
 * or ask what has become of it.
 */
export type MissingVerdict = 'delete' | 'leave' | 'ask';

/** Both sides after a push has sent what the folder has. */
export interface SettledFolder {
  /** The paths of its files. */
  files: readonly string[];
  remotes: ReadonlyMap<string, RemoteFile>;
  lastSync: Readonly<Record<string, ManifestEntry | undefined>>;
  /** What both sides agree on by now. */
  agreed: ReadonlyMap<string, ManifestEntry | undefined>;
  /** Where the app itself has put a file. */
  placeOf(path: string): string | undefined;
}

/** Nobody need be asked about a file that was only moved, or that has made room for others of its name. */
export function createMissingFileJudge({
  files,
  remotes,
  lastSync,
  agreed,
  placeOf,
}: SettledFolder): (remote: RemoteFile) => MissingVerdict {
  const hashes = new Map<string, string>();
  for (const [path, entry] of agreed) if (entry && isOnPlatform(path, entry)) hashes.set(path, entry.hash);
  const contents = new Set(hashes.values());
  const paths = new Set(files);
  const folders = foldersOf(files);

  return ({ path, updatedAt }) => {
    const base = lastSync[path];
    if (!base || !sameRemoteVersion(base.remoteUpdatedAt, updatedAt)) return 'ask';
    if (contents.has(base.hash) || folders.has(path)) return 'delete';
    const place = placeOf(path);
    if (place === undefined || !paths.has(place)) return 'ask';
    return hashes.has(place) ? 'delete' : 'leave';
  };

  /** Another computer may have changed the platform's copy since; or it was sent just now. */
  function isOnPlatform(path: string, { remoteUpdatedAt }: ManifestEntry): boolean {
    const remote = remotes.get(path);
    const isSent = remoteUpdatedAt !== lastSync[path]?.remoteUpdatedAt;
    return isSent || (remote !== undefined && sameRemoteVersion(remote.updatedAt, remoteUpdatedAt));
  }
}
