import { createAccountStore } from '@zolt/agent-runtime/accounts/account-store';
import { resolveEffectiveBase } from '@zolt/agent-runtime/accounts/projects-base';
import {
  initLocalConversations,
  saveConversation,
} from '@zolt/agent-runtime/conversations/local-conversations';
import { initPermissionStore } from '@zolt/agent-runtime/permission-store';
import { endAllCommands } from '@zolt/agent-runtime/tools/background-shells';
import type { CardBrokers } from './card-brokers';
import type { AppConfig } from './config';
import type { HostAssembly } from './host-assembly';
import type { MainWindow } from './main-window';
import {
  accountKeyFor,
  clearSession,
  getAuthState,
  type SessionState,
  startSessionGeneration,
} from './session-state';

/** Signs in and out: brings up everything a person needs before they can chat, and takes it down again. */
export interface Session {
  /** Signs in at start-up as far as that is possible without the person; never fails. */
  initAuth(): Promise<void>;
  /** Signs in because the person asked to; never fails. */
  runSignInFlow(): Promise<void>;
  deactivateAgent(): Promise<void>;
}

export interface SessionOptions {
  state: SessionState;
  config: AppConfig;
  hosts: HostAssembly;
  brokers: CardBrokers;
  sendToRenderer: MainWindow['sendToRenderer'];
  userDataDir: string;
}

export function createSession(options: SessionOptions): Session {
  const { state, config, hosts, brokers, userDataDir } = options;
  const accounts = createAccountStore(userDataDir);
  const announce = () => options.sendToRenderer('AUTH_STATE_CHANGED', getAuthState(state));

  async function activateAgent(token: string, source: 'real' | 'dev'): Promise<void> {
    await state.sessionChain.run(async () => {
      if (source === 'dev' && state.sessionReady) return; // the button was pressed twice
      try {
        await activateAgentNow(token, source);
      } catch (error) {
        const host = state.agentHost;
        clearSession(state);
        if (host) {
          brokers.closeConversation(host.getConversationId(), 'Account activation failed.', 'signed_out');
          await host.cancelTurnAndWait();
        }
        announce();
        throw error;
      }
    });
  }

  async function activateAgentNow(token: string, source: 'real' | 'dev'): Promise<void> {
    console.log(`[ZOLT] activateAgent: source=${source}`);
    const previous = { ...state };
    const generation = startSessionGeneration(state);
    const isOvertaken = () => generation !== state.hostSessionGeneration;
    clearSession(state);
    initLocalConversations(userDataDir);
    initPermissionStore(userDataDir);
    if (previous.agentHost) {
      await retireHost(
        previous,
        'Conversation changed before approval was decided.',
        'conversation_switched',
      );
      if (isOvertaken()) return;
    }

    const { accountId, base } = await resolveEffectiveBase(config.cloudUrl, token, accounts);
    if (isOvertaken()) return;
    state.currentAccountId = accountId;
    state.currentProjectsBase = base;
    state.currentToken = token;
    state.tokenSource = source;

    const built = await hosts.buildAgentHost(token);
    if (isOvertaken()) return;
    hosts.commitBuiltAgentHost(built);
    state.sessionReady = true;
    announce();
  }

  async function deactivateAgentNow(): Promise<void> {
    const previous = { ...state };
    startSessionGeneration(state);
    clearSession(state);
    state.currentWorkspaceRoot = '';
    await retireHost(previous, 'User signed out.', 'turn_cancelled');
    announce();
  }

  /** Ends a host for good, with every command, and saves what its last turn left. */
  async function retireHost(owner: SessionState, denial: string, cardReason: string): Promise<void> {
    const { agentHost, currentToken, currentAccountId, currentWorkspaceRoot } = owner;
    if (!agentHost) return;
    brokers.closeConversation(agentHost.getConversationId(), denial, cardReason);
    // A cancelled turn still waits for its command, which could take minutes.
    await Promise.all([agentHost.cancelTurnAndWait(), endAllCommands()]);
    if (!currentToken) return;
    saveConversation(
      accountKeyFor(currentToken, currentAccountId),
      currentWorkspaceRoot,
      agentHost.snapshotConversation(),
    );
  }

  async function signInWithDeveloperToken(): Promise<void> {
    if (!config.devToken) return;
    try {
      await activateAgent(config.devToken, 'dev');
    } catch (error) {
      console.error('[ZOLT] failed to activate with dev token:', error);
    }
  }

  return {
    initAuth: signInWithDeveloperToken,
    async runSignInFlow() {
      if (!config.devToken) console.error('[ZOLT] sign-in failed: ZOLT_TOKEN is not set.');
      await signInWithDeveloperToken();
    },
    deactivateAgent: () => state.sessionChain.run(deactivateAgentNow),
  };
}
