import type { Failure } from '@zolt/agent-protocol/failures';
/** Records of the web platform, limited to the fields that this program reads. Times are ISO 8601 strings. */

export interface RemoteProject {
  id: string;
  slug: string;
  name: string;
  template: string;
  visibility: string;
  createdAt: string;
  updatedAt: string;
  /** The subdomain label of the project's site, once it has been published. */
  shortShareId?: string | null;
}

export interface NewRemoteProject {
  name: string;
  slug: string;
  template: string;
  visibility?: string;
}

export interface RemoteFile {
  /** Relative to the project, with forward slashes. */
  path: string;
  /** Null for a binary file. */
  content: string | null;
  /** Where the platform keeps the bytes of a binary file. */
  storageObjectPath?: string | null;
  sizeBytes: number;
  mimeType: string;
  /** Changes with every write of the file. */
  updatedAt: string;
}

export interface RemoteFileInput {
  path: string;
  content: string | null;
  storageObjectPath: string | null;
  sizeBytes: number;
  mimeType: string;
}

export interface FileVersionRecord {
  id: string;
  parentVersionId: string | null;
  sourceTurnId: string | null;
  source: string;
  createdAt: string;
}

export type VersionChangeInput =
  | {
      path: string;
      kind: 'upsert';
      content: string | null;
      storageObjectPath: string | null;
      sizeBytes: number;
      mimeType: string | null;
    }
  | { path: string; kind: 'delete' };

export interface NewVersion {
  source: string;
  sourceTurnId: string;
  label: string | null;
  changes: VersionChangeInput[];
}

export interface VersionQuery {
  limit?: number;
  beforeCreatedAt?: string;
  sourceTurnId?: string;
}

export interface VersionRestoreResponse {
  /** The version from just before the restore, which the platform makes by itself. */
  safetyNetVersion: FileVersionRecord;
  restored: { versionId: string; fileCount: number; deletedPaths: string[] };
}

export interface ProjectKeyRecord {
  /** "active" for the current key. */
  status: string;
  keyPrefix: string;
}

/** The platform returns the whole key only once, when it is created. */
export interface RotatedProjectKey {
  key: string;
  keyPrefix: string;
}

/**
 * How a push ended: "conflict" if files still wait for a decision, "behind" if the platform has newer copies of files,
 * which only a pull downloads.
 */
export type PushOutcome = 'idle' | 'conflict' | 'behind';

/** A failure as the status line shows it. */
export interface SyncError {
  message: string;
  /** HTTP status, as in `QarnApiError`. */
  status?: number;
  code?: string;
  failure?: Failure;
}
