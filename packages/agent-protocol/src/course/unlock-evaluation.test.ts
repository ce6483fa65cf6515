/*
 * Pins how evaluateUnlock turns clauses and facts into a gate. `rule` and `facts` fill in what a
 * case leaves out, so a case shows just the clauses and facts that decide it.
 */
import { expect, it } from 'vitest';
import type { UnlockClause, UnlockFacts } from './capabilities';
import { evaluateUnlock } from './unlock-evaluation';

const rule = (...clauses: UnlockClause[]) => ({
  target: { kind: 'project', id: 'pack' } as const,
  challengeable: false,
  display: [],
  clauses,
});
const facts = (known: Partial<UnlockFacts>): UnlockFacts => ({
  levels: {},
  evidenceCounts: {},
  contextDistances: {},
  ...known,
});
const agentLevel: UnlockClause = { kind: 'level', capabilityId: 'workflow.agent', min: 3 };
const agentEvidence: UnlockClause = {
  kind: 'evidence',
  capabilityId: 'workflow.agent',
  type: 'independent',
  min: 2,
};
const farContexts: UnlockClause = {
  kind: 'diversity',
  capabilityId: 'evaluation',
  minContexts: 2,
  minDistance: 1,
};

// No level is recorded, so it counts as 0. The 9 supported entries do not help a clause that asks
// for independent ones, and of the distances 0.5 and 1 just the 1 reaches the minimum. Two unmet
// clauses name 'workflow.agent', yet it is listed once.
it('turns an unmet rule into a challenge and says what is missing', () => {
  const known = facts({
    evidenceCounts: { 'workflow.agent|independent': 1, 'workflow.agent|supported': 9 },
    contextDistances: { evaluation: [0.5, 1] },
  });
  expect(evaluateUnlock(rule(agentLevel, farContexts, agentEvidence), known)).toEqual({
    gate: 'challenge',
    unmet: [
      { clause: agentLevel, have: 0, need: 3 },
      { clause: farContexts, have: 1, need: 2 },
      { clause: agentEvidence, have: 1, need: 2 },
    ],
    shortfallCapabilities: ['workflow.agent', 'evaluation'],
  });
});

// Of the distances 0.5, 1 and 3, two reach the minimum of 1, exactly as many as needed. The
// truncated case has no level and opens just because its clauses are skipped.
it.each([
  [
    'every clause is met',
    rule(agentLevel, farContexts),
    { levels: { 'workflow.agent': 3 }, contextDistances: { evaluation: [0.5, 1, 3] } },
  ],
  ['there is no clause', rule(), {}],
  ['the facts are incomplete', rule(agentLevel), { truncated: true as const }],
])('opens when %s', (_case, clauses, known) => {
  expect(evaluateUnlock(clauses, facts(known))).toEqual({
    gate: 'available',
    unmet: [],
    shortfallCapabilities: [],
  });
});
