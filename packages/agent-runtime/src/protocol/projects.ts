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
  /** Without a path the student chooses the folder. */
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
  /** The files that SYNC_PULL would replace though the cloud has no copy of them as they are. */
  SYNC_FIND_REPLACED_EDITS: request<[], string[]>(),
  /** Waits only a moment, unless files have begun to come: without the cloud, what is here has to do. */
  SYNC_TAKE_NEWER_WORK: request(),
  /** The student is back, perhaps from another computer. Changes nothing here that the next sync would not change. */
  SYNC_LOOK_FOR_NEWER_WORK: message(),
  SYNC_GET_WAY_BACK: request<[], WayBackPayload | null>(),
  SYNC_GET_ACTIVE: request<[], ActiveProject | null>(),
  SYNC_SET_ACTIVE: request<[projectId: string | null]>(),
  SYNC_PUBLISH: request<[PublishRequest?], PublishResult>(),
  /** Answers whether there was still something to stop: once it is being switched over, a site goes online. */
  SYNC_STOP_PUBLISH: request<[], boolean>(),
  /** The address of the open project's site. None also while the platform cannot be reached. */
  SYNC_GET_SITE: request<[], string | null>(),
  SYNC_RESTORE_VERSION: request<[RestoreVersionRequest], RestoreVersionResult>(),
  NOTES_GET: request<[projectId: string | null], ProjectNote>(),
  /** With the text that was there when the student began, what others have written since stays. */
  NOTES_SAVE: request<[projectId: string | null, content: string, base?: string], ProjectNoteSaveResult>(),

  /** Tells "data" when nothing else has changed, such as a program or a page. */
  WORKSPACE_FILES_CHANGED: event<'data' | undefined>(),
  SYNC_STATUS_CHANGED: event<SyncStatusPayload>(),
  /** True while signing in, or opening another project, waits for what was begun before, such as an upload. */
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
  /** Empty unless it is a text that can be shown. */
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
