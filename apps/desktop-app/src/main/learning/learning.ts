import { randomUUID } from 'node:crypto';
import type { LearningContext } from '@zolt/agent-protocol/course/capabilities';
import { getMainLocale } from '@zolt/agent-runtime/i18n/main-texts';
import type { Account, SessionState } from '../accounts/session-state';
import type { Stores } from '../accounts/stores';
import type { HostManager } from '../hosts/host-manager';
import {
  type ActiveMission,
  createMissionRuntime,
  type MissionRuntime,
  persistingMissionRuntime,
} from './mission-runtime';
import { type ProvisionedTemplate, skipsProjectMemory } from './project-memory-gate';
import { learnMissionFolder } from './starters/mission-folders';
import { readTemplateMarker } from './starters/starters';

/**
 * Owns the active mission, and provides its rules and guidance to agents. A mission belongs to a folder, and is paused
 * while the student works in another one.
 */
export interface Learning
  extends Pick<
    MissionRuntime,
    | 'active'
    | 'start'
    | 'end'
    | 'setScaffoldLevel'
    | 'raiseScaffoldForChallenge'
    | 'noteEarlierWorkAside'
    | 'noteResults'
    | 'renewMission'
    | 'autoApproval'
  > {
  /**
   * Returns the mission's data for a turn. Undefined if the mission belongs to another conversation. A mission without
   * a conversation is first bound to the one on screen.
   */
  learningContext(conversationId: string): LearningContext | undefined;
  /**
   * Releases the mission of a conversation that cannot be opened again, so that another conversation can continue it.
   */
  forgetConversation(conversationId: string): void;
  guidance(): string | undefined;
  skipsProjectMemory(folder: string): boolean;

  /** Returns the open folder and its account. Throws "not_signed_in" or "no_workspace". */
  captureWorkspace(): Workspace;
  /**
   * Like `captureWorkspace`, with the active run. Also throws "no_active_mission", or "conversation_switched" if
   * `missionRunId` names another run.
   */
  captureRun(missionRunId?: unknown): CapturedRun;
  /** Ends a run, even if the student has left its folder. Returns whether the run was found. */
  endRun(missionRunId: string): boolean;
  /** Remembers which starter a folder contains. */
  noteProvisioned(template: ProvisionedTemplate): void;
  /** Returns the id of the starter from which a folder was made. */
  templateOf(folder: string): string | null;
}

export interface Workspace {
  account: Account;
  workspaceRoot: string;
}

export interface CapturedRun extends Workspace {
  run: ActiveMission;
  /** Aborted when the run ends, or when the student leaves its folder or signs out. */
  signal: AbortSignal;
}

export interface LearningOptions {
  state: SessionState;
  hosts: HostManager;
  stores: Stores;
}

export function createLearning({ state, hosts, stores }: LearningOptions): Learning {
  const { missions } = stores;
  const runtime = persistingMissionRuntime(
    createMissionRuntime(() => `mrun_${randomUUID()}`),
    (run) => missions.writeMission(hosts.currentWorkspaceRoot, run),
  );
  let runAbort = new AbortController();
  let provisionedTemplate: ProvisionedTemplate | undefined;

  function leaveRun(): void {
    runAbort.abort();
    runAbort = new AbortController();
  }

  hosts.onFolderMoved(({ left, entered }) => {
    leaveRun();
    missions.writeMission(left, runtime.active());
    runtime.adopt(missions.missionForFolder(entered));
    learnMissionFolder(entered, state.currentAccount?.projectsBase, stores);
  });

  const learning: Learning = {
    ...runtime,
    end() {
      leaveRun();
      return runtime.end();
    },
    learningContext(conversationId) {
      if (hosts.isInFront(conversationId)) runtime.bindConversation(conversationId);
      return runtime.active()?.conversationId === conversationId ? runtime.learningContext() : undefined;
    },
    forgetConversation(conversationId) {
      missions.releaseConversation(conversationId);
      if (runtime.active()?.conversationId === conversationId) {
        runtime.adopt(missions.readMission(hosts.currentWorkspaceRoot));
      }
    },
    guidance: () => runtime.guidance(getMainLocale()),
    skipsProjectMemory: (workspaceRoot) =>
      skipsProjectMemory({ workspaceRoot, provisionedTemplate, readMarker: readTemplateMarker }),

    captureWorkspace() {
      const account = state.captureReadySession();
      const workspaceRoot = hosts.currentWorkspaceRoot;
      if (workspaceRoot === '') throw new Error('no_workspace');
      return { account, workspaceRoot };
    },
    captureRun(missionRunId) {
      const run = runtime.active();
      if (!run) throw new Error('no_active_mission');
      if (missionRunId !== undefined && missionRunId !== run.missionRunId) {
        throw new Error('conversation_switched');
      }
      return { ...learning.captureWorkspace(), run, signal: runAbort.signal };
    },
    endRun(missionRunId) {
      const isActive = runtime.active()?.missionRunId === missionRunId;
      return isActive ? learning.end() !== null : missions.forgetRun(missionRunId);
    },
    noteProvisioned(template) {
      provisionedTemplate = template;
    },
    templateOf: (folder) =>
      provisionedTemplate?.workspaceRoot === folder
        ? provisionedTemplate.templateId
        : readTemplateMarker(folder),
  };
  return learning;
}
