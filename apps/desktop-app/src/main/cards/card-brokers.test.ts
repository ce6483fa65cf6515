/*
 * Checks how cards end: by a decision, an abort, a newer request for the same tool call, or the
 * closing of their conversation. `createBrokers` records the messages for the renderer in `sent`,
 * and the tests compare these with the results of the waiting promises.
 */
import type { ApprovalRequestPayload, FillBlanksRequest } from '@zolt/agent-runtime/protocol/cards';
import { expect, it } from 'vitest';
import { createCardBrokers } from './card-brokers';

function createBrokers() {
  const sent: [string, unknown][] = [];
  const brokers = createCardBrokers((channel, ...[payload]) => void sent.push([channel, payload]));
  return { brokers, sent, channels: () => sent.map(([channel]) => channel) };
}

const approval = (toolUseId: string, conversationId = 'c'): ApprovalRequestPayload => ({
  conversationId,
  toolUseId,
  toolName: 'workspace_write',
  input: { file_path: 'a.txt', content: 'new\n' },
  definition: { name: 'workspace_write', description: '', approvalPolicy: 'approval_required' },
});
const worksheet: FillBlanksRequest = { conversationId: 'c', requestId: 'w', lines: [], blanks: [] };

it('settles a card once', async () => {
  const { brokers, channels } = createBrokers();
  const decision = brokers.requestApprovalViaRenderer(approval('t'));
  expect(brokers.livePendingCards().approvals).toHaveLength(1);
  brokers.decideApproval({ conversationId: 'c', toolUseId: 't', approved: true });
  // The first decision has closed the card, so this contradicting one changes nothing and sends no
  // second `APPROVAL_CLOSED`.
  brokers.decideApproval({ conversationId: 'c', toolUseId: 't', approved: false });
  expect(await decision).toEqual({ approved: true });
  expect(channels()).toEqual(['APPROVAL_REQUEST', 'APPROVAL_CLOSED']);
});

it('denies an approval that is cancelled or replaced, or whose conversation closes, and says why', async () => {
  const { brokers, channels } = createBrokers();
  const turn = new AbortController();
  const older = brokers.requestApprovalViaRenderer(approval('t'));
  // This has the same conversation and tool call as `older`, so it replaces it. `other` shares the
  // tool call id but is not replaced, because cards are told apart by conversation as well.
  const newer = brokers.requestApprovalViaRenderer(approval('t'), turn.signal);
  const other = brokers.requestApprovalViaRenderer(approval('t', 'other'));
  // Not awaited: this card stays open, which shows that the abort and the closing of `other` leave
  // it alone.
  brokers.requestApprovalViaRenderer(approval('kept'));
  turn.abort();
  brokers.closeConversation('other', 'User signed out.', 'signed_out');
  expect(await Promise.all([older, newer, other])).toEqual([
    { approved: false, reason: 'A newer approval replaced this request.' },
    { approved: false, reason: 'Cancelled before approval was decided.' },
    { approved: false, reason: 'User signed out.' },
  ]);
  expect(brokers.livePendingCards().approvals.map(({ toolUseId }) => toolUseId)).toEqual(['kept']);
  // With a signal that is already aborted, the request is denied at once and no message reaches
  // the renderer.
  const before = channels().length;
  await brokers.requestApprovalViaRenderer(approval('t'), turn.signal);
  expect(channels()).toHaveLength(before);
});

it('passes on the answers of a worksheet, and dismisses it when its conversation closes', async () => {
  const { brokers, sent } = createBrokers();
  const { signal } = new AbortController();
  const answered = brokers.fillBlanksViaRenderer(worksheet, signal);
  const answer = { conversationId: 'c', requestId: 'w', answers: { name: 'Mina' } };
  brokers.decideFillBlanks(answer);
  // The caller gets the very object that was passed in, whereas the message below needs just an
  // equal one.
  expect(await answered).toBe(answer);
  expect(sent.at(-1)).toEqual([
    'FILL_BLANKS_CLOSED',
    { conversationId: 'c', requestId: 'w', reason: 'answered', decision: answer },
  ]);

  const left = brokers.fillBlanksViaRenderer(worksheet, signal);
  brokers.closeConversation('c', '', 'conversation_switched');
  expect(await left).toMatchObject({ answers: {}, dismissed: true });
  // There is no `decision` key here: the message has one only when the card was ended through
  // `decideFillBlanks`.
  expect(sent.at(-1)?.[1]).toEqual({ conversationId: 'c', requestId: 'w', reason: 'conversation_switched' });
});
