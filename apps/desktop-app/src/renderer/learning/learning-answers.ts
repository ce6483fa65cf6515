import type { UnlockFacts } from '@zolt/agent-protocol/course/capabilities';
import { isRecord } from '@zolt/agent-protocol/records';
import type { AssessResult, CapabilityProgress } from '@zolt/agent-runtime/protocol/learning';

/** Nobody has looked at the learning service's answers. Each of these readers keeps what the page can work with. */

export type LevelUp = AssessResult['levelUps'][number];

export function readLevelUps(value: unknown): LevelUp[] {
  if (!Array.isArray(value)) return [];
  return value.filter(
    (entry): entry is LevelUp =>
      isRecord(entry) &&
      typeof entry.capabilityId === 'string' &&
      Number.isFinite(entry.previousLevel) &&
      Number.isFinite(entry.nextLevel),
  );
}

export function readCapabilities(value: unknown): CapabilityProgress[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isCapabilityRow).map((row) => ({
    ...row,
    level: Math.trunc(amountOf(row.level)),
    xp: amountOf(row.xp),
    xpToNext: amountOf(row.xpToNext),
  }));
}

/** Without what no rule could be evaluated against. */
export function normalizeUnlockFacts(value: unknown): UnlockFacts | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const { levels, evidenceCounts, contextDistances, truncated } = value as Record<string, unknown>;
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
