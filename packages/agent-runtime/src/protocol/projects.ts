import type { Failure } from '@zolt/agent-protocol/failures';
import type { PushOutcome, RemoteProject } from '@zolt/sync-engine/platform/platform-records';
import type {
  ActiveProject,
  LocalProjectSummary,
  NewProjectRequest,
  OpenedProject,
  ProjectNote,
  ProjectNoteSaveResult,
  PublishRequest,
  PublishResult,
  RefusedFilesPayload,
  RestoreVersionRequest,
  RestoreVersionResult,
  SyncStatusPayload,
  VersionCreatedPayload,
  WayBackPayload,
} from '../sync/records';
import { event, message, request } from './channel';

/** Project folders, their files, their copies in the cloud, and publishing. */
export const projectChannels = {
  /** Without a path, the student chooses the folder. */
  IMPORT_FOLDER: request<[folderPath?: string], ImportFolderResult>(),
  REVEAL_IN_FOLDER: request<[relativePath: string]>(),
  WORKSPACE_LIST_DIR: request<[relativePath: string], WorkspaceDirListing>(),
  WORKSPACE_READ_FILE: request<[relativePath: string], WorkspaceFileView>(),
  WORKSPACE_IMPORT_FILES: request<[files: ImportFileItem[]], ImportFilesResult>(),
  SYNC_LIST_LOCAL: request<[], LocalProjectSummary[]>(),
  SYNC_LIST_REMOTE: request<[], RemoteProject[]>(),
  SYNC_NEW_PROJECT: request<[NewProjectRequest], OpenedProject>(),
  SYNC_OPEN_PROJECT: request<[projectId: string], OpenedProject>(),
  SYNC_PUSH: request<[], PushOutcome>(),
  SYNC_PULL: request(),
  /** Returns the files that `SYNC_PULL` would replace although their latest edits are not in the cloud. */
  SYNC_FIND_REPLACED_EDITS: request<[], string[]>(),
  /**
   * Fetches newer files from the cloud. Waits only briefly for the download to begin, so that the student can also work
   * offline.
   */
  SYNC_TAKE_NEWER_WORK: request(),
  /**
   * Sent when the student returns to the window or the computer is online again: the student may have worked on another
   * computer. Changes only files that the next sync would change anyway.
   */
  SYNC_LOOK_FOR_NEWER_WORK: message(),
  SYNC_GET_WAY_BACK: request<[], WayBackPayload | null>(),
  SYNC_GET_ACTIVE: request<[], ActiveProject | null>(),
  SYNC_SET_ACTIVE: request<[projectId: string | null]>(),
  SYNC_PUBLISH: request<[PublishRequest?], PublishResult>(),
  /**
   * Returns whether publishing could still be stopped. It is too late once the platform has been told to put the new
   * version online.
   */
  SYNC_STOP_PUBLISH: request<[], boolean>(),
  /** Returns the URL of the open project's site. Null also if the platform cannot be reached. */
  SYNC_GET_SITE: request<[], string | null>(),
  SYNC_RESTORE_VERSION: request<[RestoreVersionRequest], RestoreVersionResult>(),
  NOTES_GET: request<[projectId: string | null], ProjectNote>(),
  /**
   * `base` is the text that the student started from. If it is given, changes that were saved elsewhere since then are
   * kept.
   */
  NOTES_SAVE: request<[projectId: string | null, content: string, base?: string], ProjectNoteSaveResult>(),

  /** The payload is "data" if no code or page has changed, only data. */
  WORKSPACE_FILES_CHANGED: event<'data' | undefined>(),
  SYNC_STATUS_CHANGED: event<SyncStatusPayload>(),
  /** True while signing in, or opening another project, waits for earlier work such as an upload. */
  EARLIER_WORK_AWAITED: event<boolean>(),
  SYNC_VERSION_CREATED: event<VersionCreatedPayload>(),
  SYNC_FILES_REFUSED: event<RefusedFilesPayload>(),
};

export type ImportFolderResult =
  | { status: 'cancelled' }
  | { status: 'opened'; workspaceRoot: string }
  | { status: 'moved'; workspaceRoot: string; from: string };

/** Paths are relative to the project folder, with forward slashes; the folder itself is "". */
export interface WorkspaceDirListing {
  path: string;
  entries: WorkspaceDirEntry[];
  truncated: boolean;
}

export interface WorkspaceDirEntry {
  name: string;
  path: string;
  type: 'dir' | 'file';
}

export interface WorkspaceFileView {
  path: string;
  /** Empty unless the file is a text that can be shown. */
  content: string;
  truncated: boolean;
  tooLarge: boolean;
  binary: boolean;
  image?: { mediaType: string; dataUrl: string };
}

export interface ImportFileItem {
  name: string;
  dataBase64: string;
}

export interface ImportFilesResult {
  imported: { name: string; path: string }[];
  errors: { name: string; reason: string; failure?: Failure | undefined }[];
}
