import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { failureError } from '@zolt/agent-protocol/failures';
import { ALWAYS_PROMPT, type ConflictPolicy } from './comparison/classification';
import { hasEdits } from './comparison/edits';
import { hasNewerFiles } from './comparison/newer-files';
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
import { scanFolder } from './project/folder-scan';
import type { ZoltIgnorer } from './project/ignorer';
import type { FileSnapshot } from './project/project-files';
import type { ProjectFolder } from './project/project-folder';
import {
  createWorkspaceFolder,
  type LocalProject,
  listLocalProjects,
  newWorkspaceMeta,
  projectFolder,
  type WayBack,
} from './project/workspace-store';
import { type ProjectJob, type RecordedVersion, uploadBinaryBlob } from './project-job';
import { createProjectQueues } from './project-queues';
import {
  type FilesBefore,
  fillFolder,
  findHalfRestore,
  findReplacedEdits,
  findUnfinishedPull,
  pullFolder,
} from './pull';
import { pushFolder } from './push';
import { restoreFolder } from './restore';
import { isTemporary, logSyncError, toSyncError } from './sync-errors';
import { createTurnVersions, type TurnVersion, type TurnVersions } from './turn-versions';
import { recordVersion, type VersionDetails } from './versions';
import { FileWatcher } from './watch/file-watcher';
import { findWayBack, noteWayBack } from './way-back';

export interface SyncEngineOptions {
  /** A project's folder is this root joined with the project's slug. */
  workspaceRoot: string;
  /** Must not have an abort signal: a pull or restore must not stop half-way. */
  apiClient: QarnApiClient;
  ignorer: ZoltIgnorer;
  /** Opens a folder, so that no program can replace it with another one. */
  holdFolder: ProjectFolder['hold'];
  /** How long a folder must be quiet before it is pushed; 30 s by default. */
  debounceMs?: number;
  /** `ALWAYS_PROMPT` by default. */
  conflictPolicy?: ConflictPolicy;
}

export interface SyncStatus {
  /** "unsynced" if the folder was edited since the last sync. */
  kind: 'unsynced' | 'syncing' | PushOutcome | 'offline' | 'error';
  projectId: string;
  /** Only with "offline" and "error". */
  error?: SyncError;
  /** Epoch milliseconds. */
  updatedAt: number;
}

export interface RestoreOptions {
  label?: string;
  /** If set, a version of the folder with these details is made before the restore. */
  kept?: VersionDetails;
}

interface EngineEvents {
  status: [SyncStatus];
  /** A version from before or after a turn of the agent was made, perhaps long after the turn. */
  turnVersion: [version: TurnVersion & { projectId: string }];
  /** Emitted once for each file that gets no versions, because the platform refuses it. */
  refused: [files: { projectId: string; paths: string[] }];
}

interface AttachedProject {
  projectId: string;
  slug: string;
  folder: ProjectFolder;
  watcher: FileWatcher;
  reader: FolderReader;
  turns: TurnVersions;
  refusals: ProjectJob['refusals'];
  /** Whether the last push failed, left a question open or found newer files on the platform. */
  isUnsettled: boolean;
  /** Keys of unanswered questions. A question comes again once one of its two copies has changed. */
  unanswered: Set<string>;
  /** Time of the last check for newer files on the platform, in epoch milliseconds. */
  lastCheckAt: number;
}

const NOT_ATTACHED = 'project_not_attached';
/** Minimum time between two checks for newer files, because listing a large project takes long. */
const CHECK_INTERVAL_MS = 5 * 60_000;

/**
 * Syncs the folders of one root with their projects on the web platform. A folder is pushed whenever it has been quiet
 * for a while. A push also downloads files that another computer has created or moved. A file that
 * another computer has edited is replaced only by a pull, or by a push if that is the answer to a question.
 */
export class SyncEngine extends EventEmitter<EngineEvents> {
  readonly #options: SyncEngineOptions;
  readonly #attached = new Map<string, AttachedProject>();
  readonly #queues = createProjectQueues();
  /** The last check for edits in each project, until another operation of the project is queued. */
  readonly #editChecks = new Map<string, { coversAllEdits: boolean }>();
  #uploads = new AbortController();

  constructor(options: SyncEngineOptions) {
    super();
    this.#options = options;
  }

  listLocal(): Promise<LocalProject[]> {
    return listLocalProjects(this.#options.workspaceRoot);
  }

  /** Creates, fills and watches the folder of `remote.slug`, and returns its path. */
  async createLocalProjectFromRemote(remote: RemoteProject): Promise<string> {
    const { id: projectId, slug } = remote;
    const folder = await createWorkspaceFolder(this.#options.workspaceRoot, slug, newWorkspaceMeta(remote));
    this.detach(projectId);
    const project = this.#addProject(projectId, slug);
    await this.finishFirstPull(projectId);
    if (this.#attached.get(projectId) === project) project.watcher.start();
    return folder;
  }

  /** Links the folder with the project's name to the project again if its metadata is lost but enough files match. */
  repairFolder(remote: RemoteProject): Promise<void> {
    return repairFolder(this.#folder(remote.slug), remote, this.#options);
  }

  /**
   * Watches the project's folder, and pushes earlier edits once the folder has been quiet. A project that is already
   * attached keeps its folder, even if the slug differs, and is pushed only if its last push left something to do.
   */
  attach(projectId: string, slug: string): void {
    const known = this.#attached.get(projectId);
    const project = known ?? this.#addProject(projectId, slug);
    if (!known) {
      project.isUnsettled = true; // the folder may have been edited before
      project.watcher.start();
    }
    if (project.isUnsettled) project.watcher.awaitQuiet();
  }

  /**
   * Syncs at once if another computer has changed something, and reports nothing otherwise. Can be called whenever the
   * student returns: it checks only every few minutes, unless the project is just opening. Never throws.
   */
  async lookForNewerFiles(projectId: string, { isOpening = false } = {}): Promise<void> {
    const project = this.#attached.get(projectId);
    if (!project) return;
    const now = Date.now(); // this clock keeps counting while the computer sleeps, but may be set back
    const isRecent = Math.abs(now - project.lastCheckAt) < CHECK_INTERVAL_MS;
    if (isOpening ? project.isUnsettled : isRecent) return; // the push of an unsettled project checks, too
    if (!isOpening) project.lastCheckAt = now;
    const isNew = await this.hasNewerFiles(projectId).catch(() => undefined);
    if (isNew === false || this.#attached.get(projectId) !== project) return;
    project.watcher.awaitQuiet(); // syncs later too: a computer that wakes up may still be offline
    // An interrupted restore is not synced yet: if it is repeated before the next sync, it can still be undone.
    if (isNew && (await findUnfinishedPull(project)) !== 'restore') project.watcher.flush();
  }

  /** Running operations still finish, but queued ones fail. */
  detach(projectId: string): void {
    this.#attached.get(projectId)?.watcher.stop();
    this.#attached.delete(projectId);
  }

  detachAll(): void {
    for (const projectId of [...this.#attached.keys()]) this.detach(projectId);
  }

  /** Syncs all folders with waiting changes at once. Resolves when no operation is running any more. */
  async syncNow(): Promise<void> {
    for (const { watcher } of [...this.#attached.values()]) watcher.flush();
    await this.#queues.idle();
  }

  /** Aborts running pushes, but no pull or restore. The next push sends what is missing. */
  endUploads(): void {
    this.#uploads.abort();
    this.#uploads = new AbortController();
  }

  /**
   * Pushes and reports the progress as "status" events. Tries again later if that may help. Does not throw if the
   * computer is offline.
   */
  async sync(projectId: string): Promise<void> {
    const report = (status: Pick<SyncStatus, 'kind' | 'error'>) =>
      this.emitStatus({ ...status, projectId, updatedAt: Date.now() });
    report({ kind: 'syncing' });
    let outcome: PushOutcome;
    try {
      outcome = await this.push(projectId);
    } catch (error) {
      const isOffline = error instanceof QarnApiError && error.status === 0;
      if (isTemporary(error)) this.#attached.get(projectId)?.watcher.awaitQuiet();
      if (!isOffline) logSyncError(projectId, error);
      report({ kind: isOffline ? 'offline' : 'error', error: toSyncError(error) });
      if (isOffline) return;
      throw error;
    }
    report({ kind: outcome });
  }

  /** Uploads the bytes of a binary file and returns their storage key. Undefined for a text, which needs none. */
  uploadBinaryBlob(
    projectId: string,
    file: Pick<FileSnapshot, 'relPath' | 'content' | 'bytes' | 'mimeType'>,
  ): Promise<string | undefined> {
    return uploadBinaryBlob({ api: this.#options.apiClient, projectId }, file);
  }

  /** `asksAgain` repeats the unanswered questions. */
  push(projectId: string, { asksAgain = false } = {}): Promise<PushOutcome> {
    return this.runExclusive(projectId, async () => {
      const project = this.#project(projectId);
      const job = this.#jobOf(project);
      if (asksAgain) job.unanswered.clear();
      project.isUnsettled = true; // until the push has succeeded
      await project.turns.settle(); // first, because a push may also finish a pull
      const outcome = await pushFolder(job);
      project.isUnsettled = outcome !== 'idle';
      return outcome;
    });
  }

  /** Returns the paths of files that were edited here since the last sync and that a pull would replace. */
  findReplacedEdits(projectId: string): Promise<string[]> {
    return this.runExclusive(projectId, async () => findReplacedEdits(this.#job(projectId)));
  }

  /**
   * Replaces the folder's files with the platform's, without a question. With `kept`, makes a version of the local
   * files first. `sparesEdits` keeps local edits, for a pull that the student did not ask for: the next push asks about
   * them.
   */
  pull(projectId: string, kept?: VersionDetails, { sparesEdits = false } = {}): Promise<void> {
    return this.#runIncoming(projectId, async () => {
      const job = this.#uninterruptedJob(projectId);
      const before = kept && (await this.#keepFiles(job, { ...kept, hasOutdated: true }));
      if (before?.version) await noteWayBack(job, before.version);
      return pullFolder(job, before, { sparesEdits });
    });
  }

  /** Whether another computer has changed something since the last sync. Does not wait for uploads. */
  async hasNewerFiles(projectId: string): Promise<boolean> {
    return hasNewerFiles(this.#job(projectId));
  }

  /**
   * Downloads the project into a new folder, or finishes an interrupted download. Keeps files that were written since.
   */
  finishFirstPull(projectId: string): Promise<void> {
    return this.runExclusive(projectId, async () => fillFolder(this.#uninterruptedJob(projectId)));
  }

  /**
   * Makes a version of the folder's changes since the last push, and pushes them. `version` is null if nothing has
   * changed. The version shows the folder at the time of the call, even if other operations run first. If the platform
   * does not respond, the next push makes the version first.
   */
  async createSnapshot(
    projectId: string,
    details: VersionDetails,
  ): Promise<{ version: FileVersionRecord | null }> {
    const { turns } = this.#project(projectId);
    const moment = turns.add(details);
    const recording = this.runExclusive(projectId, async () => {
      const job = this.#job(projectId);
      await turns.settle(moment); // later versions must wait: they are compared with what this one pushes
      const { version = null } = moment;
      if (version) {
        await pushFolder(job, await moment.files).catch((error) => {
          if (!isContentRefused(error)) throw error; // the version is valid without that file
        });
      }
      return { version };
    });
    return this.#retryIfUnfinished(projectId, recording);
  }

  /** Restores a version on the platform and then updates the folder. Keeps files that are edited meanwhile. */
  restoreVersion(
    projectId: string,
    versionId: string,
    { kept, ...options }: RestoreOptions = {},
  ): Promise<VersionRestoreResponse> {
    return this.#runIncoming(projectId, async () => {
      if (!this.#attached.has(projectId)) {
        await this.#options.apiClient.restoreVersion(projectId, versionId, options);
        throw failureError(NOT_ATTACHED, 'projectLeft');
      }
      const job = this.#uninterruptedJob(projectId);
      const half = await findHalfRestore(job);
      // `isAlwaysMade`: the platform makes a version too, but names it only in its response, which may get lost.
      const before: FilesBefore = kept
        ? {
            ...(await this.#keepFiles(job, { ...kept, isAlwaysMade: true, hasOutdated: half !== undefined })),
            ...half,
          }
        : await job.reader.capture();
      return restoreFolder(job, versionId, options, before);
    });
  }

  /** Resolves when no pull or restore has half changed the folder. Does not wait for later uploads. */
  untilWhole(projectId: string): Promise<void> {
    return this.#queues.untilWhole(projectId);
  }

  /**
   * Returns the version that brings back the local files which the platform's files last replaced. Several restores in
   * a row count as one.
   */
  async findWayBack(projectId: string): Promise<WayBack | undefined> {
    const project = this.#attached.get(projectId);
    return project && findWayBack(project);
  }

  /** Whether a pull or restore has begun but not finished, so that files may be missing here. */
  async isPullUnfinished(projectId: string): Promise<boolean> {
    const project = this.#attached.get(projectId);
    return project !== undefined && (await findUnfinishedPull(project)) !== undefined;
  }

  /** Runs the operation after all earlier ones of the project, even if they failed. */
  runExclusive<T>(projectId: string, operation: () => Promise<T>): Promise<T> {
    this.#editChecks.delete(projectId);
    return this.#queues.run(projectId, operation);
  }

  folderOf(projectId: string): string | undefined {
    return this.#attached.get(projectId)?.folder.path;
  }

  emitStatus(status: SyncStatus): void {
    this.emit('status', status);
  }

  #runIncoming<T>(projectId: string, operation: () => Promise<T>): Promise<T> {
    this.#editChecks.delete(projectId);
    return this.#retryIfUnfinished(projectId, this.#queues.runIncoming(projectId, operation));
  }

  /** Schedules a push if the operation left something unfinished, even if no file changes any more. */
  async #retryIfUnfinished<T>(projectId: string, running: Promise<T>): Promise<T> {
    try {
      return await running;
    } finally {
      const isUnfinished = await this.isPullUnfinished(projectId);
      const project = this.#attached.get(projectId);
      if (isUnfinished || project?.turns.isWaiting) project?.watcher.awaitQuiet();
    }
  }

  /**
   * Reports "unsynced" only for real edits, because a pull changes files too. Reports nothing if another operation is
   * queued meanwhile, which has its own result.
   */
  #reportEdits(projectId: string): void {
    if (this.#editChecks.get(projectId)?.coversAllEdits) return;
    const check = { coversAllEdits: true };
    const checking = this.runExclusive(projectId, async () => {
      check.coversAllEdits = false; // the check may miss later changes
      const project = this.#attached.get(projectId);
      const isEdited = project && (await hasEdits(project.reader, this.#options.ignorer));
      if (!isEdited || this.#editChecks.get(projectId) !== check) return;
      check.coversAllEdits = true;
      this.emitStatus({ kind: 'unsynced', projectId, updatedAt: Date.now() });
    });
    this.#editChecks.set(projectId, check);
    checking.catch(() => undefined); // the next sync reports the problem
  }

  async #keepFiles(job: ProjectJob, details: VersionDetails): Promise<FilesBefore & RecordedVersion> {
    const captured = await job.reader.capture({ withTexts: true }); // first: a pull keeps edits made after the capture
    await this.#project(job.projectId).turns.settle();
    return { ...captured, ...(await this.#recordVersion(job, details, captured)) };
  }

  async #recordVersion(
    job: ProjectJob,
    details: VersionDetails,
    captured: CapturedFiles,
  ): Promise<RecordedVersion> {
    const known = new Set(job.refusals.keys());
    const { version, refused } = await recordVersion(job, details, captured);
    if (version) this.#attached.get(job.projectId)?.turns.note(version);
    const paths = refused.filter((path) => !known.has(path));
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
    // A deleted project may still be attached with this slug. Two projects must not share a folder.
    for (const other of [...this.#attached.values()]) if (other.slug === slug) this.detach(other.projectId);
    let lastSeen = '';
    async function pollForChanges() {
      const files = JSON.stringify(await scanFolder(folder, ignorer));
      if (files !== lastSeen) watcher.flush();
      lastSeen = files;
    }
    const watcher = new FileWatcher({ rootPath: folder.path, ignorer, debounceMs, pollForChanges });
    watcher.onEvent(({ kind }) => {
      if (kind === 'change') this.#reportEdits(projectId);
      if (kind !== 'idle') return;
      watcher.drainPending();
      this.sync(projectId).catch(() => undefined); // `sync` has already reported the failure
    });
    const reader = createFolderReader(folder, ignorer);
    const project: AttachedProject = {
      projectId,
      slug,
      folder,
      watcher,
      reader,
      turns: createTurnVersions({
        folder: folder.path,
        capture: reader.capture,
        record: async (details, files) =>
          (await this.#recordVersion(this.#jobOf(project), details, files)).version,
        report: (version) => this.emit('turnVersion', { projectId, ...version }),
      }),
      refusals: new Map(),
      isUnsettled: false,
      unanswered: new Set<string>(),
      lastCheckAt: 0,
    };
    this.#attached.set(projectId, project);
    return project;
  }

  #project(projectId: string): AttachedProject {
    const project = this.#attached.get(projectId);
    if (!project) throw failureError(NOT_ATTACHED, 'projectLeft');
    return project;
  }

  #job(projectId: string): ProjectJob {
    return this.#jobOf(this.#project(projectId));
  }

  /** Returns a job that `endUploads` does not abort, for operations that must not stop half-way. */
  #uninterruptedJob(projectId: string): ProjectJob {
    return { ...this.#job(projectId), api: this.#options.apiClient };
  }

  #jobOf({ projectId, folder, reader, turns, unanswered, refusals }: AttachedProject): ProjectJob {
    const { apiClient, ignorer, conflictPolicy = ALWAYS_PROMPT } = this.#options;
    const job: ProjectJob = {
      projectId,
      folder,
      reader,
      turns,
      ignorer,
      api: apiClient.until(this.#uploads.signal),
      decide: conflictPolicy,
      unanswered,
      refusals,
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
