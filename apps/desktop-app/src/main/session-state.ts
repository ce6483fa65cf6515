import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, sep } from 'node:path';
import { sha256 } from '@zolt/agent-runtime/accounts/account-store';
import { getDefaultWorkspaceRoot } from '@zolt/agent-runtime/accounts/projects-base';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { AuthState } from '@zolt/agent-runtime/protocol';
import { createSerialChain, type SerialChain } from '@zolt/agent-runtime/serial-chain';

/** The signed-in session and the agent host of the conversation on screen. */
export interface SessionState {
  currentToken: string | undefined;
  tokenSource: AuthState['source'];
  currentAccountId: string | undefined;
  currentProjectsBase: string | undefined;
  sessionReady: boolean;
  /** Rises with every sign-in and sign-out: whoever finds it changed has been overtaken. */
  hostSessionGeneration: number;
  agentHost: AgentHost | undefined;
  /** The folder of the front host, empty without one. */
  currentWorkspaceRoot: string;
  readonly sessionChain: SerialChain;
  /** Replaced with every session, so that a new one never waits for host changes of the last. */
  hostChain: SerialChain;
}

/** What a long request notes at its start, to see later whether it still speaks for the same person. */
export interface ReadySession {
  generation: number;
  token: string;
  accountId: string | undefined;
  projectsBase: string | undefined;
}

export function createSessionState(): SessionState {
  return {
    currentToken: undefined,
    tokenSource: 'none',
    currentAccountId: undefined,
    currentProjectsBase: undefined,
    sessionReady: false,
    hostSessionGeneration: 0,
    agentHost: undefined,
    currentWorkspaceRoot: '',
    sessionChain: createSerialChain(),
    hostChain: createSerialChain(),
  };
}

/** Starts a new session generation: nothing of the old one is current any more. */
export function startSessionGeneration(state: SessionState): number {
  state.hostSessionGeneration += 1;
  state.hostChain = createSerialChain();
  return state.hostSessionGeneration;
}

export function clearSession(state: SessionState): void {
  state.sessionReady = false;
  state.agentHost = undefined;
  state.currentToken = undefined;
  state.tokenSource = 'none';
  state.currentAccountId = undefined;
  state.currentProjectsBase = undefined;
}

export function getAuthState({ sessionReady, currentToken, tokenSource }: SessionState): AuthState {
  return {
    signedIn: sessionReady && currentToken !== undefined,
    source: sessionReady ? tokenSource : 'none',
  };
}

export function captureReadySession(state: SessionState): ReadySession {
  if (!state.sessionReady || !state.currentToken) throw new Error('not_signed_in');
  return {
    generation: state.hostSessionGeneration,
    token: state.currentToken,
    accountId: state.currentAccountId,
    projectsBase: state.currentProjectsBase,
  };
}

export function isReadySessionCurrent(state: SessionState, { generation, token }: ReadySession): boolean {
  return state.sessionReady && isCurrentHostTransition(state, generation, token);
}

/** Queues a replacement of the front host; the task gets the generation of the moment it was queued in. */
export function enqueueHostTransition<T>(
  state: SessionState,
  task: (generation: number) => Promise<T>,
): Promise<T> {
  const generation = state.hostSessionGeneration;
  return state.hostChain.run(() => task(generation));
}

export function isCurrentHostTransition(
  state: SessionState,
  generation: number,
  token: string | undefined,
): boolean {
  return state.hostSessionGeneration === generation && state.currentToken === token;
}

/** Settles once no change of the session or its hosts is under way. */
export async function waitForHostStateSettled(state: SessionState): Promise<void> {
  while (!state.sessionChain.isIdle || !state.hostChain.isIdle) {
    await state.sessionChain.idle();
    await state.hostChain.idle();
  }
}

/** Names the owner of every local record of an account. */
export function accountKeyFor(token: string, accountId: string | undefined): string {
  return accountId ? `acct:${accountId}` : sha256(token);
}

/** The folder of work that belongs to no project. */
export function freeRootPath({ currentProjectsBase }: SessionState): string {
  return join(currentProjectsBase ?? getDefaultWorkspaceRoot(), 'default');
}

export function tildeify(path: string): string {
  const home = homedir();
  return path === home || path.startsWith(home + sep) ? `~${path.slice(home.length)}` : path;
}

/** A project that nobody has put anything into yet. */
export async function isFreshProject(folder: string): Promise<boolean> {
  try {
    const names = await readdir(folder);
    return names.filter((name) => !name.startsWith('.')).length <= 1;
  } catch {
    return false;
  }
}
