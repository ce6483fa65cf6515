import type { RemoteFile } from '../platform/platform-records';
import type { ManifestEntry } from '../project/workspace-store';
import { sameRemoteVersion } from './classification';
import { foldersOf } from './name-clashes';

/**
 * What a push does with a platform file that is missing from the folder: delete it from the platform, leave it for a
 * later push, or ask which side wins.
 */
export type MissingVerdict = 'delete' | 'leave' | 'ask';

/** The state of both sides after a push has uploaded the folder's files. */
export interface SettledFolder {
  /** Paths of the folder's files. */
  files: readonly string[];
  remotes: ReadonlyMap<string, RemoteFile>;
  lastSync: Readonly<Record<string, ManifestEntry | undefined>>;
  /** The files on which both sides agree by now, by path. */
  agreed: ReadonlyMap<string, ManifestEntry | undefined>;
  /** Returns the new path of a file that the app itself has moved. */
  placeOf(path: string): string | undefined;
}

/** Avoids questions about files that were only moved, or that gave way to a folder of the same name. */
export function createMissingFileClassifier({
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
    const newPath = placeOf(path);
    if (newPath === undefined || !paths.has(newPath)) return 'ask';
    return hashes.has(newPath) ? 'delete' : 'leave';
  };

  /**
   * Whether the platform still has the agreed copy: this push uploaded it, or no other computer has changed it since.
   */
  function isOnPlatform(path: string, { remoteUpdatedAt }: ManifestEntry): boolean {
    const remote = remotes.get(path);
    const isSent = remoteUpdatedAt !== lastSync[path]?.remoteUpdatedAt;
    return isSent || (remote !== undefined && sameRemoteVersion(remote.updatedAt, remoteUpdatedAt));
  }
}
