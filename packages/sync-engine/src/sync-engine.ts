import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { ALWAYS_PROMPT, type ConflictPolicy } from './comparison/classification';
import { repairFolder } from './folder-repair';
import { isContentRefused, type QarnApiClient, QarnApiError } from './platform/platform-client';
import type {
  FileVersionRecord,
  PushOutcome,
  RemoteProject,
  SyncError,
  VersionRestoreResponse,
} from './platform/platform-records';
import { type CapturedFiles, createFolderReader, type FolderReader } from './project/folder-capture';
import type { ZoltIgnorer } from './project/ignorer';
import type { FileSnapshot } from './project/project-files';
import type { ProjectFolder } from './project/project-folder';
import {
  createWorkspaceFolder,
  type LocalProject,
  listLocalProjects,
  newWorkspaceMeta,
  projectFolder,
  readWayBack,
  type WayBack,
  wayBackTo,
  writeWayBack,
} from './project/workspace-store';
import { type ProjectJob, type RecordedVersion, uploadBinaryBlob } from './project-job';
import {
  type FilesBefore,
  fillFolder,
  findReplacedEdits,
  findUnfinishedPull,
  noteRestoreBegun,
  pullFolder,
  removeFiles,
} from './pull';
import { pushFolder } from './push';
import { logSyncError, toSyncError } from './sync-errors';
import { recordVersion, type VersionDetails } from './versions';
import { FileWatcher } from './watch/file-watcher';

export interface SyncEngineOptions {
  /** A project's folder is this root joined with the project's slug. */
  workspaceRoot: string;
  /** Without an abort signal: what has begun must not be cut off between platform and disk. */
  apiClient: QarnApiClient;
  ignorer: ZoltIgnorer;
  /** Opens a folder, so that no program can make another one out of it. */
  holdFolder: ProjectFolder['hold'];
  /** How long a folder must be quiet before it is pushed; 30 s by default. */
  debounceMs?: number;
  /** `ALWAYS_PROMPT` by default. */
  conflictPolicy?: ConflictPolicy;
}

export interface SyncStatus {
  kind: 'syncing' | PushOutcome | 'offline' | 'error';
  projectId: string;
  /** Only with "offline" and "error". */
  error?: SyncError;
  /** Epoch milliseconds. */
  updatedAt: number;
}

export interface SnapshotOptions extends VersionDetails {
  /** A look at the folder from `captureFiles`, when the version must show an earlier moment than its turn. */
  files?: Promise<CapturedFiles>;
  /** False records the version and leaves the platform's current files as they are. */
  push?: boolean;
}

export interface RestoreOptions {
  label?: string;
  /** Makes a version of the folder before. */
  kept?: VersionDetails;
}

interface EngineEvents {
  status: [SyncStatus];
  /** Told once of each file that has no earlier versions, because the platform refuses it. */
  refused: [files: { projectId: string; paths: string[] }];
}

interface AttachedProject {
  projectId: string;
  slug: string;
  folder: ProjectFolder;
  watcher: FileWatcher;
  reader: FolderReader;
  /** The agent's turns that run now, each with the first version since: its parent is how the project was before. */
  turns: Map<string, FileVersionRecord | undefined>;
  /** The files of which "refused" has told. */
  refused: Set<string>;
  /** Questions that were left open. They come again once one of the two sides has changed. */
  unanswered: Set<string>;
}

const NOT_ATTACHED = 'project_not_attached';

/**
 * Mirrors the folders under one projects root to their projects on the web platform. A folder is pushed whenever it
 * has been quiet for a while; the platform's files come down only when somebody asks.
 */
export class SyncEngine extends EventEmitter<EngineEvents> {
  readonly #options: SyncEngineOptions;
  readonly #attached = new Map<string, AttachedProject>();
  /** The end of each project's queue of operations. */
  readonly #tails = new Map<string, Promise<unknown>>();

  constructor(options: SyncEngineOptions) {
    super();
    this.#options = options;
  }

  listLocal(): Promise<LocalProject[]> {
    return listLocalProjects(this.#options.workspaceRoot);
  }

  /** Makes, attaches and fills the folder of `remote.slug`, watches it, and gives its path. */
  async createLocalProjectFromRemote(remote: RemoteProject): Promise<string> {
    const { id: projectId, slug } = remote;
    const folder = await createWorkspaceFolder(this.#options.workspaceRoot, slug, newWorkspaceMeta(remote));
    this.detach(projectId);
    const project = this.#addProject(projectId, slug);
    await this.pull(projectId);
    if (this.#attached.get(projectId) === project) project.watcher.start();
    return folder;
  }

  /** For a folder of the project's name whose notes are lost. Any other stays as it is. */
  repairFolder(remote: RemoteProject): Promise<void> {
    return repairFolder(this.#folder(remote.slug), remote, this.#options);
  }

  /**
   * Does nothing for a project that is attached already, even under another slug. What was edited before is pushed too
   * once the folder has been quiet.
   */
  attach(projectId: string, slug: string): void {
    if (this.#attached.has(projectId)) return;
    const { watcher } = this.#addProject(projectId, slug);
    watcher.start();
    watcher.awaitQuiet();
  }

  /** What runs already still finishes; what waits in the project's queue fails. */
  detach(projectId: string): void {
    this.#attached.get(projectId)?.watcher.stop();
    this.#attached.delete(projectId);
  }

  detachAll(): void {
    for (const projectId of [...this.#attached.keys()]) this.detach(projectId);
  }

  /** A push that tells its progress as "status" events. Being offline is no failure here. */
  async sync(projectId: string): Promise<void> {
    const tell = (status: Pick<SyncStatus, 'kind' | 'error'>) =>
      this.emitStatus({ ...status, projectId, updatedAt: Date.now() });
    tell({ kind: 'syncing' });
    let outcome: PushOutcome;
    try {
      outcome = await this.push(projectId);
    } catch (error) {
      const isOffline = error instanceof QarnApiError && error.status === 0;
      if (!isOffline) logSyncError(projectId, error);
      tell({ kind: isOffline ? 'offline' : 'error', error: toSyncError(error) });
      if (isOffline) return;
      throw error;
    }
    tell({ kind: outcome });
  }

  /** Gives the storage key of a binary file's bytes; a text needs none. */
  uploadBinaryBlob(
    projectId: string,
    file: Pick<FileSnapshot, 'relPath' | 'content' | 'bytes' | 'mimeType'>,
  ): Promise<string | undefined> {
    return uploadBinaryBlob({ api: this.#options.apiClient, projectId }, file);
  }

  /** With `asksAgain` the questions come back that nobody has answered. */
  push(projectId: string, { asksAgain = false } = {}): Promise<PushOutcome> {
    return this.runExclusive(projectId, async () => {
      const job = this.#job(projectId);
      if (asksAgain) job.unanswered.clear();
      const turns = [...(this.#attached.get(projectId)?.turns ?? [])];
      const [turnId] = turns.find(([, first]) => !first) ?? [];
      if (turnId === undefined) return pushFolder(job);
      const captured = await this.#capture(projectId);
      await this.#recordVersion(job, { source: 'ai_turn', turnId }, captured).catch((error) =>
        console.warn('[sync] no version of what an unfinished turn has changed', error),
      );
      return pushFolder(job, captured);
    });
  }

  /** A long turn's edits are pushed before it ends. They become a version first: it alone leads back to before. */
  beginTurn(projectId: string, turnId: string): void {
    this.#attached.get(projectId)?.turns.set(turnId, undefined);
  }

  /** Gives the first version since the turn began, or since another one ended. */
  endTurn(projectId: string, turnId: string): FileVersionRecord | undefined {
    const turns = this.#attached.get(projectId)?.turns;
    const first = turns?.get(turnId);
    turns?.delete(turnId);
    for (const other of turns?.keys() ?? []) turns?.set(other, undefined); // one turn at a time changes files
    return first;
  }

  /** What somebody has edited here since the last sync, and a pull would replace. */
  findReplacedEdits(projectId: string): Promise<string[]> {
    return this.runExclusive(projectId, async () => findReplacedEdits(this.#job(projectId)));
  }

  /** Overwrites the folder's files by the platform's, without a question. `kept` makes a version of them before. */
  pull(projectId: string, kept?: VersionDetails): Promise<void> {
    return this.#bringDown(projectId, async () => {
      const job = this.#job(projectId);
      if (!kept) return pullFolder(job);
      const { version, ...before } = await this.#keepFiles(job, kept);
      if (version) await writeWayBack(job.folder.path, wayBackTo(version));
      return pullFolder(job, before);
    });
  }

  /** Brings what a first pull that broke off did not get to. Nothing that was written since is replaced. */
  finishFirstPull(projectId: string): Promise<void> {
    return this.runExclusive(projectId, async () => fillFolder(this.#job(projectId)));
  }

  /** Looks at the folder at once, without waiting for the project's other operations. */
  captureFiles(projectId: string): Promise<CapturedFiles> {
    const files = this.#capture(projectId);
    files.catch(() => undefined); // whoever waits for it later sees the failure
    return files;
  }

  /** Records the folder's changes since the last push as a version, null when there are none, and pushes them. */
  createSnapshot(
    projectId: string,
    { files, push = true, ...details }: SnapshotOptions,
  ): Promise<{ version: FileVersionRecord | null }> {
    return this.runExclusive(projectId, async () => {
      const job = this.#job(projectId);
      const captured = await (files ?? this.#capture(projectId));
      const { version } = await this.#recordVersion(job, details, captured);
      if (version && push) {
        await pushFolder(job, captured).catch((error) => {
          if (!isContentRefused(error)) throw error; // the version stands without that file
        });
      }
      return { version };
    });
  }

  /** Brings the platform back to a version, and then the folder to the platform's files. What is written since stays. */
  restoreVersion(
    projectId: string,
    versionId: string,
    { kept, ...options }: RestoreOptions = {},
  ): Promise<VersionRestoreResponse> {
    return this.#bringDown(projectId, async () => {
      const { apiClient } = this.#options;
      if (!this.#attached.has(projectId)) {
        await apiClient.restoreVersion(projectId, versionId, options);
        throw new Error(NOT_ATTACHED);
      }
      const job = this.#job(projectId);
      // Made in any case: the answer, which names the platform's own version of the state before, may get lost.
      const { version, ...before } = kept
        ? await this.#keepFiles(job, { ...kept, isAlwaysMade: true })
        : { ...(await job.reader.capture()), version: null };
      const takeNotesBack = await noteRestoreBegun(job, version && wayBackTo(version));
      const answer = await apiClient.restoreVersion(projectId, versionId, options).catch(async (error) => {
        const isRefused = error instanceof QarnApiError && error.status >= 400 && error.status < 500;
        if (isRefused) await takeNotesBack();
        throw error;
      });
      if (!version) await writeWayBack(job.folder.path, wayBackTo(answer.safetyNetVersion));
      // First, so that a pull that breaks off leaves no removed file that the next push would bring back.
      await removeFiles(job, answer.restored.deletedPaths, before);
      await pullFolder(job, before);
      return answer;
    });
  }

  /** Leads to how the project was before the platform's files last replaced those of the folder. */
  async findWayBack(projectId: string): Promise<WayBack | undefined> {
    const folder = this.folderOf(projectId);
    return folder === undefined ? undefined : readWayBack(folder);
  }

  /** Whether files of the platform are still missing here, which a pull or a restore has begun to bring. */
  async isPullUnfinished(projectId: string): Promise<boolean> {
    const project = this.#attached.get(projectId);
    return project !== undefined && (await findUnfinishedPull(project)) !== undefined;
  }

  /** Runs after everything asked of the project before, whether that succeeded or not. */
  runExclusive<T>(projectId: string, operation: () => Promise<T>): Promise<T> {
    const result = (this.#tails.get(projectId) ?? Promise.resolve()).then(operation);
    this.#tails.set(
      projectId,
      result.catch(() => undefined), // the caller sees the failure; the queue only needs the order
    );
    return result;
  }

  /** None for a project that is not attached. */
  folderOf(projectId: string): string | undefined {
    return this.#attached.get(projectId)?.folder.path;
  }

  emitStatus(status: SyncStatus): void {
    this.emit('status', status);
  }

  async #bringDown<T>(projectId: string, operation: () => Promise<T>): Promise<T> {
    try {
      return await this.runExclusive(projectId, operation);
    } finally {
      await this.#finishSoon(projectId);
    }
  }

  /** What has begun to come down comes to its end also when nothing changes here any more. */
  async #finishSoon(projectId: string): Promise<void> {
    if (await this.isPullUnfinished(projectId)) this.#attached.get(projectId)?.watcher.awaitQuiet();
  }

  async #capture(projectId: string): Promise<CapturedFiles> {
    return this.#job(projectId).reader.capture({ withTexts: true });
  }

  async #keepFiles(job: ProjectJob, details: VersionDetails): Promise<FilesBefore & RecordedVersion> {
    const captured = await this.#capture(job.projectId);
    return { ...captured, ...(await this.#recordVersion(job, details, captured)) };
  }

  async #recordVersion(
    job: ProjectJob,
    details: VersionDetails,
    captured: CapturedFiles,
  ): Promise<RecordedVersion> {
    const { version, refused } = await recordVersion(job, details, captured);
    const { turns, refused: told } = this.#attached.get(job.projectId) ?? {};
    for (const [turnId, first] of turns ?? []) if (version && !first) turns?.set(turnId, version);
    const paths = refused.filter((path) => !told?.has(path));
    for (const path of paths) told?.add(path);
    if (paths.length > 0) this.emit('refused', { projectId: job.projectId, paths });
    return { version, refused };
  }

  #folder(slug: string): ProjectFolder {
    const { workspaceRoot, holdFolder } = this.#options;
    return { path: projectFolder(workspaceRoot, slug), hold: holdFolder };
  }

  #addProject(projectId: string, slug: string): AttachedProject {
    const { ignorer, debounceMs } = this.#options;
    const folder = this.#folder(slug);
    // One that was deleted would take the new project's folder for its own that is back.
    for (const other of [...this.#attached.values()]) if (other.slug === slug) this.detach(other.projectId);
    const watcher = new FileWatcher({ rootPath: folder.path, ignorer, debounceMs });
    watcher.onEvent(({ kind }) => {
      if (kind !== 'idle') return;
      const synced = this.sync(projectId).catch(() => undefined); // it has told of the failure itself
      void synced.then(() => this.#finishSoon(projectId));
    });
    const project = {
      projectId,
      slug,
      folder,
      watcher,
      reader: createFolderReader(folder, ignorer),
      turns: new Map(),
      refused: new Set<string>(),
      unanswered: new Set<string>(),
    };
    this.#attached.set(projectId, project);
    return project;
  }

  #job(projectId: string): ProjectJob {
    const project = this.#attached.get(projectId);
    if (!project) throw new Error(NOT_ATTACHED);
    const { apiClient, ignorer, conflictPolicy = ALWAYS_PROMPT } = this.#options;
    const { folder, reader, unanswered } = project;
    const job: ProjectJob = {
      projectId,
      folder,
      reader,
      ignorer,
      api: apiClient,
      decide: conflictPolicy,
      unanswered,
      keepFiles: () =>
        this.#keepFiles(job, {
          source: 'pre_ai_turn_guard',
          turnId: `sync_${randomUUID()}`,
          isAlwaysMade: true,
        }),
    };
    return job;
  }
}
