import { setTimeout as wait } from 'node:timers/promises';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { failureOf } from '@zolt/agent-protocol/failures';
import { projectSlugFromName } from '@zolt/agent-protocol/project-slug';
import { fetchUsage } from '@zolt/agent-runtime/accounts/profile';
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import {
  isPortInUse,
  LOCAL_SERVER_PORT,
  type LocalServer,
  type LocalServerOptions,
  startLocalServer,
} from '@zolt/agent-runtime/office/local-server';
import { stopDevPreview } from '@zolt/agent-runtime/preview/dev-preview';
import { ensureStaticPreview } from '@zolt/agent-runtime/preview/static-preview';
import { listWorkspaceDir, readWorkspaceFile } from '@zolt/agent-runtime/project/workspace-files';
import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
import type { OfficeStatus } from '@zolt/agent-runtime/protocol/app';
import type { ApprovalClosedPayload, ApprovalRequestPayload } from '@zolt/agent-runtime/protocol/cards';
import type { StreamEventPayload } from '@zolt/agent-runtime/protocol/chat';
import type { SyncHost } from '@zolt/agent-runtime/sync/sync-host';
import { endAllCommands } from '@zolt/agent-runtime/tools/shell/background-shells';
import type { SessionState } from '../accounts/session-state';
import type { Stores } from '../accounts/stores';
import type { TokenStore } from '../accounts/token-store';
import type { CardBrokers } from '../cards/card-brokers';
import type { AppConfig } from '../config';
import type { ConversationNavigation } from '../conversations/conversation-navigation';
import { hydratedHistoryOf } from '../hosts/host-history';
import type { HostManager } from '../hosts/host-manager';
import type { HostTransitions } from '../hosts/host-transitions';
import { officeNote } from '../hosts/locale-drift';
import type { ProjectSkills } from '../skills/project-skills';
import { takeOverFromDaemon } from './daemon-takeover';
import { fetchOfficeOrigins, mergeOrigins, OFFICE_WEB_ORIGINS_BUILTIN } from './office-origins';
import { createOfficeToken, newOfficeToken } from './office-token';

/** Lets paired web pages use what the window uses: one agent, one open conversation, one open project. */
export interface Office {
  /** Never fails: the status tells what came of it. */
  startOfficeServer(): Promise<void>;
  getOfficeStatus(): OfficeStatus;
  /** Tells paired pages what concerns them of all that the window is told. */
  mirror: SendToRenderer;
  officeToken(): Promise<string>;
  /** Every paired page has to ask again. */
  forgetPairings(): void;
  close(): Promise<void>;
}

export interface OfficeOptions {
  config: AppConfig;
  state: SessionState;
  hosts: HostManager;
  transitions: HostTransitions;
  sync: SyncHost;
  brokers: CardBrokers;
  navigation: ConversationNavigation;
  skills: ProjectSkills['officeSkills'];
  tokens: TokenStore;
  stores: Stores;
  sendToRenderer: SendToRenderer;
  appVersion: string;
  confirmPairing: LocalServerOptions['confirmPairing'];
  /** How a program without a window serves. */
  daemon?: Pick<LocalServerOptions, 'onStepAside'>;
  userDataDir: string;
}

/** Before each attempt to hear of more pages: when the computer has just started, there may be no network yet. */
const ORIGIN_PAUSES_MS = [0, 5_000, 30_000, 120_000, 600_000];

export function createOffice(options: OfficeOptions): Office {
  const { config, state, hosts, transitions, sync, brokers, navigation, skills, stores, sendToRenderer } =
    options;
  let server: LocalServer | undefined;
  let status: OfficeStatus = { state: 'failed', message: 'not_started' };
  const port = config.officePort ?? LOCAL_SERVER_PORT;
  const knownOrigins = mergeOrigins((config.officeOrigins ?? OFFICE_WEB_ORIGINS_BUILTIN).split(','), []);
  let origins = knownOrigins;

  const token = createOfficeToken(options.tokens, config.officeToken);

  function forgetPairings(): void {
    token.replace(server?.revokePairings() ?? newOfficeToken());
  }

  /** The key store that keeps the token may wait for the person: neither the sign-in nor the port has to. */
  async function admitPairedPages(opened: LocalServer): Promise<void> {
    const reading = token.read();
    const known = await reading;
    if (token.read() === reading) opened.useToken(known);
  }

  /** The window draws what is in front now, since it was not the window that asked for the change. */
  async function withWindow<T>(change: Promise<T>): Promise<T> {
    const result = await change;
    sendToRenderer('AUTH_STATE_CHANGED', state.getAuthState());
    return result;
  }

  /** Whether a folder is worked on in the window alone: a pack has it, or a mission runs there. */
  const isForMissions = (folder: string) =>
    stores.scopes.missionFolders().has(folder) || stores.missions.readMission(folder) !== null;

  async function enterFreeWorkspace(): Promise<void> {
    if (!isForMissions(hosts.currentWorkspaceRoot)) return;
    await withWindow(sync.switchToFreeMode());
    if (isForMissions(hosts.currentWorkspaceRoot)) throw new Error('mission_folder_desktop_only');
  }

  async function switchProject(projectId: string): Promise<void> {
    const projects = await sync.listProjects();
    const folder = projects.find((project) => project.projectId === projectId)?.folderPath;
    if (folder && isForMissions(folder)) throw new Error('mission_folder_desktop_only');
    await withWindow(sync.switchProject(projectId));
  }

  async function createProject(name: string): Promise<unknown> {
    const slug = projectSlugFromName(name);
    if (!slug) throw new Error('invalid_project_name');
    return withWindow(sync.createProject({ name, slug }));
  }

  async function getDeployState(): Promise<unknown> {
    const folder = sync.getActiveProject()?.folderPath;
    const platform = folder === undefined ? undefined : await sync.agentPlatformStatus(folder);
    const publishedUrl = platform?.connected ? platform.publishedUrl : null;
    return { appsHost: config.appsHostDomain, publishedUrl, canDeploy: folder !== undefined };
  }

  function getSnapshot(): unknown {
    const project = sync.getActiveProject();
    const host = state.getAuthState().signedIn ? hosts.front?.host : undefined;
    return {
      project: project && { name: project.name, id: project.projectId },
      history: host ? hydratedHistoryOf(host, brokers) : null,
      turnInFlight: host?.isTurnInFlight() ?? false,
    };
  }

  function decideApproval({ toolUseId, approved }: { toolUseId: string; approved: boolean }): boolean {
    const card = brokers.livePendingCards().approvals.find((approval) => approval.toolUseId === toolUseId);
    if (!card) return false;
    const { conversationId } = card;
    brokers.decideApproval({
      conversationId,
      toolUseId,
      ...(approved ? { approved } : { approved, reason: mt('office.approval.deniedFromWeb') }),
    });
    return true;
  }

  const services: Omit<LocalServerOptions, 'token'> = {
    port,
    appVersion: options.appVersion,
    async settled() {
      await token.read();
      await transitions.waitForHostStateSettled();
    },
    getAllowedOrigins: () => origins,
    async confirmPairing(request) {
      if (!(await options.confirmPairing(request))) return false;
      // A program of the agent can pass for a web page; whoever still waits after this is none.
      await Promise.all([endAllCommands(), stopDevPreview()]);
      return true;
    },
    getHost: () => hosts.front?.host ?? null,
    enterFreeWorkspace,
    listFiles: (path) => listWorkspaceDir(hosts.currentWorkspaceRoot, path),
    readFile: (path) => readWorkspaceFile(hosts.currentWorkspaceRoot, path),
    ensurePreview: () => ensureStaticPreview(hosts.currentWorkspaceRoot),
    listConversations: navigation.listConversationsForUi,
    switchConversation: (clientId) => withWindow(navigation.switchConversationTo(clientId)),
    newConversation: () => withWindow(navigation.startNewConversation()),
    getUsage: () => {
      const token = state.currentAccount?.token;
      return token === undefined ? null : fetchUsage({ baseUrl: config.cloudUrl, token });
    },
    // Web pages open projects by their ids.
    listProjects: async () => (await sync.listProjects()).filter(({ projectId }) => projectId !== null),
    switchProject,
    createProject,
    deploy: sync.publish,
    getDeployState,
    getSnapshot,
    getSkills: skills.view,
    installSkill: skills.install,
    removeSkill: skills.remove,
    restoreVersion: (versionId) => sync.restoreVersion({ versionId }),
    decideApproval,
    turnContextNote: officeNote,
    onWebPrompt(text) {
      const host = hosts.front?.host;
      if (!host) return;
      const conversationId = host.getConversationId();
      const turnStart = { streamId: host.getStreamId(), sequence: host.getNextSequence() };
      sendToRenderer('WEB_PROMPT', { conversationId, ...turnStart, text });
    },
    ...(options.daemon && { ...options.daemon, host: 'daemon', stepsAsideOnProof: true }),
  };

  /** Whoever has the port is the only one that works with what is stored. */
  async function openServer(): Promise<LocalServer> {
    if (options.daemon) return startLocalServer(services);
    const { userDataDir } = options;
    for (let isLastTry = false; ; isLastTry = true) {
      const holder = await takeOverFromDaemon({ port, userDataDir, officeToken: token.read });
      if (holder === 'stranger') forgetPairings();
      try {
        return await startLocalServer(services);
      } catch (error) {
        // A daemon that has just been started can have been quicker.
        if (!isPortInUse(error) || holder === 'stranger' || isLastTry) throw error;
      }
    }
  }

  async function learnOrigins(): Promise<void> {
    for (const pause of ORIGIN_PAUSES_MS) {
      await wait(pause, undefined, { ref: false });
      const extra = await fetchOfficeOrigins({ baseUrl: config.cloudUrl });
      if (extra.length === 0) continue;
      origins = mergeOrigins(knownOrigins, extra);
      console.log(`[ZOLT] office origins += ${extra.join(', ')}`);
      return;
    }
  }

  return {
    async startOfficeServer() {
      try {
        server = await openServer();
        void admitPairedPages(server);
        status = { state: 'open', port: server.port };
        console.log(`[ZOLT] office server on 127.0.0.1:${server.port}`);
        void learnOrigins();
      } catch (error) {
        if (isPortInUse(error)) {
          status = { state: 'port_taken', port };
          console.warn(`[ZOLT] office server port ${port} already in use — web chat disabled`);
        } else {
          status = { state: 'failed', message: errorMessageOf(error), failure: failureOf(error) };
          console.warn(`[ZOLT] office server failed to start: ${errorMessageOf(error)}`);
        }
      }
    },
    getOfficeStatus: () => status,
    mirror(key, ...[payload]) {
      if (!server) return;
      if (key === 'STREAM_EVENT') server.publish(payload as StreamEventPayload);
      else if (key === 'APPROVAL_REQUEST') server.publishApproval(payload as ApprovalRequestPayload);
      else if (key === 'APPROVAL_CLOSED') server.publishApprovalClosed(payload as ApprovalClosedPayload);
      else if (key === 'SYNC_STATUS_CHANGED') server.publishSyncStatus(payload as object);
      else if (key === 'SYNC_VERSION_CREATED') server.publishSyncVersion(payload as object);
    },
    officeToken: token.read,
    forgetPairings,
    async close() {
      await server?.close();
    },
  };
}
