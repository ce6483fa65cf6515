/*
 * Exercises `createApprovalGateway` through stub callbacks: a test builds a gateway, sends it a
 * call with a real tool definition, and checks the decision, the card that the stub received, or
 * both. Tests that touch files work in a fresh temporary folder and install the Node platform
 * first. The stub that answers the card also plays the student, who may edit a file or end the
 * turn while the card is open.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { expect, it, onTestFinished, test, vi } from 'vitest';
import type { ApprovalRequestPayload } from '../protocol/cards';
import { desktopToolUniverse } from '../tools/definitions/desktop-tools';
import { createApprovalGateway } from './approval-gateway';

/**
 * Takes the definition from the real tool list, so that the gateway classifies the tool as it
 * would in the app. An unknown name throws here instead of reaching the gateway as an undefined
 * definition.
 */
function request(toolName: string, input: unknown) {
  const definition = desktopToolUniverse().find(({ name }) => name === toolName);
  if (!definition) throw new Error(`no tool ${toolName}`);
  return { toolUseId: 't', toolName, input, definition };
}

// `asksStudent` and `notice` count by their presence, which the test checks with `in`. The last
// two rows differ only in the mission rule: the helper ignores the project's `auto` and needs a
// card as soon as the mission has no answer.
test.each([
  { caller: 'agent', mission: 'A4', project: 'auto', notice: 'A4' },
  { caller: 'agent', mission: null, project: 'auto', notice: 'auto' },
  { caller: 'agent', mission: null, project: undefined, asksStudent: true },
  { caller: 'helper', mission: 'A4', project: 'auto' },
  { caller: 'helper', mission: null, project: 'auto', asksStudent: true },
] as const)(
  'asks the student only if needed: $caller, mission rule $mission, project rule $project',
  async (scene) => {
    const onAutoApproved = vi.fn();
    const requestApprovalFromRenderer = vi.fn(async () => ({ approved: true }) as const);
    const missionApproval = vi.fn(() => scene.mission);
    const gateway = createApprovalGateway('c', scene.caller, {
      missionApproval,
      autoApproval: () => scene.project,
      onAutoApproved,
      requestApprovalFromRenderer,
      // The gateway passes this state on to `missionApproval`, which is why `true` is expected as
      // its second argument below.
      describeShellSandbox: () => ({ active: true }),
    });
    const call = request('terminal_run', { command: 'ls' });
    expect(await gateway.requestApproval(call, new AbortController().signal)).toEqual({ approved: true });
    expect(missionApproval).toHaveBeenCalledWith('terminal_run', true);
    // The stub approves too, so the decision is the same in all scenes. Only the number of cards
    // tells a rule's approval from the student's.
    expect(requestApprovalFromRenderer).toHaveBeenCalledTimes('asksStudent' in scene ? 1 : 0);
    // For a helper that a mission rule approves, this list stays empty: the gateway reports
    // automatic approvals of the agent alone.
    const notices = onAutoApproved.mock.calls.map(([{ reason }]) => reason);
    expect(notices).toEqual('notice' in scene ? [scene.notice] : []);
  },
);

it("shows what a write would change, and offers to remember only the agent's own calls", async () => {
  installNodeRunnerPlatform();
  const workspaceRoot = mkdtempSync(join(tmpdir(), 'zolt-approval-'));
  writeFileSync(join(workspaceRoot, 'a.txt'), 'old\n');
  const cards: unknown[] = [];
  // Both callers send the same call. The gateway itself does not write the file, so the second
  // card is built from the same old text.
  for (const caller of ['agent', 'helper'] as const) {
    const gateway = createApprovalGateway('c', caller, {
      workspaceRoot,
      async requestApprovalFromRenderer(card) {
        cards.push(card);
        return { approved: false };
      },
    });
    const call = request('workspace_write', { file_path: 'a.txt', content: 'new\n' });
    await gateway.requestApproval(call, new AbortController().signal);
  }
  const diff = { path: 'a.txt', added: 1, removed: 1 };
  expect(cards).toMatchObject([{ diff, replacesFile: true, rememberable: true }, { diff }]);
  // `toMatchObject` ignores additional properties, so the absence of this one needs its own check.
  expect(cards[1]).not.toHaveProperty('rememberable');
  rmSync(workspaceRoot, { recursive: true });
});

// `b.txt` does not exist. The gateway adds `replacesFile` only when it is true, so the other rows
// expect undefined, not false.
it.each([
  ['create', 'a.txt', true],
  ['create', 'b.txt', undefined],
  ['replace', 'a.txt', undefined], // the card shows the replacement anyway
])('tells whether a patch that would %s %s replaces an existing file', async (type, path, replaces) => {
  installNodeRunnerPlatform();
  const workspaceRoot = mkdtempSync(join(tmpdir(), 'zolt-approval-'));
  writeFileSync(join(workspaceRoot, 'a.txt'), 'old');
  const requestApprovalFromRenderer = vi.fn(async () => ({ approved: false }) as const);
  const gateway = createApprovalGateway('c', 'agent', { workspaceRoot, requestApprovalFromRenderer });
  const call = request('workspace_apply_patch', { operations: [{ type, path, newContent: 'new' }] });
  await gateway.requestApproval(call, new AbortController().signal);
  // The stub declares no parameters, so its recorded calls are typed as empty tuples. The cast by
  // way of `unknown` makes the card accessible.
  const [card] = requestApprovalFromRenderer.mock.calls[0] as unknown as [ApprovalRequestPayload];
  expect(card.replacesFile).toBe(replaces);
  rmSync(workspaceRoot, { recursive: true });
});

it.each(['write', 'create', 'replace', 'delete'])(
  'refuses to %s a file that the student changed while the card was open',
  async (type) => {
    installNodeRunnerPlatform();
    const workspaceRoot = mkdtempSync(join(tmpdir(), 'zolt-approval-'));
    // Runs even if an assertion fails, unlike a cleanup in the last line of the test.
    onTestFinished(() => rmSync(workspaceRoot, { recursive: true }));
    // The file gets the decomposed spelling of its name, while the call uses the literal below.
    // Where a file system tells the two apart, the gateway has to find the stored name to notice
    // the edit.
    const file = join(workspaceRoot, '고양이.txt'.normalize('NFD'));
    writeFileSync(file, 'old');
    // The stub writes this text whenever a card opens. The first round rewrites the same `old`,
    // which must not count as a change: texts are compared, not modification times.
    let text = 'old';
    const gateway = createApprovalGateway('c', 'agent', {
      workspaceRoot,
      async requestApprovalFromRenderer() {
        writeFileSync(file, text);
        return { approved: true };
      },
    });
    const path = '고양이.txt';
    const call =
      type === 'write'
        ? request('workspace_write', { file_path: path, content: 'new' })
        : request('workspace_apply_patch', { operations: [{ type, path, content: 'new' }] });
    const decide = () => gateway.requestApproval(call, new AbortController().signal);
    expect(await decide()).toEqual({ approved: true });
    // From now on the file holds `old` when the card opens and this text when the answer arrives,
    // so the approval must turn into a refusal.
    text = 'by the student';
    expect(await decide()).toEqual({ approved: false, reason: expect.stringContaining('Read them again') });
  },
);

it('keeps the reason of a card that was closed just before its turn was aborted', async () => {
  const ending = new AbortController();
  const gateway = createApprovalGateway('c', 'agent', {
    requestApprovalFromRenderer: () =>
      new Promise((resolve) => {
        // The order matters. `resolve` only queues its reactions, while `abort` notifies its
        // listeners at once, so the abort can win a race against an answer that was given first.
        setTimeout(() => {
          resolve({ approved: false, reason: 'User signed out.' });
          ending.abort();
        });
      }),
  });
  // Without rule callbacks the call goes straight to a card. The reason must be the card's own,
  // not the gateway's general text for a cancelled turn.
  const decision = await gateway.requestApproval(request('terminal_run', {}), ending.signal);
  expect(decision).toEqual({ approved: false, reason: 'User signed out.' });
});
