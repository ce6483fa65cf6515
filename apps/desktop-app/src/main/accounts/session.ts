import { reportOf } from '@zolt/agent-protocol/failures';
import { resolveEffectiveBase } from '@zolt/agent-runtime/accounts/projects-base';
import { hydrateMostRecentConversation } from '@zolt/agent-runtime/conversations/conversation-hydration';
import { stopDevPreview } from '@zolt/agent-runtime/preview/dev-preview';
import { stopStaticPreview } from '@zolt/agent-runtime/preview/static-preview';
import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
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
import { freeRootPath } from './project-folders';
import { type Account, accountKeyFor, type SessionOwner } from './session-state';
import { settleFolders, settleProjects } from './settle-projects';
import type { SignInResult } from './sign-in';
import type { Stores } from './stores';
import type { TokenStore } from './token-store';

/** Signs the student in and out, and starts and stops everything that runs for the account. */
export interface Session {
  /** Signs in at start-up if a token is available; never fails. */
  initAuth(): Promise<void>;
  /** Signs in through the student's browser, then focuses the window; never fails. */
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
  sendToRenderer: SendToRenderer;
  stores: Stores;
  signInWithBrowser(): Promise<SignInResult>;
  focusWindow(): void;
  /** Revokes the access of all paired web pages. */
  forgetPairings(): void;
  /** Protects what preview pages have stored for one account from the next. Null while the account is unknown. */
  setPerson(accountKey: string | null): Promise<void>;
}

const NETWORK_LIMIT_MS = 15_000;
/** Shorter than `NETWORK_LIMIT_MS`, because the last project of a known account is usually on this computer already. */
const KNOWN_ACCOUNT_LIMIT_MS = 5_000;
/** A key store that takes longer is probably waiting for the student to unlock it. */
const KEY_STORE_NOTICE_MS = 1_500;

export function createSession(options: SessionOptions): Session {
  const { state, config, hosts, learning, transitions, assembly, sync, tokens, stores, news } = options;
  const { conversations, scopes } = stores;
  const announce = () => options.sendToRenderer('AUTH_STATE_CHANGED', state.getAuthState());

  /** Returns whether the sign-in succeeded. `how` is for the log, such as "with stored token". */
  async function activateAgent(token: string, source: Account['source'], how: string): Promise<boolean> {
    try {
      await activateAgentNow(token, source);
      return true;
    } catch (error) {
      console.error(`[ZOLT] failed to activate ${how}:`, error);
      await leaveSession({ denial: 'Account activation failed.', cardReason: 'signed_out' });
      state.clear(reportOf(error)); // the page shows this problem, since the browser has reported success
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
    // If another account signs in, revokes the previous account's paired pages and resets the window.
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
    const isLate = await isStillPending(opened, isKnown ? KNOWN_ACCOUNT_LIMIT_MS : NETWORK_LIMIT_MS);
    const home = config.workspaceRoot ?? freeRootPath(base);
    if (!hosts.front && !offline) await news.fetchForFolder(account, home);
    // Queued, because the last project may be opening at the same time.
    await transitions.enqueueHostTransition(async () => {
      if (!hosts.front) hosts.commitBuiltAgentHost(await assembly.buildAgentHost(account));
      if (!offline && !isLate) await resumeNewestOfCloud(account);
    });
    state.setReady();
    announce();
    if (isLate) void resumeLateProject(account, opened);
  }

  /** Returns the key of the last account. Its web pages are still paired if the student has not signed out. */
  function lastAccountKey(): string | undefined {
    const accountId = stores.accounts.getLastAccountId();
    return accountId === null ? undefined : accountKeyFor('', accountId);
  }

  /** Reopens the last folder if it has no project on the platform, since sync reopens only projects. */
  async function openImportedFolder(account: Account, last: string | undefined): Promise<void> {
    const folders = await listLocalProjects(account.projectsBase);
    const imported = folders.find(({ folderPath, meta }) => folderPath === last && meta === null);
    if (!imported || last === freeRootPath(account.projectsBase)) return;
    await news.fetchForFolder(account, imported.folderPath);
    await transitions.enqueueHostTransition(async () =>
      hosts.commitBuiltAgentHost(await assembly.buildAgentHost(account, undefined, last)),
    );
  }

  /** Waits in the background for a slow project to open, then resumes the newest conversation. */
  async function resumeLateProject(account: Account, opened: Promise<void>): Promise<void> {
    const home = hosts.currentWorkspaceRoot;
    try {
      await opened;
      const before = hosts.front;
      await transitions.enqueueHostTransition(async () => {
        const folder = sync.getActiveProject()?.folderPath ?? home;
        // Otherwise the student has opened another folder meanwhile.
        if (hosts.currentWorkspaceRoot === folder) await resumeNewestOfCloud(account);
      });
      const hasOpened = sync.getActiveProject() !== null || hosts.front !== before;
      if (hasOpened && state.readyAccount === account) announce(); // makes the page reload its data
    } catch (error) {
      console.error('[ZOLT] the last project did not open:', error);
    }
  }

  async function deactivateAgentNow(): Promise<void> {
    tokens.clearToken(); // first, in case the app exits before the rest is done
    learning.end();
    options.forgetPairings();
    const left = leaveSession({ denial: 'User signed out.', cardReason: 'turn_cancelled' });
    announce(); // before `await left`, because the platform may be slow to answer
    await left;
  }

  /** Stops everything that runs for the signed-in account. */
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

  /** Opens the account's newest conversation from the cloud if this computer has none yet. */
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
    const noticeTimer = setTimeout(() => options.sendToRenderer('KEY_STORE_AWAITED'), KEY_STORE_NOTICE_MS);
    const stored = await tokens.loadToken();
    clearTimeout(noticeTimer);
    return stored;
  }

  async function signInAtStart(stored: string | null): Promise<void> {
    if (stored !== null && (await activateAgent(stored, 'real', 'with stored token'))) return;
    if (config.devToken) await activateAgent(config.devToken, 'dev', 'with dev token');
  }

  async function signInWith(token: string): Promise<void> {
    tokens.clearToken(); // the old token may be another account's, and storing the new one may fail
    try {
      await tokens.storeToken(token);
    } catch (error) {
      console.error('[ZOLT] the next start will ask for a sign-in:', error);
    }
    await activateAgent(token, 'real', 'after sign-in');
  }

  return {
    initAuth() {
      // Not queued, so that the student learns of a locked key store at once. The takeover from a daemon comes first in
      // the queue, and waits for the key store too.
      const reading = readStoredToken();
      return state.enqueueSessionTransition(async () => signInAtStart(await reading));
    },
    async runSignInFlow() {
      const result = await options.signInWithBrowser();
      if (result.ok) {
        await state.enqueueSessionTransition(() => signInWith(result.token));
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
