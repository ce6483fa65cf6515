/*
 * Connects the local server for web pages with the agent, projects and conversations of the
 * window. Requests from pages reach these through the `services` callbacks, and `mirror` carries
 * the window's events the other way. `startOfficeServer` first ends a daemon that holds the port,
 * then opens the server, and lets the stored token and further origins arrive in the background.
 * The server, its status, the origins and the token live in one closure, so callbacks see changes
 * without a restart of the server.
 */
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

/** Serves paired web pages. They share the window's agent, open conversation and open project. */
export interface Office {
  /** Never fails: `getOfficeStatus` tells the result. */
  startOfficeServer(): Promise<void>;
  /**
   * Tells the result of the latest finished start; before that, the state is `failed` with the
   * message `not_started`.
   */
  getOfficeStatus(): OfficeStatus;
  /** Forwards those of the window's events that paired pages need. */
  mirror: SendToRenderer;
  officeToken(): Promise<string>;
  /** Revokes all pairings, so that every page has to ask again. */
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
  /**
   * Its answer decides the pairing: on false, the request is refused and no running program is
   * stopped.
   */
  confirmPairing: LocalServerOptions['confirmPairing'];
  /** Set if this process is the daemon, which has no window. */
  daemon?: Pick<LocalServerOptions, 'onStepAside'>;
  /**
   * Where the takeover looks for the process id of a daemon. A process that is itself the daemon
   * skips that step.
   */
  userDataDir: string;
}

/** Pauses before each attempt to fetch more origins. Just after a boot, the network may not be ready. */
const ORIGIN_PAUSES_MS = [0, 5_000, 30_000, 120_000, 600_000];

/**
 * Creating the office opens no port yet; that happens in `startOfficeServer`.
 */
export function createOffice(options: OfficeOptions): Office {
  const { config, state, hosts, transitions, sync, brokers, navigation, skills, stores, sendToRenderer } =
    options;
  // Stays undefined until the port has been opened, and `mirror` drops events until then.
  let server: LocalServer | undefined;
  let status: OfficeStatus = { state: 'failed', message: 'not_started' };
  const port = config.officePort ?? LOCAL_SERVER_PORT;
  // Merging with an empty list trims the entries and removes blanks and duplicates: "a, b,,a"
  // becomes "a" and "b".
  const knownOrigins = mergeOrigins((config.officeOrigins ?? OFFICE_WEB_ORIGINS_BUILTIN).split(','), []);
  let origins = knownOrigins;

  // With a token from the configuration, the first read does not touch the token store.
  const token = createOfficeToken(options.tokens, config.officeToken);

  function forgetPairings(): void {
    // Without an open server there are no live pairings to revoke, but the stored token still has
    // to change. This is the case when a stranger is found before the server starts.
    token.replace(server?.revokePairings() ?? newOfficeToken());
  }

  /** Accepts paired pages once their token is known. Runs in the background, because the key store may open late. */
  async function admitPairedPages(opened: LocalServer): Promise<void> {
    const reading = token.read();
    const known = await reading;
    // `read` returns the same promise until the token is replaced. If pairings are revoked during
    // the wait, the promises differ, and the outdated token is not given to the server.
    if (token.read() === reading) opened.useToken(known);
  }

  /** Updates the window after a change that a web page has requested. */
  async function updateWindowAfter<T>(change: Promise<T>): Promise<T> {
    // If the change fails, the error goes to the caller and the window gets no event.
    const result = await change;
    sendToRenderer('AUTH_STATE_CHANGED', state.getAuthState());
    return result;
  }

  /** Whether only the window may work in the folder, because it belongs to a pack or has a mission. */
  const isWindowOnly = (folder: string) =>
    stores.scopes.missionFolders().has(folder) || stores.missions.readMission(folder) !== null;

  async function enterFreeWorkspace(): Promise<void> {
    if (!isWindowOnly(hosts.currentWorkspaceRoot)) return;
    await updateWindowAfter(sync.switchToFreeMode());
    // Checks again after the switch, because the free folder can have a mission too. The message
    // must then not be sent at all.
    if (isWindowOnly(hosts.currentWorkspaceRoot)) throw new Error('mission_folder_desktop_only');
  }

  async function switchProject(projectId: string): Promise<void> {
    const projects = await sync.listProjects();
    const folder = projects.find((project) => project.projectId === projectId)?.folderPath;
    // Refuses before anything is switched. An unknown id gives no folder here and is left to
    // `sync.switchProject`.
    if (folder && isWindowOnly(folder)) throw new Error('mission_folder_desktop_only');
    await updateWindowAfter(sync.switchProject(projectId));
  }

  async function createProject(name: string): Promise<unknown> {
    const slug = projectSlugFromName(name);
    // A name that leaves no slug is refused before a project is created.
    if (!slug) throw new Error('invalid_project_name');
    return updateWindowAfter(sync.createProject({ name, slug }));
  }

  async function getDeployState(): Promise<unknown> {
    const folder = sync.getActiveProject()?.folderPath;
    const platform = folder === undefined ? undefined : await sync.agentPlatformStatus(folder);
    // An address is passed on only while the platform is connected. Without an open project it is
    // null, and `canDeploy` is false.
    const publishedUrl = platform?.connected ? platform.publishedUrl : null;
    return { appsHost: config.appsHostDomain, publishedUrl, canDeploy: folder !== undefined };
  }

  function getSnapshot(): unknown {
    const project = sync.getActiveProject();
    // When signed out, there is no host to read from, so `history` is null and `turnInFlight` is
    // false.
    const host = state.getAuthState().signedIn ? hosts.front?.host : undefined;
    return {
      project: project && { name: project.name, id: project.projectId },
      history: host ? hydratedHistoryOf(host, brokers) : null,
      turnInFlight: host?.isTurnInFlight() ?? false,
    };
  }

  function decideApproval({ toolUseId, approved }: { toolUseId: string; approved: boolean }): boolean {
    // Looks only among the cards that are still pending, so a decision that comes too late returns
    // false and changes nothing. The conversation is taken from the card, not from the page.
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
      // A failed read of the token makes `settled` reject before it waits for the hosts.
      await token.read();
      await transitions.waitForHostStateSettled();
    },
    // A function, so that the running server also sees origins fetched later.
    getAllowedOrigins: () => origins,
    async confirmPairing(request) {
      // Asks first, so that a refusal does not end the student's programs.
      if (!(await options.confirmPairing(request))) return false;
      // The agent's programs can pose as a web page. Ending them all first ensures that none receives the token.
      await Promise.all([endAllCommands(), stopDevPreview()]);
      return true;
    },
    // Looked up on each call, because another host may have come to the front.
    getHost: () => hosts.front?.host ?? null,
    enterFreeWorkspace,
    // The root is read at the time of the call, so files come from the folder that is open then.
    listFiles: (path) => listWorkspaceDir(hosts.currentWorkspaceRoot, path),
    readFile: (path) => readWorkspaceFile(hosts.currentWorkspaceRoot, path),
    ensurePreview: () => ensureStaticPreview(hosts.currentWorkspaceRoot),
    listConversations: navigation.listConversationsForUi,
    switchConversation: (clientId) => updateWindowAfter(navigation.switchConversationTo(clientId)),
    newConversation: () => updateWindowAfter(navigation.startNewConversation()),
    getUsage: () => {
      // This is the account's token for the cloud service and hides the office's `token` of the
      // outer scope. Signed out, there is no usage to fetch and the answer is null.
      const token = state.currentAccount?.token;
      return token === undefined ? null : fetchUsage({ baseUrl: config.cloudUrl, token });
    },
    // Web pages open projects by id, so projects without an id are left out.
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
      // Read at the moment of the prompt, so that the event carries the host's current place in
      // its stream.
      const turnStart = { streamId: host.getStreamId(), sequence: host.getNextSequence() };
      sendToRenderer('WEB_PROMPT', { conversationId, ...turnStart, text });
    },
    ...(options.daemon && { ...options.daemon, host: 'daemon', stepsAsideOnProof: true }),
  };

  /**
   * Opens the web office's port, after ending a daemon that has it. Only the process with the port may use the stored
   * data.
   */
  async function openServer(): Promise<LocalServer> {
    // The daemon does not look for another one to end; if the port is in use, its start fails at
    // once.
    if (options.daemon) return startLocalServer(services);
    const { userDataDir } = options;
    // Makes at most two rounds. For example, round one finds nobody, but a daemon takes the port
    // before the server starts. Round two ends that daemon and opens the port, or passes the error
    // on.
    for (let isLastTry = false; ; isLastTry = true) {
      // `read` does not depend on `this`, so it can be handed over as a plain function.
      const holder = await takeOverFromDaemon({ port, userDataDir, officeToken: token.read });
      // Replaces the token before the server opens, so that pages paired earlier are not admitted
      // with a token that the stranger may have received.
      if (holder === 'stranger') forgetPairings();
      try {
        return await startLocalServer(services);
      } catch (error) {
        // Tries once more, because a daemon that has just started may have taken the port.
        if (!isPortInUse(error) || holder === 'stranger' || isLastTry) throw error;
      }
    }
  }

  async function fetchMoreOrigins(): Promise<void> {
    // Not counting the requests themselves, the attempts come after 0, 5, 35, 155 and 755 seconds.
    // The first answer with an origin ends the loop; an empty one counts as a failure.
    for (const pause of ORIGIN_PAUSES_MS) {
      // Without `ref: false`, a pause of up to ten minutes would keep the process alive.
      await wait(pause, undefined, { ref: false });
      const extra = await fetchOfficeOrigins({ baseUrl: config.cloudUrl });
      if (extra.length === 0) continue;
      // Starts from the known origins, so an answer can add to them but not remove one.
      origins = mergeOrigins(knownOrigins, extra);
      console.log(`[ZOLT] office origins += ${extra.join(', ')}`);
      return;
    }
  }

  return {
    async startOfficeServer() {
      try {
        server = await openServer();
        // Not awaited, so the office counts as open even while the key store is still closed.
        void admitPairedPages(server);
        // Takes the port from the server, because a configured port 0 is replaced by one that the
        // system picks.
        status = { state: 'open', port: server.port };
        console.log(`[ZOLT] office server on 127.0.0.1:${server.port}`);
        void fetchMoreOrigins();
      } catch (error) {
        if (isPortInUse(error)) {
          // No server exists in this case, so the status names the port that was asked for.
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
      // Events from before the start are dropped, not kept for later. Keys not listed below are
      // ignored as well.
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
      // Does nothing if the server has never opened.
      await server?.close();
    },
  };
}
