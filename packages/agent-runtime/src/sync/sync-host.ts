import { isRecord } from '@zolt/agent-protocol/records';
import type { ConflictPair, ConflictPolicy } from '@zolt/sync-engine/comparison/classification';
import type { LocalProject } from '@zolt/sync-engine/project/workspace-store';
import { textOr } from '../platform/ask-platform';
import { createAvatarVideos } from '../platform/avatar-video';
import { createImageGenerator } from '../platform/image';
import { createProjectNotes } from '../platform/notes';
import { createPlatformKey } from '../platform/platform-key';
import type { ChannelHandlers, SendToRenderer } from '../protocol';
import type { PlatformBridge } from '../tools/platform/platform-bridge';
import type { ActiveProjectListener } from './active-project';
import type { BackgroundJobs } from './core';
import { createProjectOperations } from './projects';
import { createPublishFlow, type PublishFlowOptions } from './publish-flow';
import type {
  ActiveProject,
  LocalProjectSummary,
  NewProjectRequest,
  OpenedProject,
  PublishRequest,
  PublishResult,
  RestoreVersionRequest,
  RestoreVersionResult,
} from './records';
import { isNewProjectRequest, isRestoreVersionRequest } from './request-guards';
import { createSyncSession } from './session';
import { createTurnSnapshots } from './turn-snapshots';

export interface SyncHostOptions extends PublishFlowOptions {
  /** The URL of the web platform. */
  baseUrl: string;
  initialToken: string | null;
  /** Whether the app has finished signing in; always true if absent. */
  isSessionReady?(): boolean;
  /**
   * Called when a file changed both here and in the cloud; "keep_local" if absent. The signal is aborted when the
   * session ends.
   */
  resolveConflict?(pair: ConflictPair, signal: AbortSignal): ReturnType<ConflictPolicy>;
  sendToRenderer: SendToRenderer;
  /** Whether the student has started other work while the first project was loading. The project then does not open. */
  isAtWork?(folderPath: string): boolean;
  /** How long a project must stay unchanged before its edits are uploaded; 30 s if absent. */
  quietMs?: number;
}

export interface SessionRequest {
  token: string | null;
  projectsBase: string | null;
  /** The folder whose project opens first, instead of the one that was synced last. */
  firstFolder?: string | undefined;
}

/** The only owner of the signed-in sync session, the active project and the platform's services. */
export interface SyncHost {
  /** Resolves when the session has changed, or when a newer change has replaced this one. */
  setSession(session: SessionRequest): Promise<void>;
  /** Does not check whether the project belongs to the account. */
  setActiveProject(project: ActiveProject | null): Promise<void>;
  getActiveProject(): ActiveProject | null;
  /** The listener switches the agent to the project's folder, or to the free folder for null. The host waits for it. */
  onActiveProjectChanged(listener: ActiveProjectListener): void;
  listProjects(): Promise<LocalProjectSummary[]>;
  /** For a folder that is opened by its path. Returns null if it belongs to none of the student's projects. */
  findProjectOf(folderPath: string): Promise<ActiveProject | null>;
  switchProject(projectId: string): Promise<void>;
  switchToFreeMode(): Promise<void>;
  createProject(request: NewProjectRequest): Promise<OpenedProject>;
  /** Returns null if the platform does not respond. */
  fetchOwnedProjectIdsFor(token: string, timeoutMs?: number): Promise<Set<string> | null>;
  /** Unlinks the folders whose projects no longer exist on the platform. */
  unlinkGoneProjects(token: string, folders: readonly LocalProject[]): Promise<void>;
  agentPlatformStatus: PlatformBridge['status'];
  agentPlatformConnect: PlatformBridge['connect'];
  agentPlatformDeploy: PlatformBridge['deploy'];
  publish(request?: PublishRequest): Promise<PublishResult>;
  restoreVersion(request: RestoreVersionRequest): Promise<RestoreVersionResult>;
  /** Handlers for requests from the page. */
  readonly ipcHandlers: Pick<ChannelHandlers, keyof ChannelHandlers & `${'SYNC' | 'NOTES'}_${string}`>;
  agentGenerateImage: PlatformBridge['generateImage'];
  agentStartAvatarVideo: PlatformBridge['startAvatarVideo'];
  agentPollAvatarVideo: PlatformBridge['pollAvatarVideo'];
  agentHandoffAvatarVideo: PlatformBridge['handoffAvatarVideo'];
  agentClearAvatarVideo: PlatformBridge['clearAvatarVideo'];
  /** Uploads pending edits before the app quits, without asking the student about conflicts. */
  sendLastEdits(): Promise<void>;
  stopBackgroundJobs(): void;
  /** Saves the project's state before a turn of the agent, in the background. Never throws. */
  onAiTurnStarted(turnId: string, projectId: string): void;
  /** `isReadOnly` tells whether the turn itself has changed no files. */
  onAiTurnCompleted(turnId: string, projectId: string, isReadOnly?: boolean): void;
  dispose(): void;
}

export function createSyncHost(options: SyncHostOptions): SyncHost {
  const jobs: BackgroundJobs[] = [];
  const session = createSyncSession(options, jobs);
  const projects = createProjectOperations(session);
  const publishing = createPublishFlow(session, options);
  const platformKey = createPlatformKey(session, publishing);
  const videos = createAvatarVideos(session, options.userDataDir);
  const notes = createProjectNotes(session);
  jobs.push(videos); // early enough, because the first session opens asynchronously

  return {
    setSession: session.change,
    setActiveProject: session.setActiveProject,
    getActiveProject: session.getActive,
    onActiveProjectChanged: session.onActiveProjectChanged,
    listProjects: projects.listProjects,
    findProjectOf: projects.findProjectOf,
    switchProject: projects.setActiveProjectById,
    switchToFreeMode: () => projects.setActiveProjectById(null),
    createProject: projects.createProject,
    fetchOwnedProjectIdsFor: projects.fetchOwnedProjectIdsFor,
    unlinkGoneProjects: projects.unlinkGoneProjects,
    agentPlatformStatus: platformKey.status,
    agentPlatformConnect: platformKey.connect,
    agentPlatformDeploy: publishing.deploy,
    publish: publishing.publish,
    restoreVersion: projects.restoreVersion,
    ipcHandlers: {
      SYNC_LIST_LOCAL: projects.listProjects,
      SYNC_LIST_REMOTE: projects.listRemoteProjects,
      async SYNC_NEW_PROJECT(request) {
        if (!isNewProjectRequest(request)) throw new Error('invalid_project_request');
        return projects.createProject(request);
      },
      SYNC_OPEN_PROJECT: (projectId) => projects.openProject(String(projectId)),
      SYNC_PUSH: projects.push,
      SYNC_PULL: projects.pull,
      SYNC_FIND_REPLACED_EDITS: projects.findReplacedEdits,
      SYNC_TAKE_NEWER_WORK: projects.takeNewerWork,
      SYNC_LOOK_FOR_NEWER_WORK: projects.lookForNewerWork,
      SYNC_GET_WAY_BACK: projects.findWayBack,
      async SYNC_RESTORE_VERSION(request) {
        if (!isRestoreVersionRequest(request)) throw new Error('invalid_restore_request');
        return projects.restoreVersion(request);
      },
      SYNC_GET_ACTIVE: () => (session.findSessionOperation() ? session.getActive() : null),
      SYNC_SET_ACTIVE: projects.setActiveProjectById,
      SYNC_PUBLISH: (request) => publishing.publish(isRecord(request) ? request : undefined),
      SYNC_STOP_PUBLISH: publishing.stop,
      SYNC_GET_SITE: publishing.findSite,
      NOTES_GET: (projectId) => notes.agentGetProjectNote(textOr(projectId, null)),
      NOTES_SAVE: (projectId, content, base) =>
        notes.agentSaveProjectNote(
          textOr(projectId, null),
          textOr(content, ''),
          typeof base === 'string' ? base : undefined,
        ),
    },
    agentGenerateImage: createImageGenerator(session).generateImage,
    agentStartAvatarVideo: videos.startAvatarVideo,
    agentPollAvatarVideo: videos.pollAvatarVideo,
    agentHandoffAvatarVideo: videos.handoffAvatarVideo,
    agentClearAvatarVideo: videos.clearAvatarVideo,
    sendLastEdits: session.sendLastEdits,
    stopBackgroundJobs: session.stopJobs,
    ...createTurnSnapshots(session),
    dispose: session.dispose,
  };
}
