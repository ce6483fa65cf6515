import type { EvidenceType, UnlockClause, UnlockFacts, UnlockRule } from './capabilities';

export interface UnmetClause {
  clause: UnlockClause;
  have: number;
  need: number;
}

export interface UnlockEvaluation {
  /** An unmet rule never locks: it makes a challenge that the student may still start. */
  gate: 'available' | 'challenge';
  unmet: UnmetClause[];
  /** The capabilities of the unmet clauses, each once. */
  shortfallCapabilities: string[];
}

export function evaluateUnlock(rule: UnlockRule, facts: UnlockFacts): UnlockEvaluation {
  // Nobody is held back by records that the learning service could not count.
  const clauses = facts.truncated ? [] : rule.clauses;
  const unmet = clauses
    .map((clause) => ({ clause, have: haveFor(clause, facts), need: needFor(clause) }))
    .filter(({ have, need }) => have < need);
  return {
    gate: unmet.length === 0 ? 'available' : 'challenge',
    unmet,
    shortfallCapabilities: [...new Set(unmet.map(({ clause }) => clause.capabilityId))],
  };
}

/** What the student has of what a clause asks for. */
export function haveFor(clause: UnlockClause, facts: UnlockFacts): number {
  switch (clause.kind) {
    case 'level':
      return finiteOrZero(facts.levels[clause.capabilityId]);
    case 'evidence':
      return finiteOrZero(facts.evidenceCounts[evidenceCountKey(clause.capabilityId, clause.type)]);
    default: {
      const distances = facts.contextDistances[clause.capabilityId];
      const { minDistance = 0 } = clause;
      return Array.isArray(distances) ? distances.filter((distance) => distance >= minDistance).length : 0;
    }
  }
}

export function needFor(clause: UnlockClause): number {
  return clause.kind === 'diversity' ? clause.minContexts : clause.min;
}

export function evidenceCountKey(capabilityId: string, type: EvidenceType): string {
  return `${capabilityId}|${type}`;
}

function finiteOrZero(value: number | undefined): number {
  return value !== undefined && Number.isFinite(value) ? value : 0;
}
