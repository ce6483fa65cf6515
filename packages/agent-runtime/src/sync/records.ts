import type { PushOutcome, SyncError } from '@zolt/sync-engine/platform/platform-records';

/** The project whose folder the agent works in and whose changes go to the platform. */
export interface ActiveProject {
  projectId: string;
  /** The folder's own name. */
  slug: string;
  name: string;
  folderPath: string;
}

/** One folder of the account's projects. */
export interface LocalProjectSummary {
  slug: string;
  folderPath: string;
  /** Null when the folder belongs to no platform project. */
  projectId: string | null;
  name: string;
}

export interface NewProjectRequest {
  name: string;
  slug: string;
  /** "dynamic" by default. */
  template?: string;
  visibility?: string;
}

export interface OpenedProject {
  projectId: string;
  slug: string;
  folderPath: string;
}

export interface RestoreVersionRequest {
  versionId: string;
  label?: string;
}

export interface RestoreVersionResult {
  /** The state just before the restore, with the edits that only this computer had. */
  wayBackVersionId: string;
  /** The state of the platform's files just before. */
  safetyNetVersionId: string;
  restoredVersionId: string;
  fileCount: number;
  deletedPaths: string[];
}

/** The version of how the project was before files of the platform last replaced those of its folder. */
export interface WayBackPayload {
  versionId: string;
  /** ISO 8601. */
  createdAt: string;
}

export interface SyncStatusPayload {
  /** "unsynced" when the project was edited since its last sync. */
  kind: PushOutcome | 'unsynced' | 'syncing' | 'offline' | 'error' | 'detached';
  /** Null when no project is active. */
  projectId: string | null;
  projectName?: string | null;
  /** Only a status about the active project names its folder. */
  folderPath?: string | null;
  /** A line for the status bar. */
  detail?: string;
  error?: SyncError;
  /** Epoch milliseconds. */
  updatedAt: number;
}

export interface VersionCreatedPayload {
  projectId: string;
  versionId: string;
  parentVersionId: string | null;
  /** The turn of the agent that the version belongs to. */
  sourceTurnId: string | null;
  /** "pre_ai_turn_guard" or "ai_turn". */
  source: string;
  createdAt: string;
}

/** Files that have no earlier versions, because the platform does not take them. */
export interface RefusedFilesPayload {
  projectId: string;
  /** Relative to the project. */
  paths: string[];
}

export interface PublishRequest {
  /** The folder to publish, relative to the project. */
  outputSubdir?: string;
  /** The wished name of the site. */
  subdomain?: string;
}

export interface PublishResult {
  url: string;
  absoluteUrl: string;
  /** The name that the site got. */
  shortShareId: string;
  revision: number;
  sizeBytes: number;
  fileCount: number;
  deployedAt: string;
  /** What was published, relative to the project; empty for all of it. */
  outputDir: string;
  /** The folders to choose from, when there are several. */
  candidates: string[];
}

export interface ProjectNote {
  /** There is a project, and the platform answered. */
  available: boolean;
  content: string;
  updatedAt: string | null;
}

export interface ProjectNoteSaveResult extends Omit<ProjectNote, 'content'> {
  /** The note's text where it is not the one that was sent, because somebody else has written too. */
  merged?: string;
}
