/*
 * Checks the request guards at their limits, and the splitting of worksheet lines. The base
 * requests are valid by themselves. The tables spread changes over them, so a refusal comes from
 * the one field that was replaced.
 */
import { expect, it } from 'vitest';
import {
  isApprovalDecisionRequest,
  isAskChoiceDecisionRequest,
  isFillBlanksDecisionRequest,
  isPlanDecisionRequest,
  isPlanDraftUpdateRequest,
  splitFillBlanksLine,
} from './request-guards';

const chars = (count: number) => 'x'.repeat(count);
const approval = { conversationId: 'c', toolUseId: 't', approved: false };
const plan = { conversationId: 'c', planId: 'p', revision: 1, action: 'revise' };
const draft = { conversationId: 'c', planId: 'p', revision: 1, planText: '' };
/**
 * An empty question or header is valid, unlike an empty `questionId`.
 */
const answer = { questionId: 'q', question: '', header: '', selected: ['a', 'b', 'c', 'd', 'my own'] };
const choice = { conversationId: 'c', requestId: 'r', answers: [answer] };
const blanks = { conversationId: 'c', requestId: 'r', answers: { name: '' } };
/**
 * Numbers the ids (b0, b1 and so on) so that no two keys collide and the record has exactly
 * `count` entries: 12 are accepted, 13 refused.
 */
const manyBlanks = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`b${index}`, 'x']));

// Each change is tried on its own, after the unchanged request. Several values sit exactly on a
// limit, such as 256 characters for an id. Unknown fields like `extra` do not matter, nor do
// spaces around an id.
it.each([
  [
    isApprovalDecisionRequest,
    approval,
    [{ reason: 'no' }, { toolUseId: chars(256) }, { toolUseId: ' t ', extra: 1 }],
  ],
  [isPlanDecisionRequest, plan, [{ editedPlanText: chars(100_000), followUp: chars(20_000) }]],
  [isPlanDraftUpdateRequest, draft, [{ planText: chars(100_000) }]],
  // `choice` has the longest valid answer: all four options and the student's own text.
  [isAskChoiceDecisionRequest, choice, [{ answers: [], dismissed: true, response: 'later' }]],
  [isFillBlanksDecisionRequest, blanks, [{ answers: manyBlanks(12) }]],
])('%o accepts a valid request', (guard, request, changes) => {
  for (const change of [{}, ...changes]) expect(guard({ ...request, ...change })).toBe(true);
});

// As a revision, 2 ** 53 is refused although it is an integer, because it is beyond the safe
// range. An optional field may be absent but not null. A no-break space counts as blank, since
// `trim` removes it.
it.each<[(value: unknown) => boolean, object, Record<string, unknown[]>]>([
  [
    isApprovalDecisionRequest,
    approval,
    {
      conversationId: [undefined, 7],
      toolUseId: [chars(257), ' \t\u00a0'],
      approved: [undefined, 'true'],
      reason: [null],
    },
  ],
  [
    isPlanDecisionRequest,
    plan,
    {
      revision: [0, -1, 1.5, 2 ** 53, '1'],
      action: ['Execute'],
      followUp: [chars(20_001)],
      editedPlanText: [null],
    },
  ],
  [isPlanDraftUpdateRequest, draft, { planText: [undefined, chars(100_001)], planId: [''] }],
  [
    isAskChoiceDecisionRequest,
    choice,
    {
      answers: [
        undefined,
        Array(5).fill(answer),
        [{ ...answer, selected: Array(6).fill('a') }],
        [{ ...answer, selected: [1] }],
        [{ ...answer, header: chars(257) }],
        [null],
      ],
      dismissed: ['yes'],
    },
  ],
  [
    isFillBlanksDecisionRequest,
    blanks,
    { answers: [undefined, ['x'], manyBlanks(13), { name: 5 }, { [chars(257)]: '' }] },
  ],
])('%o refuses an invalid field', (guard, request, faults) => {
  // The array holds a valid request but must fail itself, although `typeof` calls it an object.
  for (const value of [undefined, null, 'request', [request]]) expect(guard(value)).toBe(false);
  for (const [field, values] of Object.entries(faults)) {
    // Many values share one test, so the message tells which field and value was wrongly accepted.
    for (const value of values)
      expect(guard({ ...request, [field]: value }), `${field} ${value}`).toBe(false);
  }
});

// '{a}{a}' splits into '', 'a', '', 'a', '' and the empty texts are dropped, which is also why an
// empty line gives no segments. In '{{a}}' the pattern matches just the inner '{a}', so the outer
// braces stay as text.
it.each([
  ['', []],
  ['no blank', [{ text: 'no blank' }]],
  [
    'My {pet_1} eats {food}.',
    [{ text: 'My ' }, { blankId: 'pet_1' }, { text: ' eats ' }, { blankId: 'food' }, { text: '.' }],
  ],
  ['{a}{a}', [{ blankId: 'a' }, { blankId: 'a' }]],
  ['{{a}}', [{ text: '{' }, { blankId: 'a' }, { text: '}' }]],
  ['{Name} {1a} {a-b} {}', [{ text: '{Name} {1a} {a-b} {}' }]],
])('splits the worksheet line %j', (line, segments) => {
  expect(splitFillBlanksLine(line)).toEqual(segments);
});
