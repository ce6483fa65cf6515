import type { Failure } from '@zolt/agent-protocol/failures';
/** Records of the web platform, as far as the program reads them. Times are ISO 8601 texts. */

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
  /** The state just before the restore, which the platform records by itself. */
  safetyNetVersion: FileVersionRecord;
  restored: { versionId: string; fileCount: number; deletedPaths: string[] };
}

export interface ProjectKeyRecord {
  /** "active" marks the key in force. */
  status: string;
  keyPrefix: string;
}

/** The raw key is given only in the answer that makes it. */
export interface RotatedProjectKey {
  key: string;
  keyPrefix: string;
}

/**
 * How a push has ended: "conflict" when it has left files alone because nobody has said which side to keep, "behind" when
 * the folder still has older files than the platform, which come down only when somebody asks.
 */
export type PushOutcome = 'idle' | 'conflict' | 'behind';

/** A failure as the status line shows it. */
export interface SyncError {
  message: string;
  /** Of the platform's answer, 0 when none came. */
  status?: number;
  code?: string;
  failure?: Failure;
}
