/*
 * Turns finished mission runs into evidence, and evidence into points, levels and unlock facts. A
 * run is noted first, perhaps with its scaffold level; assessing it then adds one piece of
 * evidence for each target. Totals and levels are not stored but computed from the evidence list
 * whenever they are needed, so that list must stay complete.
 */
import type { EvidenceType, MissionTarget, UnlockFacts } from '@zolt/agent-protocol/course/capabilities';
import type { MissionContext } from '@zolt/agent-protocol/course/mission-spec';
import { evidenceCountKey } from '@zolt/agent-protocol/course/unlock-evaluation';
import type { Memory } from './memory';

/** What one student has learned. */
export interface LearningRecord {
  knowsRun(missionRunId: string): boolean;
  noteRun(missionRunId: string, scaffoldLevel?: string): void;
  /** Assesses a finished mission run. Called again for the same run, it returns the first result. */
  assess(mission: FinishedMission): Assessment;
  state(): LearningState;
}

export interface FinishedMission {
  missionRunId: string;
  missionId: string;
  context: MissionContext;
  targets: MissionTarget[];
}

export interface Assessment {
  levelUps: { capabilityId: string; previousLevel: number; nextLevel: number }[];
  evidence: Evidence[];
}

export interface LearningState {
  completedMissionIds: string[];
  capabilities: {
    capabilityId: string;
    level: number;
    /**
     * Points gained since the last level, from 0 to 99, not the total.
     */
    xp: number;
    xpToNext: number;
    reliability: 'low' | 'medium' | 'high';
    lastPracticedAt: string;
  }[];
  unlockFacts: UnlockFacts;
}

/** One occasion on which the student showed a capability. */
interface Evidence {
  missionId: string;
  capabilityId: string;
  type: EvidenceType;
  xp: number;
  context: MissionContext;
  /** Number of axes in which the context differs from the most similar earlier context. */
  distance: number;
  /**
   * ISO time, the same for all evidence of one assessment.
   */
  observedAt: string;
}

interface Run {
  scaffoldLevel?: string;
  assessment?: Assessment;
}

/**
 * Points for a target by its weight.
 */
const XP = { primary: 40, secondary: 20 };
const XP_PER_LEVEL = 100;
/** Scaffold levels with so little help that the student counts as having worked alone. */
const INDEPENDENT_LEVELS = ['S0', 'S1'];

export function createLearningRecord(memory: Memory, accountId: string): LearningRecord {
  const { value: record, changed } = memory.record(`learning/${accountId}`, () => ({
    runs: {} as Record<string, Run>,
    completedMissionIds: [] as string[],
    evidence: [] as Evidence[],
  }));
  const evidenceOf = (capabilityId: string) =>
    record.evidence.filter((evidence) => evidence.capabilityId === capabilityId);

  return {
    // Checks own keys only, so an id such as `constructor` does not pass as a known run.
    knowsRun: (missionRunId) => Object.hasOwn(record.runs, missionRunId),
    noteRun(missionRunId, scaffoldLevel) {
      // Merges into the stored run: a call without a scaffold level keeps the earlier level, and
      // an existing assessment survives.
      record.runs[missionRunId] = { ...record.runs[missionRunId], ...(scaffoldLevel && { scaffoldLevel }) };
      changed();
    },
    assess({ missionRunId, missionId, context, targets }) {
      const run = record.runs[missionRunId] ?? {};
      // A repeated request must not add evidence again, or the student would gain the points
      // twice.
      if (run.assessment) return run.assessment;
      // A run without a noted scaffold level counts as supported.
      const type = INDEPENDENT_LEVELS.includes(run.scaffoldLevel ?? '') ? 'independent' : 'supported';
      const observedAt = new Date().toISOString();
      // Built before anything is stored, so `distance` compares the context with earlier runs
      // only, not with this one.
      const evidence = targets.map(({ capabilityId, weight }) => ({
        missionId,
        capabilityId,
        type,
        xp: XP[weight],
        context,
        distance: distanceFrom(evidenceOf(capabilityId), context),
        observedAt,
      })) satisfies Evidence[];
      // Also needs the evidence as it was before this run. With 80 points stored, a primary target
      // leads to 120, so the level goes from 0 to 1.
      const levelUps = evidence.flatMap(({ capabilityId, xp }) => {
        const before = xpOf(evidenceOf(capabilityId));
        const [previousLevel, nextLevel] = [levelAt(before), levelAt(before + xp)];
        return nextLevel > previousLevel ? [{ capabilityId, previousLevel, nextLevel }] : [];
      });

      record.evidence.push(...evidence);
      // A mission done twice is listed once, though both runs add evidence.
      record.completedMissionIds = [...new Set(record.completedMissionIds).add(missionId)];
      record.runs[missionRunId] = { ...run, assessment: { levelUps, evidence } };
      changed();
      return { levelUps, evidence };
    },
    state() {
      const ids = [...new Set(record.evidence.map(({ capabilityId }) => capabilityId))];
      const capabilities = ids.map((capabilityId) => {
        const evidence = evidenceOf(capabilityId);
        const xp = xpOf(evidence);
        // A total of 240 gives level 2 with 40 points and 60 to go. At exactly 200 it is 0 points
        // and 100 to go.
        return {
          capabilityId,
          level: levelAt(xp),
          xp: xp % XP_PER_LEVEL,
          xpToNext: XP_PER_LEVEL - (xp % XP_PER_LEVEL),
          reliability: reliabilityOf(evidence),
          lastPracticedAt: evidence.at(-1)?.observedAt ?? '',
        };
      });
      // Counts evidence by capability and type, under the keys of the shared protocol function.
      const evidenceCounts: Record<string, number> = {};
      for (const { capabilityId, type } of record.evidence) {
        const key = evidenceCountKey(capabilityId, type);
        evidenceCounts[key] = (evidenceCounts[key] ?? 0) + 1;
      }
      const levels = capabilities.map(({ capabilityId, level }) => [capabilityId, level]);
      const distances = ids.map((id) => [id, evidenceOf(id).map(({ distance }) => distance)]);
      return {
        completedMissionIds: record.completedMissionIds,
        capabilities,
        unlockFacts: {
          levels: Object.fromEntries(levels),
          evidenceCounts,
          contextDistances: Object.fromEntries(distances),
        },
      };
    },
  };
}

function xpOf(evidence: Evidence[]): number {
  return evidence.reduce((sum, { xp }) => sum + xp, 0);
}

function levelAt(xp: number): number {
  return Math.floor(xp / XP_PER_LEVEL);
}

/**
 * Compares the values axis by axis and takes the closest match: if two earlier contexts differ in
 * 3 axes and 1 axis, the distance is 1. Without earlier evidence it is 0.
 */
function distanceFrom(earlier: Evidence[], context: MissionContext): number {
  const axes = Object.keys(context) as (keyof MissionContext)[];
  const distances = earlier.map(
    (evidence) => axes.filter((axis) => evidence.context[axis].value !== context[axis].value).length,
  );
  return distances.length > 0 ? Math.min(...distances) : 0;
}

/**
 * Depends only on the amount of evidence: up to 2 pieces are low, 3 to 5 medium, 6 or more high.
 */
function reliabilityOf({ length }: Evidence[]): 'low' | 'medium' | 'high' {
  if (length < 3) return 'low';
  return length < 6 ? 'medium' : 'high';
}
