import type { UnlockFacts } from '@zolt/agent-protocol/course/capabilities';
import { isRecord } from '@zolt/agent-protocol/records';
import type {
  AssessResult,
  CapabilityProgress,
  LearningState,
  LevelUp,
} from '@zolt/agent-runtime/protocol/learning';

/** Validates a learning state. Corrects or drops invalid values of known properties, and keeps unknown properties. */
export function readLearningState(value: unknown): LearningState | undefined {
  if (!isRecord(value)) return undefined;
  const { completedMissionIds, capabilities, unlockFacts, ...rest } = value;
  const facts = normalizeUnlockFacts(unlockFacts);
  return {
    ...rest,
    completedMissionIds: textsOf(completedMissionIds),
    capabilities: readCapabilities(capabilities),
    ...(facts && { unlockFacts: facts }),
  };
}

/** Returns undefined for a response that contains no assessment, because such a response must not end the mission. */
export function readAssessment(value: unknown): AssessResult | undefined {
  if (!isRecord(value)) return undefined;
  const { levelUps, evidence } = value;
  if (!Array.isArray(levelUps) && !Array.isArray(evidence)) return undefined;
  return { ...value, levelUps: readLevelUps(levelUps), evidence: Array.isArray(evidence) ? evidence : [] };
}

function readLevelUps(value: unknown): LevelUp[] {
  if (!Array.isArray(value)) return [];
  return value.filter(
    (entry): entry is LevelUp =>
      isRecord(entry) &&
      typeof entry.capabilityId === 'string' &&
      Number.isFinite(entry.previousLevel) &&
      Number.isFinite(entry.nextLevel),
  );
}

function readCapabilities(value: unknown): CapabilityProgress[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isCapabilityRow).map((row) => ({
    ...row,
    level: Math.trunc(amountOf(row.level)),
    xp: amountOf(row.xp),
    xpToNext: amountOf(row.xpToNext),
  }));
}

/** Drops values that unlock rules cannot use. Some services send an empty object as an empty array. */
function normalizeUnlockFacts(value: unknown): UnlockFacts | undefined {
  const facts = Array.isArray(value) ? {} : value;
  if (!isRecord(facts)) return undefined;
  const { levels, evidenceCounts, contextDistances, truncated } = facts;
  return {
    levels: entriesOf(levels, finiteNumber),
    evidenceCounts: entriesOf(evidenceCounts, finiteNumber),
    contextDistances: entriesOf(contextDistances, (distances) =>
      Array.isArray(distances) ? distances.filter((distance) => Number.isFinite(distance)) : undefined,
    ),
    ...(truncated === true && { truncated }),
  };
}

const isCapabilityRow = (row: unknown): row is CapabilityProgress =>
  isRecord(row) && typeof row.capabilityId === 'string';

function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];
}

function amountOf(value: unknown): number {
  const amount = Number(value);
  return Number.isFinite(amount) ? Math.max(0, amount) : 0;
}

function entriesOf<T>(value: unknown, read: (entry: unknown) => T | undefined): Record<string, T> {
  const entries = Object.entries(isRecord(value) ? value : {}).map(([key, entry]) => [key, read(entry)]);
  return Object.fromEntries(entries.filter(([, entry]) => entry !== undefined));
}

function finiteNumber(value: unknown): number | undefined {
  return Number.isFinite(value) ? (value as number) : undefined;
}
