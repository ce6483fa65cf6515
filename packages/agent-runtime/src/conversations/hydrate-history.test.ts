import type { ContentBlock, Conversation } from '@zolt/agent-protocol/conversation';
import type { PlanRecord, WorkflowState } from '@zolt/agent-protocol/workflow-types';
import { createDefaultRepairPolicy } from '@zolt/runner-core/repair-policy';
import { normalizeWorkflowState } from '@zolt/runner-core/workflow/workflow-state';
import { expect, test } from 'vitest';
import type { ApprovalRequestPayload, FillBlanksRequest } from '../protocol/cards';
import { buildHydratedHistoryPayload } from './hydrate-history';

const text = (value: string): ContentBlock => ({ type: 'text', text: value });

const conversation = (more: Partial<Conversation>): Conversation => ({
  id: 'conv_1',
  title: 'Game',
  createdAt: '',
  updatedAt: '',
  messages: [],
  ...more,
});

const messagesOf = (messages: Conversation['messages']) =>
  buildHydratedHistoryPayload(conversation({ messages })).messages;

const workflowOf = (more: Partial<WorkflowState>) =>
  buildHydratedHistoryPayload(
    conversation({
      workflow: {
        schemaVersion: 1,
        phase: 'direct',
        stateRevision: 0,
        updatedAt: '',
        plans: [],
        decisions: [],
        ...more,
      },
    }),
  ).workflow;

const STOPPED_RUN = '$ npm test\n(cwd=., exit=null, 900 ms, stopped by the student)';

test('hides messages that only the model reads', () => {
  const messages: Conversation['messages'] = [
    { role: 'user', isMeta: true, content: [text('[note]')] },
    { role: 'system', content: [text('[rules]')] } as never,
  ];
  expect(buildHydratedHistoryPayload(conversation({ title: '', messages }))).toStrictEqual({
    conversationId: 'conv_1',
    title: '',
    messages: [],
  });
});

test.each([
  [['a', '', 'b'], 'a\n\nb'],
  [['', 'a'], 'a'],
])('joins the texts %j', (texts, joined) => {
  expect(messagesOf([{ role: 'assistant', content: texts.map(text) }])[0]?.text).toBe(joined);
});

test.each([
  [[{ role: 'user' as const, content: [text('Make a maze')] }], ['Make a maze', 'Bigger']],
  [undefined, ['Summary', 'Bigger']],
])('shows the original messages instead of their summary, if they were kept', (earlierMessages, seen) => {
  const messages: Conversation['messages'] = [
    { role: 'user', messageId: 'msg_carryover_1', content: [text('Summary')] },
    { role: 'user', content: [text('Bigger')] },
  ];
  const given = conversation({ messages, ...(earlierMessages && { earlierMessages }) });
  expect(buildHydratedHistoryPayload(given).messages.map((message) => message.text)).toEqual(seen);
});

test('recognizes a turn that ended after failed commands by the text of its last answer', () => {
  const { recordToolOutcome } = createDefaultRepairPolicy({ cap: 0 });
  const advice = recordToolOutcome({ toolName: 'terminal_run', failed: true });
  const said = 'message' in advice ? advice.message : '';
  const messages = messagesOf([{ role: 'assistant', content: [text(said)] }]);
  expect(messages).toMatchObject([{ text: said, stopReason: 'repair_cap' }]);
});

test('a message shows its tool calls and attachments', () => {
  const call = (toolUseId: string): ContentBlock => ({
    type: 'tool_use',
    toolUseId,
    name: 'agent',
    input: {},
  });
  const messages = messagesOf([
    {
      role: 'user',
      content: [
        { type: 'image', mediaType: 'image/png', data: 'QQ==' },
        { type: 'image', mediaType: 'image/png', data: '' },
        { type: 'attachment', ref: { kind: 'file', path: 'attachments/a.pdf' } },
        { type: 'attachment', ref: { kind: 'folder', path: 'src' } },
      ],
    },
    { role: 'assistant', content: [call('t1'), call('t2'), call('t3'), call('t4')] },
    { role: 'tool_result', toolUseId: 't1', isMeta: true, content: [{ type: 'error', message: 'stopped' }] },
    { role: 'tool_result', toolUseId: 't3', content: [{ type: 'error', message: 'no such file' }] },
    { role: 'tool_result', toolUseId: 't4', content: [{ type: 'error', message: STOPPED_RUN }] },
    { role: 'assistant', content: [{ type: 'json', data: 1 }, text('')] },
  ]);
  expect(messages).toStrictEqual([
    {
      role: 'user',
      text: '',
      toolCalls: [],
      attachments: [
        { kind: 'image', previewUrl: 'data:image/png;base64,QQ==', mediaType: 'image/png' },
        { kind: 'file', fileName: 'a.pdf', relativePath: 'attachments/a.pdf' },
      ],
    },
    {
      role: 'assistant',
      text: '',
      toolCalls: [
        { name: 'agent', toolUseId: 't1', status: 'running' },
        { name: 'agent', toolUseId: 't2', status: 'running' },
        { name: 'agent', toolUseId: 't3', status: 'ok', failure: 'no such file' },
        { name: 'agent', toolUseId: 't4', status: 'ok', failure: '' },
      ],
    },
  ]);
});

test('includes the state of the live host, and only the cards of this conversation', () => {
  const approval = (conversationId: string, toolUseId: string): ApprovalRequestPayload => ({
    conversationId,
    toolUseId,
    toolName: 'workspace_write',
    input: {},
    definition: { name: 'workspace_write', description: '', approvalPolicy: 'approval_required' },
  });
  const worksheet = (conversationId: string, requestId: string): FillBlanksRequest => ({
    conversationId,
    requestId,
    lines: [],
    blanks: [],
  });
  const failed = { type: 'turn_failed', turnId: 'turn_1', stopReason: 'error', errorMessage: 'x' } as const;
  const approvals = [approval('conv_2', 't0'), approval('conv_1', 't1'), approval('conv_1', 't2')];
  const fillBlanks = [worksheet('conv_2', 'r0'), worksheet('conv_1', 'r1'), worksheet('conv_1', 'r2')];
  const cards = { approvals, fillBlanks };
  expect(buildHydratedHistoryPayload(conversation({}), true, 0, 'stream_1', failed, cards)).toStrictEqual({
    conversationId: 'conv_1',
    title: 'Game',
    messages: [],
    streamId: 'stream_1',
    streamSequence: 0,
    terminalEvent: failed,
    turnInFlight: true,
    pendingApprovals: approvals.slice(1),
    pendingFillBlanks: fillBlanks[1],
  });
});

test('shows the plan under review, past plans and decisions', () => {
  const plan = (planId: string, revision: number, status: PlanRecord['status']): PlanRecord => ({
    planId,
    revision,
    status,
    text: `${planId} ${revision}`,
    createdAt: '',
    updatedAt: '',
  });
  const plans = [
    plan('p1', 1, 'approved'),
    plan('p2', 1, 'cancelled'),
    plan('p3', 1, 'superseded'),
    plan('p3', 2, 'awaiting_review'),
  ];
  const question = {
    id: 'q1',
    question: 'Which?',
    header: '',
    options: [{ label: 'A' }],
    multiSelect: false,
    allowOther: true,
  };
  const currentBlock = {
    checkpoint: 'turn' as const,
    reason: 'Ask first.',
    requirementIds: ['r1'],
    questions: [],
    blockedAt: '',
  };
  const block = { checkpoint: 'plan_ready', reason: 'Ask first.', requirementIds: ['r1'] };
  const ledger: Partial<WorkflowState> = {
    phase: 'plan_review',
    plans,
    pendingQuestion: {
      requestId: 'ask',
      toolUseId: 'ask',
      originPhase: 'discovery',
      askedAt: '',
      questions: [question],
    },
    decisions: [
      {
        decisionId: 'd1',
        requestId: 'ask0',
        kind: 'selected',
        selected: ['A'],
        decidedAt: '',
        question: 'Who?',
        header: '',
      },
    ],
    policy: { policyId: 'p', policyVersion: '1', requirements: [], currentBlock },
  };
  const past = { conversationId: 'conv_1', revision: 1 };
  const view = {
    phase: 'plan_review',
    block,
    pendingQuestion: { conversationId: 'conv_1', requestId: 'ask', questions: [question] },
    planHistory: [
      { ...past, planId: 'p1', planText: 'p1 1', status: 'accepted' },
      { ...past, planId: 'p2', planText: 'p2 1', status: 'cancelled' },
    ],
    decisionHistory: [
      { decisionId: 'd1', requestId: 'ask0', kind: 'selected', selected: ['A'], question: 'Who?' },
    ],
  };
  expect(workflowOf(ledger)).toStrictEqual(view); // only the active plan can be under review
  expect(workflowOf({ ...ledger, activePlanId: 'p3' })).toStrictEqual({
    ...view,
    pendingPlan: {
      conversationId: 'conv_1',
      planId: 'p3',
      revision: 2,
      planText: 'p3 2',
      status: 'open',
      block,
    },
  });
});

test('marks a conversation from a newer app as incompatible', () => {
  expect(workflowOf(normalizeWorkflowState({ schemaVersion: 2 }))?.block?.checkpoint).toBe('compatibility');
  expect(workflowOf({})).toStrictEqual({ phase: 'direct' });
});
