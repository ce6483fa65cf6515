import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Conversation } from '@zolt/agent-protocol/conversation';
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import { callTool, text } from '@zolt/local-services/model-reply';
import type { ToolHost, ToolOutcome } from '@zolt/runner-core/engine-types';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { DEFAULT_WORKFLOW_POLICY, type WorkflowPolicy } from '@zolt/runner-core/workflow/workflow-state';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { HostLifecycleEvent } from '../protocol/chat';
import { getDesktopAppTools } from '../tools/definitions/desktop-tools';
import { AgentHost } from './agent-host';
import { createZoltCloudClient } from './cloud-client';
import type { AgentHostOptions } from './types';

let folder: string;
let services: LocalServices;

beforeEach(async () => {
  installNodeRunnerPlatform();
  folder = await mkdtemp(join(tmpdir(), 'zolt-host-'));
  services = await startLocalServices();
});

afterEach(async () => {
  await services.close();
  await rm(folder, { recursive: true });
});

/** Writes real files, so that tests can see the order of the writes. */
const toolHost: ToolHost = {
  async execute({ name, input }) {
    const { path, content } = input as { path: string; content: string };
    if (name === 'workspace_write') await writeFile(join(folder, path), content, { flag: 'a' });
    return { content: [{ type: 'text', text: 'done' }], failed: false };
  },
};

function createHost(overrides: Partial<AgentHostOptions> = {}) {
  const events: HostLifecycleEvent[] = [];
  const notices: unknown[] = [];
  const note =
    (name: string) =>
    (...details: unknown[]) =>
      void notices.push([name, ...details]);
  const host: AgentHost = new AgentHost({
    tools: getDesktopAppTools(),
    provider: createZoltCloudClient({
      baseUrl: services.cloudUrl,
      token: services.token,
      conversationId: 'conv_1',
      client: { name: 'test', version: '1' },
    }),
    toolHost,
    systemPrompt: 'You help.',
    model: 'm',
    workspaceRoot: folder,
    onLifecycleEvent: (event, sequence) => {
      expect(sequence).toBe(events.push(event));
    },
    requestApprovalFromRenderer: async () => ({ approved: true }),
    onPlanReady: ({ revision, planText }) => notices.push(['plan', revision, planText]),
    onPlanStatusChanged: ({ revision, status, errorMessage }) =>
      notices.push([status, revision, ...(errorMessage ? [errorMessage] : [])]),
    onQueuedTurnStarting: ({ text: message }) => notices.push(['starting', message]),
    onQueuedTurnDropped: note('dropped'),
    ...overrides,
  });
  return { host, events, notices };
}

const write = (content: string) => callTool('workspace_write', { path: 'log.txt', content });

function pendingPlanOf(host: AgentHost) {
  const plan = host.getPendingPlan();
  if (!plan) throw new Error('no plan is pending');
  const { conversationId, planId, revision } = plan;
  return { conversationId, planId, revision };
}

/** Pauses the model until the test calls `open`. */
function gate() {
  let open = () => {};
  const until = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { step: { type: 'wait', until } as const, open: () => open() };
}

it('saves a message at once, keeps one more waiting and runs it after the turn', async () => {
  const saved: Conversation[] = [];
  const { host, notices } = createHost({
    onConversationChanged: (conversation) => saved.push(structuredClone(conversation)),
  });
  const { step, open } = gate();
  services.script([step, text('One.')], 'Two.');

  const first = host.runUserTurn('first', { clientAwaiting: true });
  await vi.waitFor(() =>
    expect(saved.at(-1)?.messages[0]?.content).toEqual([{ type: 'text', text: 'first' }]),
  );
  expect(host.submitUserMessage({ id: 'q_1', text: 'second', options: {} }).status).toBe('queued');
  expect(host.submitUserMessage({ id: 'q_2', text: 'third', options: {} })).toMatchObject({
    status: 'queue_full',
    queued: { id: 'q_1' },
  });
  await expect(host.runUserTurn('fourth')).rejects.toThrow(
    'A turn is already running for this conversation.',
  );
  open();
  expect((await first).stopReason).toBe('end_turn');
  expect(host.isBusy()).toBe(true); // the queued message starts before `first` resolves
  await vi.waitFor(() => expect(host.isBusy()).toBe(false));

  expect(notices).toEqual([['starting', 'second']]);
  const texts = host.snapshotConversation().messages.map(({ content }) => content[0]);
  expect(texts).toEqual(['first', 'One.', 'second', 'Two.'].map((value) => ({ type: 'text', text: value })));
  expect(host.getEventsSinceSnapshot()).toEqual([]);
});

it('keeps the events that the conversation record does not include yet', async () => {
  const { host, events } = createHost();
  const { step, open } = gate();
  services.script([text('Half'), step, text(' and half.')]);
  const turn = host.runUserTurn('hello');
  await vi.waitFor(() => expect(events).toHaveLength(2));
  expect(host.getEventsSinceSnapshot().map(({ event, sequence }) => [event.type, sequence])).toEqual([
    ['turn_started', 1],
    ['assistant_text_delta', 2],
  ]);
  open();
  await turn;
  expect(host.getHydratedThroughSequence()).toBe(events.length);
});

it.each([false, true])(
  'cancels a turn, and drops the queued message when the host is retired (plan mode: %s)',
  async (planMode) => {
    const { host, events, notices } = createHost();
    services.script([text('Hm'), { type: 'silence' }], [text('Well,'), text(' so'), { type: 'silence' }]);
    const stopped = host.runUserTurn('one');
    await vi.waitFor(() => expect(events.at(-1)?.type).toBe('assistant_text_delta'));
    host.cancelTurn();
    expect(await stopped).toMatchObject({ stopReason: 'cancelled' });

    const retired = host.runUserTurn('two', { planMode });
    await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ text: ' so' }));
    host.submitUserMessage({ id: 'q_1', text: 'three', options: {} });
    await host.cancelTurnAndWait();
    expect((await retired).stopReason).toBe('cancelled');
    expect(notices[0]).toEqual(['dropped', expect.objectContaining({ id: 'q_1' }), 'host_retired']);
    expect(host.snapshotConversation().messages.at(-1)).toMatchObject({
      role: 'assistant',
      content: [{ text: expect.stringMatching(/^Well, so\n\n\(.*이어서/) }],
    });
    expect(host.submitUserMessage({ id: 'q_2', text: 'four', options: {} })).toEqual({ status: 'start' });
  },
);

it.each([
  ['refuses', { status: 401, body: 'unauthorized' }, 'ZOLT Cloud v2 request failed: 401 unauthorized'],
  ['is cut off', [text('Hal'), { type: 'cut' } as const], 'broke mid-response'],
  [
    'sends invalid data',
    [{ type: 'line', text: '<html>' } as const],
    'returned non-JSON NDJSON line: <html>',
  ],
])('says why a turn failed when the service %s, and the next turn works', async (_case, reply, reason) => {
  const { host } = createHost();
  services.script(reply, 'Better.');
  const failed = await host.runUserTurn('hello');
  expect(failed.stopReason).toBe('error');
  expect(failed.errorMessage).toContain(reason);
  expect(host.getLastTerminalEvent()).toMatchObject({ type: 'turn_failed' });
  expect((await host.runUserTurn('again')).stopReason).toBe('end_turn');
});

it('never lets two conversations change one folder at the same time', async () => {
  const one = createHost();
  const two = createHost();
  const { step, open } = gate();
  services.script([write('a')], [step, write('b')]);
  const first = one.host.runUserTurn('write');
  await vi.waitFor(async () => expect(await readFile(join(folder, 'log.txt'), 'utf8')).toBe('a'));

  services.script([write('c')], 'Done.', 'Done too.');
  const second = two.host.runUserTurn('write too');
  await vi.waitFor(() =>
    expect(two.events.at(-1)).toMatchObject({ type: 'workspace_wait', status: 'started' }),
  );
  open();
  await Promise.all([first, second]);
  expect(await readFile(join(folder, 'log.txt'), 'utf8')).toBe('abc');
  expect(two.events).toContainEqual(expect.objectContaining({ type: 'workspace_wait', status: 'ended' }));
  expect(one.events.some(({ type }) => type === 'workspace_wait')).toBe(false);
});

it('keeps the message of a turn that is cancelled before it starts', async () => {
  const { host } = createHost();
  const turn = host.runUserTurn('one');
  host.cancelTurn();
  expect((await turn).stopReason).toBe('cancelled');
  expect(host.snapshotConversation().messages).toMatchObject([{ content: [{ text: 'one' }] }]);
});

it('stops waiting for the folder when the student cancels', async () => {
  const one = createHost();
  const two = createHost();
  services.script([write('a')], [{ type: 'silence' }]);
  const first = one.host.runUserTurn('write');
  await vi.waitFor(() => expect(services.modelRequests()).toHaveLength(2));
  services.script([write('b')]);
  const second = two.host.runUserTurn('write too');
  await vi.waitFor(() => expect(two.events.at(-1)?.type).toBe('workspace_wait'));
  two.host.cancelTurn();
  expect((await second).stopReason).toBe('cancelled');
  one.host.cancelTurn();
  await first;
  expect(await readFile(join(folder, 'log.txt'), 'utf8')).toBe('a');
});

it('asks for approval once, and can be cancelled while the card is open', async () => {
  const requestApprovalFromRenderer = vi.fn(() => new Promise<never>(() => {}));
  const { host } = createHost({ requestApprovalFromRenderer });
  services.script([callTool('terminal_run', { command: 'ls' }, 't1')]);
  const turn = host.runUserTurn('run ls');
  await vi.waitFor(() => expect(requestApprovalFromRenderer).toHaveBeenCalled());
  expect(requestApprovalFromRenderer.mock.calls[0]).toMatchObject([
    {
      toolUseId: 't1',
      isShellTool: true,
      rememberable: true,
      sandbox: { active: false, reason: 'this host did not state a sandbox boundary' },
    },
    expect.any(AbortSignal),
  ]);
  host.cancelTurn();
  expect((await turn).stopReason).toBe('cancelled');
  expect(host.snapshotConversation().messages.at(-1)).toMatchObject({
    role: 'tool_result',
    content: [{ type: 'error', message: 'Cancelled before approval was decided.' }],
  });
});

it('skips the card for a call that the rules allow', async () => {
  const onAutoApproved = vi.fn();
  const requestApprovalFromRenderer = vi.fn();
  const { host } = createHost({ autoApproval: () => 'rule', onAutoApproved, requestApprovalFromRenderer });
  services.script([write('a')], 'Done.');
  await host.runUserTurn('write');
  expect(onAutoApproved).toHaveBeenCalledWith(expect.objectContaining({ reason: 'rule' }));
  expect(requestApprovalFromRenderer).not.toHaveBeenCalled();
});

it('shows no approval card for a call that the tools refuse', async () => {
  const requestApprovalFromRenderer = vi.fn();
  const refusal: ToolOutcome = { content: [{ type: 'error', message: 'Read it first.' }], failed: true };
  const refusing = { ...toolHost, refuse: async () => refusal };
  const { host } = createHost({ toolHost: refusing, requestApprovalFromRenderer });
  services.script([write('a')], 'Fine.');
  await host.runUserTurn('write');
  expect(requestApprovalFromRenderer).not.toHaveBeenCalled();
});

it('writes a plan, edits, revises and executes it', async () => {
  const { host, notices } = createHost();
  services.script('1. Draft', '1. Better', [write('done')], 'Built.');
  await host.runUserTurn('make a page', { planMode: true, reasoningEffort: 'high' });
  const offered = services.modelRequests()[0];
  expect(offered?.systemPrompt).toContain('PLAN MODE:');
  expect(offered?.tools.map(({ name }) => name)).not.toContain('workspace_write');

  const name = pendingPlanOf(host);
  expect(host.updatePlanDraft({ ...name, revision: 1, planText: '1. Mine' }).updated).toBe(true);
  expect(
    await host.decidePlan({
      ...name,
      revision: 1,
      action: 'revise',
      followUp: 'shorter',
      reasoningEffort: 'high',
    }),
  ).toMatchObject({
    outcome: 'revising',
    currentPlan: { revision: 2, planText: '1. Better' },
  });
  expect((await host.decidePlan({ ...name, revision: 1, action: 'cancel' })).outcome).toBe('stale');

  const execution = host.decidePlan({ ...name, revision: 2, action: 'execute', reasoningEffort: 'high' });
  expect(host.isBusy()).toBe(true);
  expect((await host.decidePlan({ ...name, revision: 2, action: 'cancel' })).outcome).toBe('busy');
  expect((await execution).outcome).toBe('executed');
  expect(services.modelRequests().map(({ reasoningEffort }) => reasoningEffort)).toEqual(
    Array(4).fill('high'),
  );
  expect(notices).toEqual([
    ['plan', 1, '1. Draft'],
    ['revising', 1],
    ['plan', 2, '1. Better'],
    ['accepted', 2],
  ]);
  const { workflow } = host.snapshotConversation();
  expect(workflow).toMatchObject({
    phase: 'direct',
    plans: [{ status: 'superseded' }, { status: 'approved' }],
  });
  expect(workflow).not.toHaveProperty('activePlanId');
});

it('offers the plan again after an execution that changed nothing, but not after one that may have', async () => {
  const { host, notices } = createHost();
  const refused = { status: 500, body: 'down' };
  services.script('1. Draft', refused, [write('half')], refused);
  await host.runUserTurn('make a page', { planMode: true });
  const plan = pendingPlanOf(host);
  const failed = await host.decidePlan({ ...plan, action: 'execute' });
  expect(failed).toMatchObject({ outcome: 'execution_failed', currentPlan: { revision: 1 } });
  const halfDone = await host.decidePlan({ ...plan, action: 'execute' });
  expect(halfDone.outcome).toBe('execution_failed');
  expect(halfDone).not.toHaveProperty('currentPlan');
  expect(notices.at(-1)).toEqual(['error', 1, 'ZOLT Cloud v2 request failed: 500 down']);
});

it('keeps the previous plan if its revision fails, also after a long conversation was shortened', async () => {
  const long = 'x'.repeat(100_000);
  const { host, notices } = createHost();
  services.script(...Array.from({ length: 4 }, () => 'ok'), 'Summary.', '1. Plan', [
    { type: 'stop', reason: 'end_turn' },
  ]);
  for (const turn of [1, 2, 3, 4]) await host.runUserTurn(`${turn} ${long.repeat(2)}`);
  await host.runUserTurn('plan it', { planMode: true });
  expect(host.snapshotConversation().messages[0]?.content[0]).toMatchObject({
    text: expect.stringContaining('Summary.'),
  });
  expect(host.getPendingPlan()?.planText).toBe('1. Plan');

  await host.runUserTurn('hm');
  expect(notices.slice(-2)).toEqual([
    ['revising', 1],
    ['error', 1, 'The planning turn ended without a plan.'],
  ]);
  expect(host.getPendingPlan()).toMatchObject({ revision: 1, planText: '1. Plan' });
});

it('offers the plan again if its execution is cancelled at any moment before the first change', async () => {
  const { host } = createHost();
  services.script('1. Plan', ...Array.from({ length: 12 }, () => [{ type: 'silence' } as const]));
  await host.runUserTurn('plan', { planMode: true });
  for (let steps = 0; steps < 12; steps++) {
    const decision = host.decidePlan({ ...pendingPlanOf(host), action: 'execute' });
    for (let step = 0; step < steps; step++) await undefined;
    host.cancelTurn();
    expect(await decision).toMatchObject({
      outcome: 'execution_failed',
      result: { stopReason: 'cancelled' },
      currentPlan: { revision: 1 },
    });
  }
});

it('offers the previous plan again if the turn is cancelled while the policy reviews the revision', async () => {
  const reviewPlan = vi.fn<WorkflowPolicy['reviewPlan']>(() => ({ allow: true }));
  const { host } = createHost({ workflowPolicy: { ...DEFAULT_WORKFLOW_POLICY, reviewPlan } });
  services.script('1. Plan', '1. Better');
  await host.runUserTurn('plan', { planMode: true });
  reviewPlan.mockReturnValue(new Promise(() => {}));
  const revision = host.decidePlan({ ...pendingPlanOf(host), action: 'revise' });
  await vi.waitFor(() => expect(reviewPlan).toHaveBeenCalledTimes(2));
  host.cancelTurn();
  await expect(revision).rejects.toMatchObject({ name: 'AbortError', message: 'cancelled' });
  expect(host.getPendingPlan()).toMatchObject({ revision: 1, planText: '1. Plan' });
});

it.each([
  ['before it is in the conversation counts as unsent', true],
  ['after it is in the conversation does not count as unsent', false],
])('a queued message whose turn fails %s', async (_case, isUnsent) => {
  const onQueuedTurnFailed = vi.fn();
  const fail = vi.fn();
  const { host } = createHost({
    onQueuedTurnFailed,
    workflowPolicy: {
      ...DEFAULT_WORKFLOW_POLICY,
      prepareTurn(request) {
        if (isUnsent) fail();
        return DEFAULT_WORKFLOW_POLICY.prepareTurn(request);
      },
    },
    missionGuidance: () => undefined,
    onConversationChanged() {
      if (!isUnsent && !host.isTurnInFlight()) fail();
    },
  });
  const turn = host.runUserTurn('first');
  host.submitUserMessage({ id: 'q_1', text: 'second', options: {} });
  expect(host.getUnsentMessage()).toBeUndefined(); // the message is still queued
  fail.mockImplementation(() => {
    throw new Error('busy');
  });
  await turn.catch(() => undefined);
  const unsent = isUnsent ? { id: 'q_1', text: 'second' } : undefined;
  await vi.waitFor(() => expect(onQueuedTurnFailed.mock.calls).toMatchObject([[{}, {}, unsent]]));
  expect(host.getUnsentMessage()).toEqual(unsent);
});

it('is no longer busy after a turn that could not be saved', async () => {
  const onConversationChanged = () => {
    throw new Error('disk full');
  };
  const { host } = createHost({ onConversationChanged });
  const turn = expect(host.runUserTurn('hello')).rejects.toThrow('disk full');
  await host.cancelTurnAndWait();
  await turn;
  expect(host.isBusy()).toBe(false);
});

it('blocks execution until the policy that refused it allows it', async () => {
  const policy = { policyId: 'school', policyVersion: '1' };
  const authorizeExecution = vi.fn(() => ({ allow: false, reason: 'Ask first.', policy }));
  const { host } = createHost({
    workflowPolicy: {
      prepareTurn: () => ({ mode: 'direct' }),
      reviewPlan: () => Promise.reject(new Error('offline')),
      authorizeExecution,
    },
  });
  services.script('1. Plan', 'Built.');
  await host.runUserTurn('plan', { planMode: true });
  expect(host.getPendingPlan()?.block).toEqual({
    checkpoint: 'plan_ready',
    reason: 'The workflow policy could not validate this plan. offline',
    requirementIds: [],
  });
  const request = { ...pendingPlanOf(host), action: 'execute' } as const;
  expect(await host.decidePlan(request)).toMatchObject({
    outcome: 'needs_input',
    currentPlan: { block: { checkpoint: 'execution', reason: 'Ask first.' } },
  });
  authorizeExecution.mockReturnValue({ allow: true, reason: '', policy });
  expect((await host.decidePlan(request)).outcome).toBe('executed');
});

it('repairs an interrupted workflow when a conversation is opened again', () => {
  const now = '2026-01-01T00:00:00.000Z';
  const plan = { planId: 'plan_1', revision: 1, text: 'x', createdAt: now, updatedAt: now };
  const { host } = createHost({
    workflowScopeId: folder,
    initialConversation: {
      id: 'conv_1',
      title: '',
      createdAt: now,
      updatedAt: now,
      messages: [],
      workflow: {
        schemaVersion: 1,
        phase: 'discovery',
        stateRevision: 4,
        updatedAt: now,
        plans: [
          { ...plan, status: 'superseded', scopeId: folder },
          { ...plan, planId: 'plan_2', status: 'awaiting_review', scopeId: '/elsewhere' },
        ],
        activePlanId: 'plan_1',
        pendingQuestion: {
          requestId: 'r1',
          toolUseId: 'r1',
          originPhase: 'discovery',
          askedAt: now,
          questions: [
            {
              id: '0',
              question: 'Which?',
              header: '',
              options: [{ label: 'A' }],
              multiSelect: false,
              allowOther: true,
            },
          ],
        },
        decisions: [],
      },
    },
  });
  const { workflow } = host.snapshotConversation();
  expect(workflow).toMatchObject({
    phase: 'plan_review',
    stateRevision: 5,
    activePlanId: 'plan_1',
    plans: [{ status: 'awaiting_review' }, { status: 'cancelled' }],
    decisions: [{ requestId: 'r1', kind: 'dismissed' }],
  });
  expect(workflow).not.toHaveProperty('pendingQuestion');
});

it('leaves plan mode if the first plan turn was interrupted', async () => {
  const { host: killed } = createHost();
  const { step } = gate();
  services.script([step]);
  void killed.runUserTurn('make a page', { planMode: true });
  await vi.waitFor(() => expect(services.modelRequests()).toHaveLength(1));
  const initialConversation = killed.snapshotConversation();
  expect(initialConversation.workflow?.phase).toBe('discovery');
  await killed.cancelTurnAndWait();

  const { host } = createHost({ initialConversation });
  expect(host.snapshotConversation().workflow?.phase).toBe('direct');
});

it('does not save after each of many tool calls', async () => {
  const saved: number[] = [];
  const { host } = createHost({
    onConversationChanged({ messages }) {
      saved.push(messages.length);
      for (const start = performance.now(); performance.now() - start < 20; );
    },
  });
  services.script(
    Array.from({ length: 200 }, (_, index) => callTool('git_diff', {}, `t${index}`)),
    [{ type: 'silence' }],
  );
  void host.runUserTurn('look');
  await vi.waitFor(() => expect(services.modelRequests()).toHaveLength(2));
  expect(saved.length).toBeLessThan(100);
  const ended = host.cancelTurnAndWait();
  expect(saved.at(-1)).toBe(202);
  await ended;
});

it('records the answers to questions as decisions', () => {
  const { host } = createHost();
  const question = {
    id: '0',
    question: 'Which?',
    header: 'Style',
    options: [{ label: 'A' }],
    multiSelect: false,
    allowOther: true,
  };
  host.beginQuestion({ requestId: 'r1', questions: [question] });
  const answer = { questionId: '0', question: 'Which?', header: 'Style', selected: ['A'] };
  const decision = { conversationId: host.getConversationId(), requestId: 'r1', answers: [answer] };
  host.completeQuestion({ ...decision, requestId: 'older' });
  host.completeQuestion(decision);
  host.completeQuestion(decision);
  host.beginQuestion({ requestId: 'r2', questions: [question] });
  host.completeQuestion({ ...decision, requestId: 'r2', answers: [], dismissed: true, response: ' later ' });
  expect(host.snapshotConversation().workflow?.decisions).toMatchObject([
    { kind: 'selected', selected: ['A'], header: 'Style' },
    { kind: 'free_text', selected: [], response: 'later' },
  ]);
});
