/*
 * Connects code that needs a reply from the student with the cards in the renderer. A request
 * method puts a card into one of three collections from `createWaitingCards`, whose callbacks send
 * a message when a card is shown or closed. The promise that the request returned settles when the
 * matching `decide` method is called, the signal aborts, a newer request with the same ids arrives
 * or the conversation closes.
 */
import type {
  ApprovalDecisionRequest,
  AskChoiceDecisionRequest,
  FillBlanksDecisionRequest,
} from '@zolt/agent-protocol/request-guards';
import { copyJson } from '@zolt/agent-runtime/copy-json';
import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
import type {
  ApprovalRequestPayload,
  AskChoiceRequest,
  CardClosedPayload,
  FillBlanksRequest,
} from '@zolt/agent-runtime/protocol/cards';
import type { ApprovalDecision } from '@zolt/runner-core/engine-types';
import { type CardEnd, createWaitingCards } from './waiting-cards';

/** Shows approvals, questions and worksheets as cards in the page, and returns how each card ended. */
export interface CardBrokers {
  requestApprovalViaRenderer(
    payload: ApprovalRequestPayload,
    signal?: AbortSignal,
  ): Promise<ApprovalDecision>;
  askChoiceViaRenderer(request: AskChoiceRequest, signal: AbortSignal): Promise<AskChoiceDecisionRequest>;
  fillBlanksViaRenderer(request: FillBlanksRequest, signal: AbortSignal): Promise<FillBlanksDecisionRequest>;
  decideApproval(request: ApprovalDecisionRequest): void;
  decideAskChoice(request: AskChoiceDecisionRequest): void;
  decideFillBlanks(request: FillBlanksDecisionRequest): void;
  /** Closes all open cards of a conversation: approvals are denied, questions and worksheets are dismissed. */
  closeConversation(conversationId: string, denial: string, cardReason: string): void;
  /** Whether the conversation has an open card. */
  isAwaitingStudent(conversationId: string): boolean;
  livePendingCards(): { approvals: ApprovalRequestPayload[]; fillBlanks: FillBlanksRequest[] };
}

/**
 * The reason appears twice: in the decision for the waiting caller, and as the reason why the card
 * ended.
 */
const denied = (reason: string): CardEnd<ApprovalDecision> => ({
  decision: { approved: false, reason },
  reason,
});
const CANCELLED = denied('Cancelled before approval was decided.');
const REPLACED = denied('A newer approval replaced this request.');

export function createCardBrokers(sendToRenderer: SendToRenderer): CardBrokers {
  const approvals = createWaitingCards<ApprovalRequestPayload, ApprovalDecision>({
    idOf: ({ toolUseId }) => toolUseId,
    onShown: (payload) => sendToRenderer('APPROVAL_REQUEST', payload),
    onClosed: ({ conversationId, toolUseId }) =>
      sendToRenderer('APPROVAL_CLOSED', { conversationId, toolUseId }),
  });
  const questions = createQuestionCards<AskChoiceRequest, AskChoiceDecisionRequest>(
    (card) => sendToRenderer('ASK_CHOICE_REQUEST', card),
    (closed) => sendToRenderer('ASK_CHOICE_CLOSED', closed),
  );
  const worksheets = createQuestionCards<FillBlanksRequest, FillBlanksDecisionRequest>(
    (card) => sendToRenderer('FILL_BLANKS_REQUEST', card),
    (closed) => sendToRenderer('FILL_BLANKS_CLOSED', closed),
  );

  return {
    async requestApprovalViaRenderer(payload, signal) {
      if (signal?.aborted) return CANCELLED.decision; // otherwise, `ask` would close an older card of this tool call
      return approvals.ask(payload, CANCELLED, REPLACED, signal);
    },
    askChoiceViaRenderer(request, signal) {
      // Serves for both an abort and a replacement, so a question that a newer one replaces also
      // ends with `turn_cancelled`.
      const cancelled = dismissedQuestion(request, 'turn_cancelled');
      return questions.ask(request, cancelled, cancelled, signal);
    },
    fillBlanksViaRenderer(request, signal) {
      const cancelled = dismissedWorksheet(request, 'turn_cancelled');
      return worksheets.ask(request, cancelled, cancelled, signal);
    },
    decideApproval(request) {
      const { conversationId, toolUseId, approved, reason } = request;
      // An approval drops any reason, and a denial without one gets no `reason` key: `{ approved:
      // false, reason: undefined }` becomes `{ approved: false }`.
      const decision = approved ? { approved } : { approved, ...(reason !== undefined && { reason }) };
      approvals.decide(conversationId, toolUseId, decision);
    },
    decideAskChoice(request) {
      questions.decide(request.conversationId, request.requestId, request);
    },
    decideFillBlanks(request) {
      worksheets.decide(request.conversationId, request.requestId, request);
    },
    closeConversation(conversationId, denial, cardReason) {
      // `denial` is the text that the waiting caller of an approval receives; `cardReason` goes to
      // the renderer for the other two kinds of card.
      approvals.closeConversation(conversationId, () => denied(denial));
      questions.closeConversation(conversationId, (card) => dismissedQuestion(card, cardReason));
      worksheets.closeConversation(conversationId, (card) => dismissedWorksheet(card, cardReason));
    },
    isAwaitingStudent: (conversationId) =>
      [approvals, questions, worksheets].some((cards) =>
        cards.waiting().some((card) => card.conversationId === conversationId),
      ),
    // Open questions are not listed here, although `isAwaitingStudent` counts them.
    livePendingCards: () => ({ approvals: approvals.waiting(), fillBlanks: worksheets.waiting() }),
  };
}

/**
 * Builds the collections whose cards are identified by `requestId` and whose closing message
 * carries a reason. Approvals differ in both, so they are set up separately.
 */
function createQuestionCards<
  Card extends { conversationId: string; requestId: string },
  Decision extends AskChoiceDecisionRequest | FillBlanksDecisionRequest,
>(onShown: (card: Card) => void, onClosed: (closed: CardClosedPayload) => void) {
  return createWaitingCards<Card, Decision>({
    idOf: ({ requestId }) => requestId,
    onShown,
    onClosed({ conversationId, requestId }, decision, reason) {
      // A reason is set if the card was cancelled, replaced or closed with its conversation, and
      // no decision is sent then. Without one, the decision came through a `decide` method:
      // `dismissed: true` is reported as `dismissed`, anything else as `answered`.
      if (reason !== undefined) return onClosed({ conversationId, requestId, reason });
      const ended = decision.dismissed ? 'dismissed' : 'answered';
      return onClosed({ conversationId, requestId, reason: ended, decision: copyJson(decision) });
    },
  });
}

/**
 * The result has the shape of a normal reply with an empty answer list, so callers must check
 * `dismissed` to tell it from a reply without answers.
 */
function dismissedQuestion(
  { conversationId, requestId }: AskChoiceRequest,
  reason: string,
): CardEnd<AskChoiceDecisionRequest> {
  return { decision: { conversationId, requestId, answers: [], dismissed: true }, reason };
}

/**
 * Worksheet answers are an object rather than a list, so the empty value is `{}`.
 */
function dismissedWorksheet(
  { conversationId, requestId }: FillBlanksRequest,
  reason: string,
): CardEnd<FillBlanksDecisionRequest> {
  return { decision: { conversationId, requestId, answers: {}, dismissed: true }, reason };
}
