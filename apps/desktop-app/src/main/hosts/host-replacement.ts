import { setTimeout as delay } from 'node:timers/promises';
import type { QueuedTurn } from '@zolt/agent-runtime/host/types';
import type { Account } from '../accounts/session-state';
import type { HostAssembly } from './host-assembly';
import type { BuiltAgentHost, HostManager } from './host-manager';
import type { HostTransitions } from './host-transitions';

/** Replaces the front host with a new one. */
export interface HostReplacement {
  /**
   * Opens another folder, with the conversation that was last open there. Null means the default folder. Pass
   * `projectId` if the caller knows the platform's project for the folder.
   */
  swapAgentWorkspace(folder: string | null, options?: { projectId?: string | null }): Promise<void>;
  /** Continues the conversation in a new host, because the old host's prompt or tools are out of date. */
  rebuildHostInPlace(options?: HostRebuildOptions): Promise<void>;
  /** Call this when skills have changed. All agents get the new skills from their next turn on. */
  reloadAgentSkills(): Promise<void>;
  /** While `isOutdated` returns true, waits until the front host is idle and rebuilds it. */
  renewOnceIdle(isOutdated: (front: BuiltAgentHost) => boolean): Promise<void>;
  /** Removes and returns the queued message, even while it is moving to a new host. */
  withdrawQueuedTurn(): QueuedTurn | undefined;
  /** Rebuilds the host if new starter files have made its prompt outdated, unless the agent is busy. Never rejects. */
  refreshHostAfterProvision(provision: {
    status: string;
    workspaceRoot: string;
    isStale(front: BuiltAgentHost): Promise<boolean>;
  }): Promise<void>;
}

export interface HostRebuildOptions {
  /** Rebuild only if this folder is open. */
  workspaceRoot?: string;
  /** Rebuild only if this returns true for the front host. */
  shouldRebuild?(front: BuiltAgentHost): Promise<boolean>;
  skipIfTurnInFlight?: boolean;
}

export interface WorkspaceSwapRequest {
  /** Null for the default folder. */
  requested: string | null;
  currentRoot: string;
  /** Undefined if the caller does not know the folder's project. */
  requestedProjectId?: string | null;
  currentProjectId: string | null;
}

export interface HostReplacementOptions {
  hosts: HostManager;
  transitions: HostTransitions;
  assembly: HostAssembly;
}

const IDLE_CHECK_MS = 500;

export function swapChangesNothing(request: WorkspaceSwapRequest): boolean {
  const { requested, currentRoot, requestedProjectId, currentProjectId } = request;
  return requested !== null && requested === currentRoot && requestedProjectId === currentProjectId;
}

export function createHostReplacement(options: HostReplacementOptions): HostReplacement {
  const { hosts, transitions, assembly } = options;
  let movingMessage: QueuedTurn | undefined;

  /** Stops the front host and builds a new one. Restores the old host if that fails. */
  async function replaceFront(
    account: Account,
    build: (retired: BuiltAgentHost | undefined) => Promise<BuiltAgentHost>,
  ): Promise<void> {
    const retired = await hosts.retireAgentHost();
    if (account.signal.aborted) return;
    try {
      const built = await build(retired);
      if (!account.signal.aborted) hosts.commitBuiltAgentHost(built);
    } catch (error) {
      if (!account.signal.aborted) hosts.restoreRetiredAgentHost(retired);
      throw error;
    }
  }

  async function needsRebuild(rebuild: HostRebuildOptions): Promise<boolean> {
    const skip = (reason: string) => {
      console.log(`[ZOLT] host rebuild skipped: ${reason}`);
      return false;
    };
    const { front, currentWorkspaceRoot } = hosts;
    const { workspaceRoot = currentWorkspaceRoot, shouldRebuild, skipIfTurnInFlight = false } = rebuild;
    if (workspaceRoot !== currentWorkspaceRoot) {
      return skip(`workspace moved (${workspaceRoot} → ${currentWorkspaceRoot})`);
    }
    if (!shouldRebuild && !skipIfTurnInFlight) return true;
    if (!front) return skip('no host');
    const isStale = shouldRebuild ? await shouldRebuild(front) : true;
    if (hosts.front !== front) return skip('host changed while checking');
    return isStale && skipIfTurnInFlight && front.host.isBusy() ? skip('host busy') : isStale;
  }

  const replacement: HostReplacement = {
    swapAgentWorkspace: (folder, { projectId } = {}) =>
      transitions.enqueueHostTransition(async (account) => {
        if (!account) return;
        console.log(`[ZOLT] swap agent workspace → ${folder ?? '(default)'}`);
        const request = {
          requested: folder,
          currentRoot: hosts.front?.workspaceRoot ?? '',
          ...(projectId !== undefined && { requestedProjectId: projectId }),
          currentProjectId: hosts.front?.projectId ?? null,
        };
        if (swapChangesNothing(request)) {
          console.log('[ZOLT] same workspace and project — nothing to swap');
          return;
        }
        await hosts.stopParkedAgentHosts();
        await replaceFront(account, () => assembly.buildAgentHost(account, undefined, folder ?? undefined));
        console.log(`[ZOLT] active workspace = ${hosts.currentWorkspaceRoot}`);
      }),
    rebuildHostInPlace: (rebuild = {}) =>
      transitions.enqueueHostTransition(async (account) => {
        if (!account) return;
        if (!(await needsRebuild(rebuild)) || account.signal.aborted) return;
        const folder = hosts.currentWorkspaceRoot;
        const left = hosts.front;
        movingMessage = left?.host.withdrawQueuedTurn(); // stopping the host would drop the message
        try {
          await replaceFront(account, (retired) =>
            assembly.buildAgentHost(account, retired?.host.snapshotConversation(), folder),
          );
        } finally {
          // After a sign-out, the message returns to the old host, which stores it without sending it.
          const receivingHost = account.signal.aborted ? left : hosts.front;
          if (movingMessage) receivingHost?.host.takeOverQueuedTurn(movingMessage);
          movingMessage = undefined;
        }
      }),
    reloadAgentSkills() {
      hosts.markParkedAgentHostsOutdated();
      return replacement.rebuildHostInPlace();
    },
    async renewOnceIdle(isOutdated) {
      for (;;) {
        await transitions.waitForHostStateSettled();
        const { front } = hosts;
        if (!front || !isOutdated(front)) return;
        if (front.host.isBusy()) await delay(IDLE_CHECK_MS, undefined, { ref: false });
        else await replacement.rebuildHostInPlace({ skipIfTurnInFlight: true });
      }
    },
    withdrawQueuedTurn() {
      const message = movingMessage ?? hosts.front?.host.withdrawQueuedTurn();
      movingMessage = undefined;
      return message;
    },
    async refreshHostAfterProvision({ status, workspaceRoot, isStale }) {
      if (status !== 'provisioned') return;
      try {
        await replacement.rebuildHostInPlace({
          workspaceRoot,
          shouldRebuild: isStale,
          skipIfTurnInFlight: true,
        });
      } catch (error) {
        console.warn('[ZOLT] host rebuild after starter provision failed:', error);
      }
    },
  };
  hosts.onOpened(() => {
    if (!hosts.front || !hosts.isOutdated(hosts.front)) return;
    replacement.renewOnceIdle(hosts.isOutdated).catch((error) => {
      console.warn('[ZOLT] the agent goes on as it was built:', error);
    });
  });
  return replacement;
}
