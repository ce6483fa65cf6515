import {
  LEARNING_SCAFFOLD_LEVELS,
  type LearningAutonomyLevel,
  type LearningContext,
  type LearningScaffoldLevel,
} from '@zolt/agent-protocol/course/capabilities';
import { isMissionSpec, type MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { EDIT_TOOLS, toolsThat } from '@zolt/agent-protocol/tools/tool-rules';
import { NEVER_AUTO } from '@zolt/agent-runtime/approvals/permissions';
import type { ValidatorResultView } from '@zolt/agent-runtime/protocol/learning';

/** The active mission. Every change creates a new object, so that a caller can detect changes by comparing objects. */
export interface ActiveMission {
  /** The spec from the start of the mission, or from the last `renewMission`. */
  readonly spec: MissionSpec;
  readonly missionRunId: string;
  readonly scaffoldLevel: LearningScaffoldLevel;
  readonly autonomyLevel: LearningAutonomyLevel;
  readonly scaffoldReason: LearningContext['scaffoldReason'];
  readonly startedAt: string;
  /** The conversation in which the mission runs. Null until one is bound. */
  readonly conversationId: string | null;
  /** The pack from which the student started the mission. */
  readonly packId: string | null;
  /** Whether the app has tried to archive the results of earlier missions. Later files belong to this run. */
  readonly isEarlierWorkAside?: boolean;
  /** Results of the last checks. */
  readonly results?: readonly ValidatorResultView[];
}

/** Holds the active mission, and the rules that it sets for the agent. */
export interface MissionRuntime {
  active(): ActiveMission | null;
  /** Throws "mission_already_active:" with the running mission's id, or "invalid_mission_spec". */
  start(spec: unknown, conversationId?: string | null, packId?: string | null): ActiveMission;
  learningContext(): LearningContext | undefined;
  /** Does nothing if the level is above the mission's maximum. */
  setScaffoldLevel(level: LearningScaffoldLevel, reason: LearningContext['scaffoldReason']): void;
  /** Raises the help for a student who starts the mission early, even above the mission's maximum. */
  raiseScaffoldForChallenge(level: LearningScaffoldLevel): void;
  noteEarlierWorkAside(): void;
  noteResults(results: readonly ValidatorResultView[]): void;
  /** Updates the active mission, so that a fix in the course reaches a student who is stuck. Ignores other missions. */
  renewMission(spec: unknown): void;
  /** Ends the active run and returns it. */
  end(): ActiveMission | null;
  /** Returns why the mission approves a tool call automatically. Null if it does not. */
  autoApproval(toolName: string, sandboxActive: boolean): string | null;
  /** Continues a stored run. */
  adopt(mission: ActiveMission | null): void;
  /** Binds an unbound run to a conversation. Returns whether there was one. */
  bindConversation(id: string): boolean;
  guidance(locale: 'ko' | 'en'): string | undefined;
}

/** From the least to the most help. */
export const SCAFFOLD_ORDER = LEARNING_SCAFFOLD_LEVELS;

export const AUTO_AT_A3 = EDIT_TOOLS;
export const AUTO_AT_A4 = toolsThat(({ approval }) => approval === 'as_edit' || approval === 'as_command');
const AUTO_APPROVED: ReadonlyMap<LearningAutonomyLevel, ReadonlySet<string>> = new Map([
  ['A3', AUTO_AT_A3],
  ['A4', AUTO_AT_A4],
]);

export function missionAutoApproval(
  autonomy: LearningAutonomyLevel,
  toolName: string,
  sandboxActive: boolean,
): string | null {
  if (NEVER_AUTO.has(toolName)) return null;
  if (!AUTO_APPROVED.get(autonomy)?.has(toolName)) return null;
  if (toolName === 'terminal_run' && !sandboxActive) return null;
  return `미션 자율도 ${autonomy} — ${toolName}은(는) 자동 승인됩니다.`;
}

export function createMissionRuntime(
  makeRunId: () => string,
  now = () => new Date().toISOString(),
): MissionRuntime {
  let active: ActiveMission | null = null;

  return {
    active: () => active,
    start(spec, conversationId = null, packId = null) {
      if (active) throw new Error(`mission_already_active:${active.spec.id}`);
      if (!isMissionSpec(spec)) throw new Error('invalid_mission_spec');
      active = {
        spec,
        missionRunId: makeRunId(),
        scaffoldLevel: spec.scaffold.maxLevel,
        autonomyLevel: spec.scaffold.autonomy,
        scaffoldReason: 'author',
        startedAt: now(),
        conversationId,
        packId,
      };
      return active;
    },
    learningContext() {
      if (!active) return undefined;
      const { spec, missionRunId, scaffoldLevel, autonomyLevel, scaffoldReason } = active;
      return {
        missionRunId,
        missionId: spec.id,
        specVersion: spec.specVersion,
        targetCapabilityIds: spec.targets.map(({ capabilityId }) => capabilityId),
        scaffoldLevel,
        autonomyLevel,
        scaffoldReason,
      };
    },
    setScaffoldLevel(scaffoldLevel, scaffoldReason) {
      if (active && rankOf(scaffoldLevel) <= rankOf(active.spec.scaffold.maxLevel)) {
        active = { ...active, scaffoldLevel, scaffoldReason };
      }
    },
    raiseScaffoldForChallenge(scaffoldLevel) {
      if (active && rankOf(scaffoldLevel) > rankOf(active.scaffoldLevel)) {
        active = { ...active, scaffoldLevel, scaffoldReason: 'orchestrator' };
      }
    },
    noteEarlierWorkAside() {
      active = active && { ...active, isEarlierWorkAside: true };
    },
    noteResults(results) {
      active = active && { ...active, results };
    },
    renewMission(spec) {
      if (active && isMissionSpec(spec) && spec.id === active.spec.id) active = { ...active, spec };
    },
    end() {
      const ended = active;
      active = null;
      return ended;
    },
    autoApproval: (toolName, sandboxActive) =>
      active && missionAutoApproval(active.autonomyLevel, toolName, sandboxActive),
    adopt(mission) {
      active = mission;
    },
    bindConversation(conversationId) {
      if (!active || active.conversationId !== null || conversationId === '') return false;
      active = { ...active, conversationId };
      return true;
    },
    guidance: (locale) => active?.spec.guidance?.[locale],
  };
}

/** Saves the run after every change, but not after `adopt`, since an adopted run is already stored. */
export function persistingMissionRuntime(
  inner: MissionRuntime,
  save: (run: ActiveMission | null) => void,
): MissionRuntime {
  const saved =
    <Args extends unknown[], Result>(change: (...args: Args) => Result) =>
    (...args: Args): Result => {
      const result = change(...args);
      save(inner.active());
      return result;
    };
  return {
    ...inner,
    start: saved(inner.start),
    end: saved(inner.end),
    setScaffoldLevel: saved(inner.setScaffoldLevel),
    raiseScaffoldForChallenge: saved(inner.raiseScaffoldForChallenge),
    noteEarlierWorkAside: saved(inner.noteEarlierWorkAside),
    noteResults: saved(inner.noteResults),
    renewMission: saved(inner.renewMission),
    bindConversation(id) {
      const isBound = inner.bindConversation(id);
      if (isBound) save(inner.active());
      return isBound;
    },
  };
}

function rankOf(level: LearningScaffoldLevel): number {
  return SCAFFOLD_ORDER.indexOf(level);
}
