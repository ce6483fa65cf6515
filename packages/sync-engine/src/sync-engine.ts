import type { EventEmitter } from 'node:events';
import type { ConflictPolicy } from './classification';
import type { ZoltIgnorer } from './ignorer';
import type { QarnApiClient } from './platform-client';
import type { FileVersionRecord, RemoteProject, SyncError, VersionRestoreResponse } from './platform-records';
import type { FileSnapshot } from './project-files';
import type { LocalProject } from './workspace-store';

export interface SyncEngineOptions {
  /** A project's folder is this root joined with the project's slug. */
  workspaceRoot: string;
  /** Without an abort signal: what has begun must not be cut off between platform and disk. */
  apiClient: QarnApiClient;
  ignorer: ZoltIgnorer;
  /** How long a folder must be quiet before it is pushed; 30 s by default. */
  debounceMs?: number;
  /** `ALWAYS_PROMPT` by default. */
  conflictPolicy?: ConflictPolicy;
}

export interface SyncStatus {
  kind: 'syncing' | 'idle' | 'offline' | 'error';
  projectId: string;
  /** Only with "offline" and "error". */
  error?: SyncError;
  /** Epoch milliseconds. */
  updatedAt: number;
}

export interface SnapshotOptions {
  /** "pre_ai_turn_guard" or "ai_turn". */
  source: string;
  turnId: string;
  label?: string;
  /** A look at the folder from `captureFiles`, when the version must show an earlier moment than its turn. */
  files?: Promise<CapturedFiles>;
  /** False records the version and leaves the platform's current files as they are. */
  push?: boolean;
}

/** A project's files as they stood at one moment. Only the engine looks inside. */
export interface CapturedFiles {
  readonly capturedAt: number;
}

/** Mirrors the folders under one projects root to their projects on the web platform. */
export declare class SyncEngine extends EventEmitter<{ status: [SyncStatus] }> {
  constructor(options: SyncEngineOptions);
  listLocal(): Promise<LocalProject[]>;
  /** Makes, attaches and fills the folder of `remote.slug`, watches it, and gives its path. */
  createLocalProjectFromRemote(remote: RemoteProject): Promise<string>;
  attach(projectId: string, slug: string): void;
  detach(projectId: string): void;
  detachAll(): void;
  /** A push that tells its progress as "status" events. Resolves when the platform cannot be reached. */
  sync(projectId: string): Promise<void>;
  uploadBinaryBlob(projectId: string, file: Omit<FileSnapshot, 'content'>): Promise<string | undefined>;
  push(projectId: string): Promise<void>;
  pull(projectId: string): Promise<void>;
  /** Looks at the folder at once, without waiting for the project's other operations. */
  captureFiles(projectId: string): Promise<CapturedFiles>;
  /** The version is null when nothing changed. */
  createSnapshot(projectId: string, options: SnapshotOptions): Promise<{ version: FileVersionRecord | null }>;
  restoreVersion(
    projectId: string,
    versionId: string,
    options?: { label?: string },
  ): Promise<VersionRestoreResponse>;
  /** Runs after everything asked of the project before. */
  runExclusive<T>(projectId: string, operation: () => Promise<T>): Promise<T>;
  resolveFolderPath(projectId: string): string;
  emitStatus(status: SyncStatus): void;
}
