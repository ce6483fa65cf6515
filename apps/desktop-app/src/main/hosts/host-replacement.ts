import { setTimeout as delay } from 'node:timers/promises';
import type { QueuedTurn } from '@zolt/agent-runtime/host/types';
import type { Account } from '../accounts/session-state';
import type { HostAssembly } from './host-assembly';
import type { BuiltAgentHost, HostManager } from './host-manager';
import type { HostTransitions } from './host-transitions';

/** Puts a new host in the place of the one in front, which ends. */
export interface HostReplacement {
  /**
   * Moves the agent to another folder, with the folder's own conversation; null stands for the default folder.
   * A project id is given by whoever knows to which project of the platform the folder belongs.
   */
  swapAgentWorkspace(folder: string | null, options?: { projectId?: string | null }): Promise<void>;
  /** Goes on with the same conversation in a new host: what the old one was told at its start has changed. */
  rebuildHostInPlace(options?: HostRebuildOptions): Promise<void>;
  /** Every agent of the folder knows the changed skills from its next turn on. */
  reloadAgentSkills(): Promise<void>;
  /** The same for the host in front, as often as it is found out of date, but only while it has nothing to do. */
  renewOnceIdle(isOutdated: (front: BuiltAgentHost) => boolean): Promise<void>;
  /** Takes back the message that waits for the running turn, also while it moves to a new host. */
  withdrawQueuedTurn(): QueuedTurn | undefined;
  /** Lets the agent know of starter files that came into its folder, unless it is at work; never fails. */
  refreshHostAfterProvision(provision: {
    status: string;
    workspaceRoot: string;
    isStale(front: BuiltAgentHost): Promise<boolean>;
  }): Promise<void>;
}

export interface HostRebuildOptions {
  /** Only while this folder is open. */
  workspaceRoot?: string;
  /** Only when this finds the front host out of date. */
  shouldRebuild?(front: BuiltAgentHost): Promise<boolean>;
  /** Not while the agent is at work. */
  skipIfTurnInFlight?: boolean;
}

export interface WorkspaceSwapRequest {
  /** Null for the default folder. */
  requested: string | null;
  currentRoot: string;
  /** Absent when nobody said to which project the folder belongs. */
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
  let moving: QueuedTurn | undefined;

  /** When the new host cannot be built, the old one stays. */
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
        moving = left?.host.withdrawQueuedTurn(); // retiring would drop it
        try {
          await replaceFront(account, (retired) =>
            assembly.buildAgentHost(account, retired?.host.snapshotConversation(), folder),
          );
        } finally {
          const heir = account.signal.aborted ? left : hosts.front; // one that has ended only keeps it
          if (moving) heir?.host.takeOverQueuedTurn(moving);
          moving = undefined;
        }
      }),
    reloadAgentSkills() {
      hosts.outdateParkedAgentHosts();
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
      const message = moving ?? hosts.front?.host.withdrawQueuedTurn();
      moving = undefined;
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
