import { isOneOf, isRecord } from '../records';

/** How much help a mission gives, from least to most. */
export const LEARNING_SCAFFOLD_LEVELS = ['S0', 'S1', 'S2', 'S3', 'S4'] as const;
/** How freely the agent may act in a mission, from least to most. */
export const LEARNING_AUTONOMY_LEVELS = ['A0', 'A1', 'A2', 'A3', 'A4'] as const;

export type LearningScaffoldLevel = (typeof LEARNING_SCAFFOLD_LEVELS)[number];
export type LearningAutonomyLevel = (typeof LEARNING_AUTONOMY_LEVELS)[number];

/** The capabilities that the app shows, grouped by spine (see `capabilitySpineOf`). Missions may train others, too. */
export const CAPABILITY_IDS = [
  'foundation.execution',
  'model.foundation',
  'model.representation',
  'model.architecture',
  'model.training',
  'model.inference',
  'evidence.literacy',
  'evidence.eda',
  'evidence.statistics',
  'evidence.modeling',
  'evidence.experimentation',
  'evidence.causality',
  'evidence.decision',
  'workflow.prompt',
  'workflow.context',
  'workflow.tool',
  'workflow.harness',
  'workflow.loop',
  'workflow.graph',
  'workflow.agent',
  'workflow.orchestration',
  'evaluation',
] as const;

export const CAPABILITY_ID_PATTERN = /^[a-z0-9-]+(\.[a-z0-9-]+)*$/;

const CAPABILITY_EVAL_FACES = ['eval.model', 'eval.analysis', 'eval.agent'] as const;

/** Which part of the evaluation capability a mission trains. */
export type CapabilityEvalFace = (typeof CAPABILITY_EVAL_FACES)[number];

/** Kinds of evidence for a capability, from first contact ("exposure") to use in a new context ("transfer"). */
export const EVIDENCE_TYPES = [
  'exposure',
  'recognition',
  'decision',
  'supported',
  'independent',
  'verification',
  'transfer',
] as const;

export type EvidenceType = (typeof EVIDENCE_TYPES)[number];

/** One capability that a mission trains. */
export interface MissionTarget {
  capabilityId: string;
  targetLevel: number;
  weight: 'primary' | 'secondary';
  face?: CapabilityEvalFace;
}

/** What the agent's model requests tell the service about the active mission. Stays the same during a turn. */
export interface LearningContext {
  missionRunId: string;
  missionId: string;
  specVersion: number;
  targetCapabilityIds: string[];
  scaffoldLevel: LearningScaffoldLevel;
  autonomyLevel: LearningAutonomyLevel;
  /** Who set the scaffold level: the mission's author, the learning service or the student. */
  scaffoldReason: 'author' | 'orchestrator' | 'user';
}

/** One condition that a student's record must meet. */
export type UnlockClause =
  | { kind: 'level'; capabilityId: string; min: number }
  | { kind: 'evidence'; capabilityId: string; type: EvidenceType; min: number }
  | { kind: 'diversity'; capabilityId: string; minContexts: number; minDistance?: number };

/** The requirements of a pack or a space. */
export interface UnlockRule {
  target: { kind: 'project' | 'build'; id: string };
  challengeable: boolean;
  /** The levels that the hub shows as the requirement. */
  display: { capabilityId: string; min: number }[];
  /** All must be met. */
  clauses: UnlockClause[];
}

/** The part of a student's record that unlock rules read. */
export interface UnlockFacts {
  /** Keyed by capability id. */
  levels: Record<string, number>;
  /** Keyed by capability id and evidence type, as in "evaluation|transfer". */
  evidenceCounts: Record<string, number>;
  /** How far each context where the student showed a capability was from the usual one. Keyed by capability id. */
  contextDistances: Record<string, number[]>;
  /** Set if the learning service could not count all records. */
  truncated?: true;
}

const MAX_COUNT = 1000;
const MAX_TARGET_ID_CHARS = 128;
const MAX_DISPLAY_ENTRIES = 8;
const MAX_CLAUSES = 12;

export function isLearningScaffoldLevel(value: unknown): value is LearningScaffoldLevel {
  return isOneOf(LEARNING_SCAFFOLD_LEVELS, value);
}

export function isLearningAutonomyLevel(value: unknown): value is LearningAutonomyLevel {
  return isOneOf(LEARNING_AUTONOMY_LEVELS, value);
}

export function isCapabilityId(value: unknown): value is string {
  return typeof value === 'string' && CAPABILITY_ID_PATTERN.test(value);
}

export function isMissionTarget(value: unknown): value is MissionTarget {
  return (
    isRecord(value) &&
    isCapabilityId(value.capabilityId) &&
    Number.isInteger(value.targetLevel) &&
    (value.targetLevel as number) >= 1 &&
    (value.weight === 'primary' || value.weight === 'secondary') &&
    (value.face === undefined || isOneOf(CAPABILITY_EVAL_FACES, value.face))
  );
}

export function isUnlockClause(value: unknown): value is UnlockClause {
  if (!isRecord(value) || !isCapabilityId(value.capabilityId)) return false;
  switch (value.kind) {
    case 'level':
      return isCount(value.min);
    case 'evidence':
      return isOneOf(EVIDENCE_TYPES, value.type) && isCount(value.min);
    case 'diversity':
      return isCount(value.minContexts) && (value.minDistance === undefined || isCount(value.minDistance));
    default:
      return false;
  }
}

export function isUnlockRule(value: unknown): value is UnlockRule {
  return (
    isRecord(value) &&
    isUnlockTarget(value.target) &&
    typeof value.challengeable === 'boolean' &&
    isListOf(value.display, MAX_DISPLAY_ENTRIES, isDisplayedLevel) &&
    isListOf(value.clauses, MAX_CLAUSES, isUnlockClause)
  );
}

/** Returns the group of a capability: the part of its id before the first dot. */
export function capabilitySpineOf(id: string): string {
  return id.split('.', 1)[0] ?? id;
}

function isUnlockTarget(value: unknown): boolean {
  return (
    isRecord(value) &&
    (value.kind === 'project' || value.kind === 'build') &&
    typeof value.id === 'string' &&
    value.id.length >= 1 &&
    value.id.length <= MAX_TARGET_ID_CHARS
  );
}

function isDisplayedLevel(value: unknown): boolean {
  return isRecord(value) && isCapabilityId(value.capabilityId) && isCount(value.min);
}

function isCount(value: unknown): boolean {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= MAX_COUNT;
}

function isListOf(value: unknown, maxEntries: number, accepts: (entry: unknown) => boolean): boolean {
  return Array.isArray(value) && value.length <= maxEntries && value.every(accepts);
}
