import { createAccountStore } from '@zolt/agent-runtime/accounts/account-store';
import { resolveEffectiveBase } from '@zolt/agent-runtime/accounts/projects-base';
import { initLocalConversations } from '@zolt/agent-runtime/conversations/local-conversations';
import { initPermissionStore } from '@zolt/agent-runtime/permission-store';
import { endAllCommands } from '@zolt/agent-runtime/tools/background-shells';
import type { AppConfig } from '../config';
import type { HostAssembly } from '../hosts/host-assembly';
import type { HostEnding, HostManager } from '../hosts/host-manager';
import type { MainWindow } from '../system/main-window';
import { type Account, accountKeyFor, type SessionOwner } from './session-state';

/** Signs in and out: brings up everything a person needs before they can chat, and takes it down again. */
export interface Session {
  /** Signs in at start-up as far as that is possible without the person; never fails. */
  initAuth(): Promise<void>;
  /** Signs in because the person asked to; never fails. */
  runSignInFlow(): Promise<void>;
  deactivateAgent(): Promise<void>;
}

export interface SessionOptions {
  state: SessionOwner;
  config: AppConfig;
  hosts: HostManager;
  assembly: HostAssembly;
  sendToRenderer: MainWindow['sendToRenderer'];
  userDataDir: string;
}

export function createSession(options: SessionOptions): Session {
  const { state, config, hosts, assembly, userDataDir } = options;
  const accounts = createAccountStore(userDataDir);
  const announce = () => options.sendToRenderer('AUTH_STATE_CHANGED', state.getAuthState());

  function activateAgent(token: string, source: Account['source']): Promise<void> {
    return state.enqueueSessionTransition(async () => {
      if (source === 'dev' && state.getAuthState().signedIn) return; // the button was pressed twice
      try {
        await activateAgentNow(token, source);
      } catch (error) {
        state.clear();
        await endHosts({ denial: 'Account activation failed.', cardReason: 'signed_out' });
        announce();
        throw error;
      }
    });
  }

  async function activateAgentNow(token: string, source: Account['source']): Promise<void> {
    console.log(`[ZOLT] activateAgent: source=${source}`);
    state.clear();
    await endHosts({
      denial: 'Conversation changed before approval was decided.',
      cardReason: 'conversation_switched',
    });
    initLocalConversations(userDataDir);
    initPermissionStore(userDataDir);

    const { accountId, base } = await resolveEffectiveBase(config.cloudUrl, token, accounts);
    const accountKey = accountKeyFor(token, accountId);
    const account = { token, source, accountId, projectsBase: base, accountKey };
    state.setAccount(account);
    hosts.commitBuiltAgentHost(await assembly.buildAgentHost(account));
    state.setReady();
    announce();
  }

  async function deactivateAgentNow(): Promise<void> {
    state.clear();
    await endHosts({ denial: 'User signed out.', cardReason: 'turn_cancelled' });
    hosts.leaveWorkspace();
    announce();
  }

  async function endHosts(ending: HostEnding): Promise<void> {
    // A cancelled turn still waits for its command, which could take minutes.
    await Promise.all([hosts.retireAgentHost(ending), endAllCommands()]);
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
    deactivateAgent: () => state.enqueueSessionTransition(deactivateAgentNow),
  };
}
