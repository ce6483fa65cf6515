import { reportOf } from '@zolt/agent-protocol/failures';
import { resolveEffectiveBase } from '@zolt/agent-runtime/accounts/projects-base';
import { hydrateMostRecentConversation } from '@zolt/agent-runtime/conversations/conversation-hydration';
import { stopDevPreview } from '@zolt/agent-runtime/preview/dev-preview';
import { stopStaticPreview } from '@zolt/agent-runtime/preview/static-preview';
import { READ_TIMEOUT_MS, REFRESH_TIMEOUT_MS } from '@zolt/agent-runtime/service-client';
import type { SyncHost } from '@zolt/agent-runtime/sync/sync-host';
import { endAllCommands } from '@zolt/agent-runtime/tools/shell/background-shells';
import { listLocalProjects } from '@zolt/sync-engine/project/workspace-store';
import type { AppConfig } from '../config';
import type { ConversationNews } from '../conversations/conversation-news';
import { resumesHere, wantsBootBackfill } from '../conversations/conversation-resume';
import type { HostAssembly } from '../hosts/host-assembly';
import type { HostEnding, HostManager } from '../hosts/host-manager';
import type { HostTransitions } from '../hosts/host-transitions';
import type { Learning } from '../learning/learning';
import { learnMissionFolders } from '../learning/starters/mission-folders';
import type { MainWindow } from '../system/main-window';
import { freeRootPath } from './project-folders';
import { type Account, accountKeyFor, type SessionOwner } from './session-state';
import { settleFolders, settleProjects } from './settle-projects';
import type { SignInResult } from './sign-in';
import type { Stores } from './stores';
import type { TokenStore } from './token-store';

/** Signs in and out: brings up everything a person needs before they can chat, and takes it down again. */
export interface Session {
  /** Signs in at start-up as far as that is possible without the person; never fails. */
  initAuth(): Promise<void>;
  /** Lets the person sign in with their browser, and shows the window again; never fails. */
  runSignInFlow(): Promise<void>;
  deactivateAgent(): Promise<void>;
}

export interface SessionOptions {
  state: SessionOwner;
  config: AppConfig;
  hosts: HostManager;
  learning: Learning;
  news: ConversationNews;
  transitions: HostTransitions;
  assembly: HostAssembly;
  sync: SyncHost;
  tokens: TokenStore;
  sendToRenderer: MainWindow['sendToRenderer'];
  stores: Stores;
  signInWithBrowser(): Promise<SignInResult>;
  focusWindow(): void;
  /** Locks out the web pages that the person had paired. */
  forgetPairings(): void;
  /** Keeps what pages beside the chat have stored for one person from the next; null while nobody knows who it is. */
  setPerson(accountKey: string | null): Promise<void>;
}

const NETWORK_LIMIT_MS = 15_000;
/** Long enough for a project that is on this computer already. */
const KNOWN_LIMIT_MS = 5_000;
/** A key store that takes longer waits for the person. */
const KEY_STORE_PATIENCE_MS = 1_500;

export function createSession(options: SessionOptions): Session {
  const { state, config, hosts, learning, transitions, assembly, sync, tokens, stores, news } = options;
  const { conversations, scopes } = stores;
  const announce = () => options.sendToRenderer('AUTH_STATE_CHANGED', state.getAuthState());

  /** Tells whether the person is signed in now; `how` completes the sentence in the log when not. */
  async function activateAgent(token: string, source: Account['source'], how: string): Promise<boolean> {
    try {
      await activateAgentNow(token, source);
      return true;
    } catch (error) {
      console.error(`[ZOLT] failed to activate ${how}:`, error);
      await leaveSession({ denial: 'Account activation failed.', cardReason: 'signed_out' });
      state.clear(reportOf(error)); // their browser has told them that they are signed in
      announce();
      return false;
    }
  }

  async function activateAgentNow(token: string, source: Account['source']): Promise<void> {
    console.log(`[ZOLT] activateAgent: source=${source}`);
    const { accountKey: formerKey } = state.currentAccount ?? {};
    const lastKey = formerKey ?? lastAccountKey();
    await leaveSession({
      denial: 'Conversation changed before approval was decided.',
      cardReason: 'conversation_switched',
    });
    const filled = scopes.backfillScopesFromPointers(conversations.activeConversationPointers());
    if (filled > 0) console.log(`[ZOLT] conversation scopes backfilled: ${filled}`);

    const isKnown = stores.accounts.getCachedAccountId(token) !== null;
    const ownedProjects = sync.fetchOwnedProjectIdsFor(token, isKnown ? REFRESH_TIMEOUT_MS : READ_TIMEOUT_MS);
    const { accountId, base, offline } = await resolveEffectiveBase(
      { baseUrl: config.cloudUrl, token },
      stores.accounts,
    );
    const accountKey = accountKeyFor(token, accountId);
    // Somebody else: nothing that the person before has left may stay, neither in their web pages nor in the window.
    if (lastKey !== undefined && lastKey !== accountKey) options.forgetPairings();
    if (formerKey !== undefined && formerKey !== accountKey) announce();
    await options.setPerson(accountId === null ? null : accountKey);
    const person = { token, source, accountId, projectsBase: base, accountKey };
    if (accountId !== null) {
      await settleProjects(person, accountId, offline ? null : await ownedProjects, stores, sync);
    }
    await settleFolders(base, stores);
    await learnMissionFolders(base, stores);
    for (const id of stores.cloudNotes.deletedBy(accountKey))
      conversations.deleteConversation(accountKey, id);
    const account = state.setAccount(person);
    news.prepare(account);
    const lastFolder = conversations.getLastFolder(accountKey);
    await openImportedFolder(account, lastFolder);
    const opened = sync.setSession({
      token,
      projectsBase: base,
      firstFolder: config.workspaceRoot ?? lastFolder,
    });
    const isLate = await isStillPending(opened, isKnown ? KNOWN_LIMIT_MS : NETWORK_LIMIT_MS);
    const home = config.workspaceRoot ?? freeRootPath(base);
    if (!hosts.front && !offline) await news.fetchForFolder(account, home);
    // In turn with the project, which may arrive at this very moment.
    await transitions.enqueueHostTransition(async () => {
      if (!hosts.front) hosts.commitBuiltAgentHost(await assembly.buildAgentHost(account));
      if (!offline && !isLate) await resumeNewestOfCloud(account);
    });
    state.setReady();
    announce();
    if (isLate) void takeUpLateProject(account, opened);
  }

  /** The last one's web pages are still paired when they did not sign out. */
  function lastAccountKey(): string | undefined {
    const accountId = stores.accounts.getLastAccountId();
    return accountId === null ? undefined : accountKeyFor('', accountId);
  }

  /** The platform knows only projects. Another folder opens again by itself when it was on screen last. */
  async function openImportedFolder(account: Account, last: string | undefined): Promise<void> {
    const folders = await listLocalProjects(account.projectsBase);
    const imported = folders.find(({ folderPath, meta }) => folderPath === last && meta === null);
    if (!imported || last === freeRootPath(account.projectsBase)) return;
    await news.fetchForFolder(account, imported.folderPath);
    await transitions.enqueueHostTransition(async () =>
      hosts.commitBuiltAgentHost(await assembly.buildAgentHost(account, undefined, last)),
    );
  }

  /**
   * A project that is still being downloaded opens once it is there, with the newest conversation; the person need not
   * wait for that.
   */
  async function takeUpLateProject(account: Account, opened: Promise<void>): Promise<void> {
    const home = hosts.currentWorkspaceRoot;
    try {
      await opened;
      const before = hosts.front;
      await transitions.enqueueHostTransition(async () => {
        const folder = sync.getActiveProject()?.folderPath ?? home;
        if (hosts.currentWorkspaceRoot === folder) await resumeNewestOfCloud(account); // they have not gone elsewhere
      });
      const hasOpened = sync.getActiveProject() !== null || hosts.front !== before;
      if (hasOpened && state.readyAccount === account) announce(); // lets the page look again
    } catch (error) {
      console.error('[ZOLT] the last project did not open:', error);
    }
  }

  async function deactivateAgentNow(): Promise<void> {
    tokens.clearToken(); // first of all, in case the app is ended meanwhile
    learning.end();
    options.forgetPairings();
    const left = leaveSession({ denial: 'User signed out.', cardReason: 'turn_cancelled' });
    announce(); // the platform may take its time to let go
    await left;
  }

  /** Ends everything that works for the person who was signed in. */
  async function leaveSession(ending: HostEnding): Promise<void> {
    const hadAccount = state.currentAccount !== undefined;
    state.clear();
    await Promise.all([
      hosts.stopEveryAgentHost(ending),
      endAllCommands(),
      stopDevPreview(),
      stopStaticPreview(),
      hadAccount && leaveSync(),
    ]);
  }

  async function leaveSync(): Promise<void> {
    try {
      await sync.setSession({ token: null, projectsBase: null });
    } catch (error) {
      console.error('[ZOLT] sync detach failed:', error);
    }
  }

  /** Somebody who is new to this computer goes on with their newest conversation from elsewhere. */
  async function resumeNewestOfCloud(account: Account): Promise<void> {
    const isWanted = () => {
      const localMessages = hosts.front?.host.snapshotConversation().messages.length ?? 0;
      const accountHasHistory = conversations.hasConversationHistory(account.accountKey);
      return !account.signal.aborted && wantsBootBackfill({ localMessages, accountHasHistory });
    };
    if (!isWanted()) return;
    const workspaceRoot = hosts.currentWorkspaceRoot;
    try {
      const newest = await hydrateMostRecentConversation({ baseUrl: config.cloudUrl, token: account.token });
      if (!newest || !resumesHere(scopes.getScope(newest.id), workspaceRoot)) return;
      const successor = await assembly.buildAgentHost(account, newest, workspaceRoot);
      if (!isWanted()) return;
      await hosts.retireAgentHost();
      hosts.commitBuiltAgentHost(successor);
    } catch (error) {
      console.error('[ZOLT] boot conversation backfill failed:', error);
    }
  }

  async function readStoredToken(): Promise<string | null> {
    const patience = setTimeout(() => options.sendToRenderer('KEY_STORE_AWAITED'), KEY_STORE_PATIENCE_MS);
    const stored = await tokens.loadToken();
    clearTimeout(patience);
    return stored;
  }

  async function signInAtStart(stored: string | null): Promise<void> {
    if (stored !== null && (await activateAgent(stored, 'real', 'with stored token'))) return;
    if (config.devToken) await activateAgent(config.devToken, 'dev', 'with dev token');
  }

  async function enterWith(token: string): Promise<void> {
    tokens.clearToken(); // the old one may be somebody else's, and the new one may never be stored
    try {
      await tokens.storeToken(token);
    } catch (error) {
      console.error('[ZOLT] the next start will ask for a sign-in:', error);
    }
    await activateAgent(token, 'real', 'after sign-in');
  }

  return {
    initAuth() {
      const reading = readStoredToken(); // taking over from a daemon, which comes first, needs the key store too
      return state.enqueueSessionTransition(async () => signInAtStart(await reading));
    },
    async runSignInFlow() {
      const result = await options.signInWithBrowser();
      if (result.ok) {
        await state.enqueueSessionTransition(() => enterWith(result.token));
        options.focusWindow();
      } else {
        const { reason, detail } = result;
        console.error(`[ZOLT] sign-in failed: ${reason}${detail ? ` — ${detail}` : ''}`);
      }
    },
    deactivateAgent: () => state.enqueueSessionTransition(deactivateAgentNow),
  };
}

async function isStillPending(task: Promise<void>, limitMs: number): Promise<boolean> {
  const limit = new Promise<boolean>((resolve) => setTimeout(resolve, limitMs, true).unref());
  return Promise.race([task.then(() => false), limit]);
}
