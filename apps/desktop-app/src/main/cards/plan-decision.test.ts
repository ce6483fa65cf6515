/*
 * Takes a plan through its requests on a test computer: a plan-mode message yields the plan, its
 * draft is edited, then it is executed. A decision after sign-out must be rejected.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createTestComputer, type TestComputer } from '../testing/start-main';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

it('executes a plan and returns how its turn ended, but only while the student is signed in', async () => {
  const { window, ask, events } = await computer.start();
  window.finishLoading();
  computer.services.script('1. Draw a maze', 'The maze is there.');
  const { conversationId } = await ask('SEND_MESSAGE', { text: 'Plan a maze', planMode: true });
  const [{ planId, revision }] = events('PLAN_READY') as [{ planId: string; revision: number }];
  const plan = { conversationId, planId, revision };
  // The decision below reuses the revision from `PLAN_READY`, so this edit must not make it stale.
  expect(await ask('UPDATE_PLAN_DRAFT', { ...plan, planText: '1. Draw two' })).toMatchObject({
    updated: true,
  });

  const answer = await ask('PLAN_DECISION', { ...plan, action: 'execute' });
  expect(answer).toMatchObject({ outcome: 'executed', turn: { conversationId, stopReason: 'end_turn' } });
  // `decidePlan` turns the host's `result` into `turn`, so the raw field must not appear in the
  // answer.
  expect(answer).not.toHaveProperty('result');

  await ask('SIGN_OUT');
  await expect(ask('PLAN_DECISION', { ...plan, action: 'execute' })).rejects.toThrow('Sign in first.');
});
