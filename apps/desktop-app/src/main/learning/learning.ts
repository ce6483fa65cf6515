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
 * Owns the mission that runs. It belongs to its folder: when the student leaves it, the run waits there. Agents ask
 * here what the mission means for them.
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
  /** What a turn of the conversation carries. The first one that asks while it is on screen becomes the mission's own. */
  learningContext(conversationId: string): LearningContext | undefined;
  /** The mission of a conversation to which nobody can come back goes on in the next one. */
  forgetConversation(conversationId: string): void;
  guidance(): string | undefined;
  skipsProjectMemory(folder: string): boolean;

  /** The open folder and whose it is; throws "not_signed_in" or "no_workspace". */
  captureWorkspace(): Workspace;
  /**
   * The same with the mission that runs there; throws "no_active_mission" too, and "conversation_switched" when it is
   * not the run that is meant.
   */
  captureRun(missionRunId?: unknown): MissionScene;
  /** Ends a run, also when the student has left its folder meanwhile; tells whether there was one. */
  endRun(missionRunId: string): boolean;
  /** Remembers that a starter lies in a folder. */
  noteProvisioned(template: ProvisionedTemplate): void;
  /** The starter of a folder. */
  templateOf(folder: string): string | null;
}

export interface Workspace {
  account: Account;
  workspaceRoot: string;
}

export interface MissionScene extends Workspace {
  run: ActiveMission;
  /** Ends with the run, and when the student leaves its folder or signs out. */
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
  let presence = new AbortController();
  let provisionedTemplate: ProvisionedTemplate | undefined;

  function leaveRun(): void {
    presence.abort();
    presence = new AbortController();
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
      return { ...learning.captureWorkspace(), run, signal: presence.signal };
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
