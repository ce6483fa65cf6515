import type { PushOutcome, SyncError } from '@zolt/sync-engine/platform/platform-records';

/** The project whose folder the agent works in and whose changes go to the platform. */
export interface ActiveProject {
  projectId: string;
  /** The name of the project's folder. */
  slug: string;
  name: string;
  folderPath: string;
}

/** One of the account's project folders on this computer. */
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
  /** The state before the restore, including edits that were not pushed yet. Several restores in a row count as one. */
  wayBackVersionId: string;
  /** The platform's files just before the restore. */
  safetyNetVersionId: string;
  restoredVersionId: string;
  fileCount: number;
  deletedPaths: string[];
}

/**
 * The version with the project as it was before files from the cloud last replaced local ones. Several restores in a
 * row count as one.
 */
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
  /** Set only if the status is about the active project. */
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

/** Files that have no earlier versions, because the platform does not accept them. */
export interface RefusedFilesPayload {
  projectId: string;
  /** Relative to the project. */
  paths: string[];
}

export interface PublishRequest {
  /** The folder to publish, relative to the project. */
  outputSubdir?: string;
  /** The subdomain that the student wants for the site. */
  subdomain?: string;
}

export interface PublishResult {
  url: string;
  absoluteUrl: string;
  /** The subdomain that the site got. */
  shortShareId: string;
  revision: number;
  sizeBytes: number;
  fileCount: number;
  deployedAt: string;
  /** The published folder, relative to the project; empty for the project folder itself. */
  outputDir: string;
  /** The folders that could be published, if there are several. */
  candidates: string[];
}

export interface ProjectNote {
  /** Whether there is a project and the platform responded. */
  available: boolean;
  content: string;
  updatedAt: string | null;
}

export interface ProjectNoteSaveResult extends Omit<ProjectNote, 'content'> {
  /** The saved text if it differs from the text that was sent, because the note was edited elsewhere too. */
  merged?: string;
}
