/*
 * Plays both sides of the plan cards: the student, through clicks and input events, and the main
 * process, through mocked replies and status events. `open` builds a page with its own column and
 * renders a plan there; its helpers then act on that column and read it. Time is faked, so a test
 * decides exactly when the delayed save runs. Notes live in `localStorage`, which pages opened
 * within one test share, so a second `open` stands for a reload.
 */
import { failureError } from '@zolt/agent-protocol/failures';
import type { PlanReadyPayload, PlanStatusPayload } from '@zolt/agent-runtime/protocol/cards';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createTestPage, happen, install } from '../testing/test-page';

const ids = { conversationId: 'c', planId: 'p', revision: 1 };
const plan: PlanReadyPayload = { ...ids, planText: '1. Draw a *maze*', status: 'open' };
const block = { checkpoint: 'execution' as const, reason: 'Which colour?', requirementIds: [] };

beforeEach(() => void vi.useFakeTimers());
// Stored notes must not reach the next test, whose plan has the same ids and would show them.
afterEach(() => {
  vi.useRealTimers();
  localStorage.clear();
});

/**
 * The active conversation has to match `ids.conversationId`, because `renderPlanCard` drops plans
 * of other conversations.
 */
function open(shown = plan) {
  const column = document.createElement('div');
  // Appending an element that is already in the column moves it to the end. The test on the order
  // of the cards relies on this.
  const page = createTestPage({
    conversation: { activeClientId: 'c' },
    column: { placeInColumn: (card) => column.append(card) },
  });
  // Columns stay in the document after a test, so the helpers search inside their own column.
  document.body.append(column);
  install(page, 'plans').renderPlanCard(shown);
  const find = (selector: string) => column.querySelector(selector) as HTMLTextAreaElement;
  return {
    page,
    column,
    text: (selector: string) => find(selector).textContent,
    controls: () => column.querySelector('fieldset') as HTMLFieldSetElement,
    note: () => find('.plan-note'),
    editor: () => find('.plan-editor'),
    button: (label: string) =>
      [...column.querySelectorAll('button')].find(({ textContent }) => textContent === label),
    // Setting `value` from a script fires no event, so the input event that typing would cause is
    // sent by hand. Without it no save is scheduled.
    write(text: string) {
      this.editor().value = text;
      this.editor().dispatchEvent(new InputEvent('input'));
    },
    // `change` is spread last, so a test can also replace the revision, for example to send an
    // event for a revision the card doesn't show.
    tell: (change: Partial<PlanStatusPayload>) =>
      happen(page, 'onPlanStatusChanged', { ...ids, status: 'open' as never, ...change }),
  };
}

it('saves the text when the student pauses, and previews it with formatting', async () => {
  const card = open();
  const { updatePlanDraft } = card.page.zolt;
  vi.mocked(updatePlanDraft).mockResolvedValue({ updated: true });
  card.button('Edit plan')?.click();
  card.write('1.');
  // The second change comes 300 ms after the first, before the 350 ms are over, and restarts the
  // delay. At 649 ms nothing has been sent yet; at 650 ms one save carries only the newer text.
  await vi.advanceTimersByTimeAsync(300);
  card.write('1. Draw a **castle**');
  await vi.advanceTimersByTimeAsync(349);
  expect(updatePlanDraft).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(vi.mocked(updatePlanDraft).mock.calls).toEqual([[{ ...ids, planText: '1. Draw a **castle**' }]]);
  card.button('Preview')?.click();
  expect(card.text('.plan-preview strong')).toBe('castle');
});

it('lets the student decide on an overlong plan of the agent, but not on an overlong edit', async () => {
  // The text is over the limit of 100,000 even after `\r\n` becomes `\n`: 8 + 100,001 = 100,009
  // characters. The `\r\n` also checks that the changed line end doesn't count as an edit.
  const planText = `1. Draw\r\n${'x'.repeat(100_001)}`;
  const card = open({ ...plan, planText });
  const { sendPlanDecision } = card.page.zolt;
  vi.mocked(sendPlanDecision).mockResolvedValue({ outcome: 'busy' } as never);
  card.write(`${planText}!`);
  card.button('Approve plan')?.click();
  expect(card.text('.plan-status')).toBe('This plan is too long. Shorten it to 100,000 characters.');
  expect(sendPlanDecision).not.toHaveBeenCalled();
  // Back to the agent's text, which equals the saved text once line ends are normalized. It is
  // still too long, but the main process has it already, so the decision goes out.
  card.write(planText);
  for (const [label, action] of [
    ['Approve plan', 'execute'],
    ['Cancel', 'cancel'],
  ] as const) {
    card.button(label)?.click();
    expect(sendPlanDecision).toHaveBeenLastCalledWith(expect.objectContaining({ ...ids, action }));
    // Lets the mocked reply arrive. `busy` leaves the card in an error that can be retried, so the
    // next button works.
    await vi.advanceTimersByTimeAsync(0);
  }
});

it('keeps the student’s text when the same revision arrives again, and replaces it with the next one', async () => {
  const card = open();
  const { updatePlanDraft } = card.page.zolt;
  // The save is refused, but the reply holds the revision already on the card. `renderPlanCard`
  // then updates the status and leaves the editor and the note alone.
  vi.mocked(updatePlanDraft).mockResolvedValueOnce({ updated: false, currentPlan: plan });
  card.write('1. Draw a castle');
  card.note().value = 'soon';
  await vi.advanceTimersByTimeAsync(350);
  expect([card.editor().value, card.note().value]).toEqual(['1. Draw a castle', 'soon']);

  card.column.append(document.createElement('p')); // stands for the agent's answer that comes before the next revision
  const next = { ...plan, revision: 2, planText: '1. Draw a tower' };
  vi.mocked(updatePlanDraft).mockResolvedValueOnce({ updated: false, currentPlan: next });
  card.write('1. Draw a bridge');
  await vi.advanceTimersByTimeAsync(350);
  expect([card.editor().value, card.note().value, card.text('.plan-revision')]).toEqual([
    '1. Draw a tower',
    '',
    'v2',
  ]);
  // Both revisions share one section. It was placed first and moved below the paragraph when
  // revision 2 arrived.
  expect([...card.column.children].map(({ tagName }) => tagName)).toEqual(['P', 'SECTION']);
});

it('keeps the note when the page is reloaded, until the plan is cancelled', () => {
  const first = open();
  first.note().value = 'Make it blue';
  first.note().dispatchEvent(new InputEvent('input'));
  const second = open();
  expect(second.note().value).toBe('Make it blue');
  // `accepted` keeps the stored note, while `cancelled` below deletes it. Each further `open`
  // reads what is left in storage.
  second.tell({ status: 'accepted' });
  expect(open().note().value).toBe('Make it blue'); // an accepted plan may come back if its execution fails
  second.tell({ status: 'cancelled' });
  expect(open().note().value).toBe('');
});

it('sends the decision with the text and the note, and says why it was refused', async () => {
  const card = open();
  const { sendPlanDecision } = card.page.zolt;
  // With `busy` and a current plan, the plan is rendered first and the error is shown after it;
  // otherwise the message would be overwritten by the open status.
  vi.mocked(sendPlanDecision).mockResolvedValueOnce({ outcome: 'busy', currentPlan: plan });
  card.write('1. Draw a castle');
  card.note().value = ' ';
  card.button('Approve plan')?.click();
  expect(card.controls().disabled).toBe(true);
  expect(card.page.conversation.setInflight).toHaveBeenLastCalledWith(true);
  // Long enough for the save that `write` scheduled, had the decision not cleared its timer.
  await vi.advanceTimersByTimeAsync(350);
  expect(card.page.zolt.updatePlanDraft).not.toHaveBeenCalled(); // the decision included the text
  const decision = { ...ids, editedPlanText: '1. Draw a castle', reasoningEffort: 'medium' };
  expect(sendPlanDecision).toHaveBeenLastCalledWith({ ...decision, action: 'execute' });
  expect(card.text('.plan-status')).toBe('Wait for the current turn, then try again.');

  vi.mocked(sendPlanDecision).mockRejectedValueOnce(failureError('not ready', 'projectsLoading'));
  card.note().value = ' With a flag ';
  card.button('Revise')?.click();
  await vi.advanceTimersByTimeAsync(0);
  expect(sendPlanDecision).toHaveBeenLastCalledWith({
    ...decision,
    action: 'revise',
    followUp: 'With a flag',
  });
  expect([card.text('.plan-status'), card.controls().disabled]).toEqual([
    'Your projects are still loading. Try again in a moment.',
    false,
  ]);
  // A rejected call ends the in-flight state. `busy` leaves it on, since another turn is still
  // running.
  expect(card.page.conversation.setInflight).toHaveBeenLastCalledWith(false);
});

it('shows the status of its own revision only', () => {
  // A block starts the card in `needs_input`: the student can still revise the plan, but can't
  // approve it.
  const card = open({ ...plan, block });
  expect([card.text('.plan-block'), card.controls().disabled]).toEqual(['Which colour?', false]);
  expect([card.button('Revise')?.disabled, card.button('Approve plan')?.disabled]).toEqual([false, true]);

  card.tell({ status: 'cancelled', revision: 2 });
  expect(card.text('.plan-status')).toBe('More decisions are needed');
  card.tell({ status: 'revising' });
  expect([card.text('.plan-status'), card.controls().disabled]).toEqual(['Revising…', true]);
  // `retryable` is missing and counts as true, so the card stays enabled and plan mode stays on.
  // The text follows from the failure code, not from `errorMessage`.
  card.tell({ status: 'error', errorMessage: 'fetch failed', failure: { code: 'unreachable' } });
  expect([card.text('.plan-status'), card.controls().disabled]).toEqual([
    "Can't reach Zolt. Check your internet connection and try again.",
    false,
  ]);
  expect(card.page.plans.workflowPlanMode).toBe(true);
  card.tell({ status: 'error', errorMessage: 'Half done', retryable: false });
  expect([card.controls().disabled, card.page.plans.workflowPlanMode]).toEqual([true, false]);
  card.tell({ status: 'revising' });
  expect(card.page.plans.workflowPlanMode).toBe(true);
  card.tell({ status: 'accepted', planText: '1. Draw a castle' });
  // A list number is not part of the text content, so `1. Draw a castle` reads `Draw a castle` in
  // the preview.
  expect([card.text('.plan-status'), card.text('.plan-preview')?.trim(), card.controls().hidden]).toEqual([
    'Approved',
    'Draw a castle',
    true,
  ]);
  expect(card.page.plans.workflowPlanMode).toBe(false);
});

it.each(['revising', 'accepted'] as const)(
  'renders the turn of a plan that is %s, even from a new host',
  (status) => {
    const card = open();
    // The page still follows the stream `old` with a turn in flight, yet the turn that starts on
    // `new` after the status event has to be followed.
    Object.assign(card.page.conversation, { inflight: true, activeStreamId: 'old' });
    install(card.page, 'turn');
    card.tell({ status });
    const event = { type: 'turn_started' as const, turnId: 't' };
    card.page.turn.handleStreamEvent({ conversationId: 'c', streamId: 'new', sequence: 1, event });
    expect(card.page.conversation.followStream).toHaveBeenCalledWith('new');
  },
);

it('shows a past plan without changing the state of the current turn', () => {
  const card = open();
  vi.mocked(card.page.conversation.setInflight).mockClear();
  // A past plan gets its status directly on its card and doesn't pass through
  // `updatePlanCardStatus`, which would change the in-flight state.
  install(card.page, 'plans').renderHydratedPlanArtifact({ ...ids, planText: 'Old', status: 'cancelled' });
  expect(card.column.lastElementChild?.textContent).toContain('Cancelled');
  expect(card.page.conversation.setInflight).not.toHaveBeenCalled();
});

// The last value says whether the page may be left. In the last case the plan isn't `open` but
// `needs_input`, so a refused save doesn't hold the student back.
it.each<[string, PlanReadyPayload, { updated: boolean } | Error, boolean]>([
  ['is saved', plan, { updated: true }, true],
  ['is refused', plan, { updated: false }, false],
  ['cannot be sent', plan, new Error('gone'), false],
  ['is refused while more decisions are needed', { ...plan, block }, { updated: false }, true],
])('lets the student leave unless an open plan is unsaved: the text %s', async (_, shown, answer, leaves) => {
  const card = open(shown);
  const { updatePlanDraft } = card.page.zolt;
  if (answer instanceof Error) vi.mocked(updatePlanDraft).mockRejectedValue(answer);
  else vi.mocked(updatePlanDraft).mockResolvedValue(answer);
  await card.page.saveDrafts(); // there are no changes yet
  card.page.tell('stayed');
  expect(updatePlanDraft).not.toHaveBeenCalled();

  card.write('1. Draw a castle');
  const left = card.page.saveDrafts().then(
    () => true,
    (error: Error) => error.message,
  );
  // Checked before the save is awaited: the card locks at once, so nothing can be typed that the
  // save would miss.
  expect(card.controls().disabled).toBe(true);
  expect(await left).toBe(leaves || "Couldn't save the plan draft. Please try again.");
  expect(updatePlanDraft).toHaveBeenCalledTimes(1);
  card.page.tell('stayed');
  expect(card.controls().disabled).toBe(false);
});

it('saves the last changes when the conversation is closed', () => {
  const card = open();
  card.write('1. Draw a castle');
  // No time passes here. Clearing the column saves immediately instead of waiting for the delay.
  card.page.tell('columnCleared');
  expect(card.page.zolt.updatePlanDraft).toHaveBeenCalledTimes(1);
});

it('does not let the student approve an empty plan, or decide on a stopped one', () => {
  const card = open();
  const canApprove = () => !card.button('Approve plan')?.disabled;
  card.write(' \n');
  expect(canApprove()).toBe(false);
  card.write('1. Draw a castle');
  expect(canApprove()).toBe(true);
  card.tell({ status: 'error', errorMessage: 'cancelled', failure: { code: 'stopped' }, retryable: false });
  expect([card.text('.plan-status'), card.controls().hidden]).toEqual(['Stopped.', true]);
});
