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
import { isPassing, logSyncError, toSyncError } from './sync-errors';
import { createTurnVersions, type TurnVersion, type TurnVersions } from './turn-versions';
import { recordVersion, type VersionDetails } from './versions';
import { FileWatcher } from './watch/file-watcher';
import { findWayBack, noteWayBack } from './way-back';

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
  /** "unsynced" when somebody has edited the folder since the last sync. */
  kind: 'unsynced' | 'syncing' | PushOutcome | 'offline' | 'error';
  projectId: string;
  /** Only with "offline" and "error". */
  error?: SyncError;
  /** Epoch milliseconds. */
  updatedAt: number;
}

export interface RestoreOptions {
  label?: string;
  /** Makes a version of the folder before. */
  kept?: VersionDetails;
}

interface EngineEvents {
  status: [SyncStatus];
  /** One from before or after a turn of the agent, perhaps long after it. */
  turnVersion: [version: TurnVersion & { projectId: string }];
  /** Told once of each file that has no earlier versions, because the platform refuses it. */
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
  /** The last push has failed, or left a question open or newer files in the cloud. */
  isUnsettled: boolean;
  /** Questions that were left open. They come again once one of the two sides has changed. */
  unanswered: Set<string>;
  /** When somebody last looked for newer files on the platform, in epoch milliseconds. */
  lookedAt: number;
}

const NOT_ATTACHED = 'project_not_attached';
/** The list of a large project's files takes long to come. */
const LOOK_INTERVAL_MS = 5 * 60_000;

/**
 * Mirrors the folders under one projects root to their projects on the web platform. A folder is pushed whenever it
 * has been quiet for a while. That also brings files that only another computer has made or moved; what it has changed
 * comes down only when somebody asks.
 */
export class SyncEngine extends EventEmitter<EngineEvents> {
  readonly #options: SyncEngineOptions;
  readonly #attached = new Map<string, AttachedProject>();
  readonly #queues = createProjectQueues();
  /** The last look for edits in each project, unless something else was asked of it since. */
  readonly #looks = new Map<string, { saysAll: boolean }>();
  #uploads = new AbortController();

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
    await this.finishFirstPull(projectId);
    if (this.#attached.get(projectId) === project) project.watcher.start();
    return folder;
  }

  /** For a folder of the project's name whose notes are lost. Any other stays as it is. */
  repairFolder(remote: RemoteProject): Promise<void> {
    return repairFolder(this.#folder(remote.slug), remote, this.#options);
  }

  /**
   * What was edited before is pushed too once the folder has been quiet. A project that is attached already keeps its
   * folder, even under another slug, and is pushed again only when that has left something to do.
   */
  attach(projectId: string, slug: string): void {
    const known = this.#attached.get(projectId);
    const project = known ?? this.#addProject(projectId, slug);
    if (!known) {
      project.isUnsettled = true; // nobody knows what was edited before
      project.watcher.start();
    }
    if (project.isUnsettled) project.watcher.awaitQuiet();
  }

  /**
   * For a student who may have been at another computer: syncs at once when that has changed something, and says nothing
   * when it has not. May be asked often, for it looks now and then only, unless the project is just opening; never fails.
   */
  async lookForNewerFiles(projectId: string, { isOpening = false } = {}): Promise<void> {
    const project = this.#attached.get(projectId);
    if (!project) return;
    const now = Date.now(); // goes on while the computer sleeps, but may be set back
    const isRecent = Math.abs(now - project.lookedAt) < LOOK_INTERVAL_MS;
    if (isOpening ? project.isUnsettled : isRecent) return; // the push of an unsettled one looks, too
    if (!isOpening) project.lookedAt = now;
    const isNew = await this.hasNewerFiles(projectId).catch(() => undefined);
    if (isNew === false || this.#attached.get(projectId) !== project) return;
    project.watcher.awaitQuiet(); // a computer that wakes up may not have found its network yet
    // A restore that has broken off can still be undone when it is asked for again before the next sync.
    if (isNew && (await findUnfinishedPull(project)) !== 'restore') project.watcher.flush();
  }

  /** What runs already still finishes; what waits in the project's queue fails. */
  detach(projectId: string): void {
    this.#attached.get(projectId)?.watcher.stop();
    this.#attached.delete(projectId);
  }

  detachAll(): void {
    for (const projectId of [...this.#attached.keys()]) this.detach(projectId);
  }

  /** Syncs at once what waits for its folder to be quiet. Settles when no operation runs any more. */
  async syncNow(): Promise<void> {
    for (const { watcher } of [...this.#attached.values()]) watcher.flush();
    await this.#queues.idle();
  }

  /** Breaks off the pushes that run now, never a pull or a restore. The next push makes up for them. */
  endUploads(): void {
    this.#uploads.abort();
    this.#uploads = new AbortController();
  }

  /**
   * A push that tells its progress as "status" events. It tries again later where that can help; being offline is no
   * failure here.
   */
  async sync(projectId: string): Promise<void> {
    const tell = (status: Pick<SyncStatus, 'kind' | 'error'>) =>
      this.emitStatus({ ...status, projectId, updatedAt: Date.now() });
    tell({ kind: 'syncing' });
    let outcome: PushOutcome;
    try {
      outcome = await this.push(projectId);
    } catch (error) {
      const isOffline = error instanceof QarnApiError && error.status === 0;
      if (isPassing(error)) this.#attached.get(projectId)?.watcher.awaitQuiet();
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
      const project = this.#project(projectId);
      const job = this.#jobOf(project);
      if (asksAgain) job.unanswered.clear();
      project.isUnsettled = true; // until the push has ended well
      await project.turns.settle(); // first of all: a push may also finish a pull
      const outcome = await pushFolder(job);
      project.isUnsettled = outcome !== 'idle';
      return outcome;
    });
  }

  /** What somebody has edited here since the last sync, and a pull would replace. */
  findReplacedEdits(projectId: string): Promise<string[]> {
    return this.runExclusive(projectId, async () => findReplacedEdits(this.#job(projectId)));
  }

  /**
   * Overwrites the folder's files by the platform's, without a question. `kept` makes a version of them before. For a
   * pull that nobody has asked for, `sparesEdits` leaves alone what was edited here: the next push asks about it.
   */
  pull(projectId: string, kept?: VersionDetails, { sparesEdits = false } = {}): Promise<void> {
    return this.#bringDown(projectId, async () => {
      const job = this.#lastingJob(projectId);
      const before = kept && (await this.#keepFiles(job, { ...kept, hasOutdated: true }));
      if (before?.version) await noteWayBack(job, before.version);
      return pullFolder(job, before, { sparesEdits });
    });
  }

  /** Whether another computer has changed something since the last sync. The answer waits for no upload. */
  async hasNewerFiles(projectId: string): Promise<boolean> {
    return hasNewerFiles(this.#job(projectId));
  }

  /** Fills a folder, also one where an earlier pull has broken off. Nothing that was written since is replaced. */
  finishFirstPull(projectId: string): Promise<void> {
    return this.runExclusive(projectId, async () => fillFolder(this.#lastingJob(projectId)));
  }

  /**
   * Records the folder's changes since the last push as a version, null when there are none, and pushes them. The version
   * shows the folder as it is now, however long the project's other operations take. When the platform does not answer,
   * the next push makes up for it first.
   */
  async createSnapshot(
    projectId: string,
    details: VersionDetails,
  ): Promise<{ version: FileVersionRecord | null }> {
    const { turns } = this.#project(projectId);
    const moment = turns.add(details);
    const recording = this.runExclusive(projectId, async () => {
      const job = this.#job(projectId);
      await turns.settle(moment); // the next one is compared with what this one pushes
      const { version = null } = moment;
      if (version) {
        await pushFolder(job, await moment.files).catch((error) => {
          if (!isContentRefused(error)) throw error; // the version stands without that file
        });
      }
      return { version };
    });
    return this.#toTheEnd(projectId, recording);
  }

  /** Brings the platform back to a version, and then the folder to the platform's files. What is written since stays. */
  restoreVersion(
    projectId: string,
    versionId: string,
    { kept, ...options }: RestoreOptions = {},
  ): Promise<VersionRestoreResponse> {
    return this.#bringDown(projectId, async () => {
      if (!this.#attached.has(projectId)) {
        await this.#options.apiClient.restoreVersion(projectId, versionId, options);
        throw failureError(NOT_ATTACHED, 'projectLeft');
      }
      const job = this.#lastingJob(projectId);
      const half = await findHalfRestore(job);
      // Made in any case: the answer, which names the platform's own version of the state before, may get lost.
      const before: FilesBefore = kept
        ? {
            ...(await this.#keepFiles(job, { ...kept, isAlwaysMade: true, hasOutdated: half !== undefined })),
            ...half,
          }
        : await job.reader.capture();
      return restoreFolder(job, versionId, options, before);
    });
  }

  /** Settles when no pull or restore has half changed the folder. Nobody waits for an upload. */
  untilWhole(projectId: string): Promise<void> {
    return this.#queues.untilWhole(projectId);
  }

  /** Leads to how the project was before the platform's files last replaced those of the folder. */
  async findWayBack(projectId: string): Promise<WayBack | undefined> {
    const project = this.#attached.get(projectId);
    return project && findWayBack(project);
  }

  /** Whether files of the platform are still missing here, which a pull or a restore has begun to bring. */
  async isPullUnfinished(projectId: string): Promise<boolean> {
    const project = this.#attached.get(projectId);
    return project !== undefined && (await findUnfinishedPull(project)) !== undefined;
  }

  /** Runs after everything asked of the project before, whether that succeeded or not. */
  runExclusive<T>(projectId: string, operation: () => Promise<T>): Promise<T> {
    this.#looks.delete(projectId);
    return this.#queues.run(projectId, operation);
  }

  /** None for a project that is not attached. */
  folderOf(projectId: string): string | undefined {
    return this.#attached.get(projectId)?.folder.path;
  }

  emitStatus(status: SyncStatus): void {
    this.emit('status', status);
  }

  #bringDown<T>(projectId: string, operation: () => Promise<T>): Promise<T> {
    this.#looks.delete(projectId);
    return this.#toTheEnd(projectId, this.#queues.runIncoming(projectId, operation));
  }

  /** What has begun comes to its end also when nothing changes here any more. */
  async #toTheEnd<T>(projectId: string, running: Promise<T>): Promise<T> {
    try {
      return await running;
    } finally {
      const isUnfinished = await this.isPullUnfinished(projectId);
      const project = this.#attached.get(projectId);
      if (isUnfinished || project?.turns.isWaiting) project?.watcher.awaitQuiet();
    }
  }

  /** What a pull writes changes files too, and is no edit. Whatever else is asked meanwhile tells by itself how it ends. */
  #tellOfEdits(projectId: string): void {
    if (this.#looks.get(projectId)?.saysAll) return;
    const look = { saysAll: true };
    const looking = this.runExclusive(projectId, async () => {
      look.saysAll = false; // it may miss what changes from here on
      const project = this.#attached.get(projectId);
      const isEdited = project && (await hasEdits(project.reader, this.#options.ignorer));
      if (!isEdited || this.#looks.get(projectId) !== look) return;
      look.saysAll = true;
      this.emitStatus({ kind: 'unsynced', projectId, updatedAt: Date.now() });
    });
    this.#looks.set(projectId, look);
    looking.catch(() => undefined); // the next sync tells what is wrong with the folder
  }

  async #keepFiles(job: ProjectJob, details: VersionDetails): Promise<FilesBefore & RecordedVersion> {
    const captured = await job.reader.capture({ withTexts: true }); // first: what is written from here on stays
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
    // One that was deleted would take the new project's folder for its own that is back.
    for (const other of [...this.#attached.values()]) if (other.slug === slug) this.detach(other.projectId);
    let lastSeen = '';
    async function lookForChanges() {
      const files = JSON.stringify(await scanFolder(folder, ignorer));
      if (files !== lastSeen) watcher.flush();
      lastSeen = files;
    }
    const watcher = new FileWatcher({ rootPath: folder.path, ignorer, debounceMs, lookForChanges });
    watcher.onEvent(({ kind }) => {
      if (kind === 'change') this.#tellOfEdits(projectId);
      if (kind !== 'idle') return;
      watcher.drainPending();
      this.sync(projectId).catch(() => undefined); // it has told of the failure itself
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
        tell: (version) => this.emit('turnVersion', { projectId, ...version }),
      }),
      refusals: new Map(),
      isUnsettled: false,
      unanswered: new Set<string>(),
      lookedAt: 0,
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

  /** For what must not be cut off between the platform and the disk. */
  #lastingJob(projectId: string): ProjectJob {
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
