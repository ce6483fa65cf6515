/*
 * Checks how stored data of any shape becomes a workflow state that the app can go on with. The
 * constants below build one valid state, and `normalize` replaces some of its top-level members,
 * so a case shows only what it changes. Damaged plans, questions and decisions are dropped on
 * their own, but a damaged policy or a newer schema puts a blocking policy in place. The last
 * tests cover the initial state and the default mode of a turn.
 */
import { describe, expect, it } from 'vitest';
import {
  createInitialWorkflowState,
  DEFAULT_WORKFLOW_POLICY,
  normalizeWorkflowState,
  type TurnContext,
} from './workflow-state';

const NOW = '2025-03-01T09:00:00.000Z';
/**
 * Has an offset so that a conversion would show: 10:00 at +09:00 would turn into 01:00 in UTC.
 * Stored times must come back as the same text.
 */
const TIME = '2025-02-28T10:00:00+09:00';

const plan = { planId: 'plan_1', revision: 1, status: 'draft', text: '', createdAt: TIME, updatedAt: TIME };
/**
 * The empty header, the empty description and the absent one are all valid and must be kept as
 * they are.
 */
const question = {
  id: '0',
  requirementId: 'colour',
  question: 'Which colour?',
  header: '',
  options: [{ label: 'Red' }, { label: 'Blue', description: '' }],
  multiSelect: false,
  allowOther: true,
};
const pendingQuestion = {
  requestId: 'call_1',
  toolUseId: 'call_1',
  originPhase: 'direct',
  askedAt: TIME,
  questions: [question],
};
/**
 * Linked both ways: the decision names the requirement `colour`, whose `decisionIds` name
 * `decision_1`. Breaking either side makes the policy malformed.
 */
const decision = {
  decisionId: 'decision_1',
  requestId: 'call_0',
  kind: 'selected',
  selected: ['Red'],
  decidedAt: TIME,
  requirementId: 'colour',
};
const requirement = {
  requirementId: 'colour',
  status: 'pending',
  checkpoints: ['execution'],
  decisionIds: ['decision_1'],
};
const block = {
  checkpoint: 'execution',
  reason: 'A colour is missing.',
  requirementIds: ['colour'],
  questions: [question],
  blockedAt: TIME,
};
const policy = { policyId: 'school', policyVersion: '3', requirements: [requirement], currentBlock: block };
/**
 * The order of the members matters, because the first test compares this object as JSON text.
 */
const stored = {
  schemaVersion: 1,
  phase: 'execution',
  stateRevision: 7,
  updatedAt: TIME,
  plans: [plan],
  activePlanId: 'plan_1',
  pendingQuestion,
  decisions: [decision],
  policy,
};

/**
 * The merge is shallow: a nested object in `changes` must repeat the members it wants to keep, and
 * a member set to `undefined` removes the stored one.
 */
const normalize = (changes: object) => normalizeWorkflowState({ ...stored, ...changes }, { now: NOW });

describe('normalizeWorkflowState', () => {
  it('keeps a valid state, but removes unknown members', () => {
    const withStrangers = {
      plans: [{ ...plan, stranger: 1 }],
      policy: { ...policy, currentBlock: { ...block, stranger: 1 } },
      stranger: 1,
    };
    // Comparing text also checks the order of the members, which `toEqual` would ignore.
    expect(JSON.stringify(normalize(withStrangers))).toBe(JSON.stringify(stored));
  });

  // Without a usable version nothing is kept. The text `'2'` is not taken for a newer version,
  // unlike the number 2 in the next test.
  it.each([
    undefined,
    null,
    [],
    'text',
    {},
    { schemaVersion: 0 },
    { schemaVersion: 1.5 },
    { schemaVersion: '2' },
  ])('creates a new state for %j', (value) => {
    expect(normalizeWorkflowState(value, { now: NOW })).toEqual({
      schemaVersion: 1,
      phase: 'direct',
      stateRevision: 0,
      updatedAt: NOW,
      plans: [],
      decisions: [],
    });
  });

  it('blocks a conversation that a newer version of the app has stored', () => {
    const reason = 'Workflow schema v2 is newer than supported v1. Update the app before continuing.';
    const requirementId = 'workflow_schema_compatibility';
    // Everything else in `stored` is valid, yet no plan, question or decision is carried over from
    // it.
    const blocked = normalize({ schemaVersion: 2 });
    expect(blocked).toEqual({
      ...createInitialWorkflowState({ phase: 'discovery', now: NOW }),
      policy: {
        policyId: 'workflow.compatibility',
        policyVersion: '1',
        requirements: [
          {
            requirementId,
            status: 'pending',
            checkpoints: ['turn', 'plan_review', 'execution'],
            decisionIds: [],
            category: 'compatibility',
            description: reason,
          },
        ],
        currentBlock: {
          checkpoint: 'turn',
          reason,
          requirementIds: [requirementId],
          questions: [],
          blockedAt: NOW,
        },
      },
    });
    // The blocked state must itself be valid, so that the block outlasts being stored and read
    // again. No `now` is passed, so the times have to come from the state.
    expect(normalizeWorkflowState(blocked)).toEqual(blocked);
  });

  it('drops damaged entries and keeps the others', () => {
    // The third plan loses only its invalid optional `approvedAt`. The active plan is one of those
    // dropped, so `activePlanId` has to go too. `policy` is removed because its requirement would
    // refer to a decision that may be dropped.
    const state = normalize({
      phase: 'paused',
      stateRevision: '7',
      updatedAt: 'yesterday',
      plans: [
        { ...plan, planId: 'no-revision', revision: 0 },
        { ...plan, planId: 'no-status', status: 'open' },
        { ...plan, approvedAt: 'soon', feedback: '' },
        null,
      ],
      activePlanId: 'no-status',
      pendingQuestion: {
        ...pendingQuestion,
        questions: [{ ...question, options: [{ label: '' }] }, question],
      },
      decisions: [
        { ...decision, selected: [3, 'Red', 'Red'] },
        { ...decision, selected: undefined },
      ],
      policy: undefined,
    });
    // Invalid single values fall back to those of a new state; the text `'7'` is not converted to
    // a number. In `selected`, the 3 is dropped but the repeated `Red` stays.
    expect(state).toEqual({
      schemaVersion: 1,
      phase: 'direct',
      stateRevision: 0,
      updatedAt: NOW,
      plans: [{ ...plan, feedback: '' }],
      pendingQuestion,
      decisions: [{ ...decision, selected: ['Red', 'Red'] }],
    });
    // Its only option has an empty label, so no question is left, and the whole `pendingQuestion`
    // goes instead of staying with an empty list.
    const withoutOptions = [{ ...question, options: [{ label: '' }] }];
    expect(
      normalize({ pendingQuestion: { ...pendingQuestion, questions: withoutOptions } }),
    ).not.toHaveProperty('pendingQuestion');
  });

  const requirements = 'Stored workflow requirements are malformed.';
  const malformedBlock = 'Stored workflow policy block is malformed.';
  const unknownRequirement = 'Stored workflow policy block references an unknown requirement.';
  const withRequirement = (changes: object) => ({
    policy: { ...policy, requirements: [{ ...requirement, ...changes }] },
  });
  const withBlock = (changes: object) => ({ policy: { ...policy, currentBlock: { ...block, ...changes } } });

  // `null` counts as a damaged policy, whereas `undefined` in the test above means that there is
  // none. The two rows that change only `decisions` leave the policy itself intact, but its
  // requirement then refers to a decision that is missing or belongs to `size`.
  it.each<[string, object, string]>([
    ['no content', { policy: null }, 'Stored workflow policy metadata is malformed.'],
    ['no version', { policy: { policyId: 'school' } }, 'Stored workflow policy identity is malformed.'],
    ['requirements that are no list', { policy: { ...policy, requirements: {} } }, requirements],
    ['a repeated checkpoint', withRequirement({ checkpoints: ['turn', 'turn'] }), requirements],
    ['an unknown checkpoint', withRequirement({ checkpoints: ['turn', 'lunch'] }), requirements],
    [
      'a repeated requirement',
      { policy: { ...policy, requirements: [requirement, requirement] } },
      requirements,
    ],
    ['a damaged decision', { decisions: [{ ...decision, kind: 'guessed' }] }, requirements],
    [
      'a decision made for another requirement',
      { decisions: [{ ...decision, requirementId: 'size' }] },
      requirements,
    ],
    ['a block without a reason', withBlock({ reason: '' }), malformedBlock],
    ['a block with a damaged question', withBlock({ questions: [question, {}] }), malformedBlock],
    ['a block on an unknown requirement', withBlock({ requirementIds: ['size'] }), unknownRequirement],
    [
      'a question on an unknown requirement',
      withBlock({ questions: [{ ...question, requirementId: 'size' }] }),
      unknownRequirement,
    ],
  ])('blocks the conversation for a policy with %s', (_, changes, reason) => {
    const state = normalize(changes);
    // Unlike with a newer schema, the revision, the plans and the pending question are kept; the
    // phase and the policy are replaced.
    expect(state).toMatchObject({
      phase: 'discovery',
      stateRevision: 7,
      plans: [plan],
      pendingQuestion,
      policy: {
        policyId: 'workflow.compatibility',
        requirements: [{ requirementId: 'workflow_policy_compatibility' }],
        currentBlock: { checkpoint: 'turn', reason, blockedAt: NOW },
      },
    });
  });

  it('treats missing lists of a policy as empty, and removes repeated ids', () => {
    // Destructuring takes the lists out altogether, since a member set to `undefined` would not be
    // the same as a missing one.
    const { decisionIds: _ids, ...unbound } = requirement;
    const { questions: _questions, ...bare } = block;
    const currentBlock = { ...bare, requirementIds: ['colour', 'colour'] };
    // A repeated id is merged in the `requirementIds` of a block, although a repeated requirement
    // or checkpoint makes the policy malformed.
    expect(normalize({ policy: { ...policy, requirements: [unbound], currentBlock } }).policy).toEqual({
      ...policy,
      requirements: [{ ...requirement, decisionIds: [] }],
      currentBlock: { ...block, questions: [] },
    });
  });
});

it('accepts a date, and uses the current time if it is invalid', () => {
  expect(createInitialWorkflowState({ now: new Date(NOW) }).updatedAt).toBe(NOW);
  // The fallback reads the real clock, so the test can only set a lower bound, taken before the
  // call.
  const before = Date.now();
  expect(Date.parse(createInitialWorkflowState({ now: new Date('never') }).updatedAt)).toBeGreaterThanOrEqual(
    before,
  );
});

// Each row after the first changes one member, which shows that any one of the four planning
// signals is enough. The phase `execution` is not among them.
it.each<[Partial<TurnContext>, 'plan' | 'direct']>([
  [{}, 'direct'],
  [{ phase: 'execution' }, 'direct'],
  [{ phase: 'discovery' }, 'plan'],
  [{ phase: 'plan_review' }, 'plan'],
  [{ requestedPlanMode: true }, 'plan'],
  [{ hasPendingPlan: true }, 'plan'],
])('runs a turn with %j as a %s turn by default', (changes, mode) => {
  // `workflow` is made the same way in every row, so the differences in mode come from the members
  // in `changes`, which are spread last to win over the defaults.
  const context: TurnContext = {
    workflow: createInitialWorkflowState(),
    userText: 'Hi',
    requestedPlanMode: false,
    phase: 'direct',
    hasPendingPlan: false,
    recentUserMessages: [],
    signal: new AbortController().signal,
    ...changes,
  };
  expect(DEFAULT_WORKFLOW_POLICY.prepareTurn(context)).toEqual({ mode });
});
