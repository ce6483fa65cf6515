import type { EvidenceType, UnlockClause, UnlockFacts, UnlockRule } from './capabilities';

export interface UnmetClause {
  clause: UnlockClause;
  have: number;
  need: number;
}

export interface UnlockEvaluation {
  /** "challenge" if a requirement is unmet. The student may start nevertheless. */
  gate: 'available' | 'challenge';
  unmet: UnmetClause[];
  /** The capabilities of the unmet clauses, without duplicates. */
  shortfallCapabilities: string[];
}

export function evaluateUnlock(rule: UnlockRule, facts: UnlockFacts): UnlockEvaluation {
  // Incomplete counts must not hold a student back, so all clauses count as met.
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

/** Returns the student's level or count for a clause, to compare with `needFor`. */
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
