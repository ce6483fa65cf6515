/*
 * Shows the agent's question cards and, once they are answered, puts summaries of the answers into
 * the column. A request event leads to `render`, which keeps one card per conversation and request
 * in `cardsByKey`; a closed event leads to `close`, which drops that card and hands back the
 * decision to summarise. Text typed into a card that closed unanswered goes to the message box by
 * way of the drafts. Choice decisions, live or restored, pass through `renderDecisionSummary`,
 * where `requestByDecision` keeps one from being drawn twice.
 */
import type { AskChoiceDecisionRequest } from '@zolt/agent-protocol/request-guards';
import type {
  AskChoiceRequest,
  CardClosedPayload,
  FillBlanksRequest,
} from '@zolt/agent-runtime/protocol/cards';
import type { DecisionHistoryEntry } from '@zolt/agent-runtime/protocol/chat';
import type { Needs, PageModule, Translate } from '../page';
import { createPart } from '../widgets/dom';
import { createCardDrafts } from './card-drafts';
import { createChoiceCard } from './choice-card';
import { createFillBlanksCard } from './fill-blanks-card';
import { interactionKey, isOtherConversation, presentCard } from './interaction';

/** The agent's questions to the student, and the student's answers. */
export interface Questions {
  renderChoiceCard(request: AskChoiceRequest): void;
  renderFillBlanksCard(request: FillBlanksRequest): void;
  renderDecisionSummary(decision: DecisionHistoryEntry): void;
}

export function createQuestions(
  page: Needs<'announcer' | 'column' | 'composer' | 'conversation' | 'pane' | 'view'>,
): PageModule<Questions> {
  const { zolt, t } = page;
  /** Unanswered cards. While another conversation is open, they keep what the student has entered. */
  const cardsByKey = new Map<string, HTMLElement>();
  const drafts = createCardDrafts();
  /** Maps the ID of each rendered decision to the ID of its request. */
  const requestByDecision = new Map<string, string>();

  // A repeated request for a card that is on the page changes nothing. A card that has been taken
  // off the page is presented again as the same element, so its entries survive; only an unknown
  // one is created and gets its draft restored.
  function render(request: AskChoiceRequest | FillBlanksRequest, create: () => HTMLElement): void {
    const key = interactionKey(request.conversationId, request.requestId);
    const known = cardsByKey.get(key);
    if (isOtherConversation(page, request) || known?.isConnected) return;
    const card = known ?? create();
    if (!known) drafts.restoreAndTrack(key, card);
    cardsByKey.set(key, card);
    presentCard(page, card);
  }

  /** Removes the card. Returns the decision to show in its place, if any. */
  function close({ conversationId, requestId, decision }: CardClosedPayload): CardClosedPayload['decision'] {
    const key = interactionKey(conversationId, requestId);
    cardsByKey.get(key)?.remove();
    // This must come before `returnTypedText`, whose `isWaiting` looks the key up here to tell
    // open cards from closed ones.
    cardsByKey.delete(key);
    // Text that went into an answer must not turn up in the message box as well.
    if (decision) drafts.forget(key);
    // Nothing is drawn for a conversation that is not open; its leftover text is looked for again
    // in `conversationShown`.
    if (isOtherConversation(page, { conversationId })) return undefined;
    returnTypedText();
    return decision;
  }

  /** Moves text from cards that closed without an answer to the message box, so that the student can still send it. */
  function returnTypedText(): void {
    const isWaiting = (key: string) => cardsByKey.get(key)?.isConnected === true;
    const text = drafts.takeAbandonedTexts(page.conversation.activeClientId ?? '', isWaiting);
    if (text) page.composer.takeBack({ text });
  }

  function closeChoiceCard(closed: CardClosedPayload): void {
    const decision = close(closed) as AskChoiceDecisionRequest | undefined;
    const { conversationId, requestId } = closed;
    // The history may have been rendered with this answer already.
    if (!decision || [...requestByDecision.values()].includes(requestId)) return;
    // Live answers get an ID made from their parts: question `q1` of request `r1` in conversation
    // `c1` becomes `live:c1:r1:q1`.
    const nameOf = (part: string) => `live:${conversationId}:${requestId}:${part}`;
    // The check for a known request stands before this loop, not in it: the first summary records
    // the request, and the remaining answers would then be skipped.
    for (const { questionId, ...answer } of decision.answers) {
      renderDecisionSummary({ decisionId: nameOf(questionId), requestId, kind: 'selected', ...answer });
    }
    const response = decision.response?.trim();
    if (response) {
      const decisionId = nameOf('response');
      renderDecisionSummary({ decisionId, requestId, kind: 'free_text', selected: [], response });
    }
    page.column.scrollToBottom();
  }

  function closeFillBlanksCard(closed: CardClosedPayload): void {
    const decision = close(closed);
    if (!decision || decision.dismissed || Array.isArray(decision.answers)) return;
    const filled = Object.entries(decision.answers).filter(([, text]) => text.trim());
    if (filled.length === 0) return;
    // Answers of `{ 1: ' Paris ', 2: '' }` become `1: Paris`, since blanks left empty were
    // filtered out above.
    const summary = filled.map(([id, text]) => `${id}: ${text.trim()}`).join(' · ');
    page.column.placeInColumn(createPart('p', 'turn-notice', `✅ ${summary}`));
    page.column.scrollToBottom();
  }

  function renderDecisionSummary(decision: DecisionHistoryEntry): void {
    if (requestByDecision.has(decision.decisionId)) return;
    requestByDecision.set(decision.decisionId, decision.requestId);
    page.column.placeInColumn(createDecisionSummary(t, decision));
  }

  const renderChoiceCard = (request: AskChoiceRequest) =>
    render(request, () => createChoiceCard(page, request));
  const renderFillBlanksCard = (request: FillBlanksRequest) =>
    render(request, () => createFillBlanksCard(page, request));

  return {
    verbs: { renderChoiceCard, renderFillBlanksCard, renderDecisionSummary },
    start() {
      const { dispatchUiEvent } = page.view;
      zolt.onAskChoiceRequest((request) => dispatchUiEvent(() => renderChoiceCard(request)));
      zolt.onAskChoiceClosed((closed) => dispatchUiEvent(() => closeChoiceCard(closed)));
      zolt.onFillBlanksRequest((request) => dispatchUiEvent(() => renderFillBlanksCard(request)));
      zolt.onFillBlanksClosed((closed) => dispatchUiEvent(() => closeFillBlanksCard(closed)));
    },
    signInChanged: () => cardsByKey.clear(),
    // A redrawn history brings the same decision IDs again, and `renderDecisionSummary` would skip
    // them if they were still recorded. Cards stay in `cardsByKey`, ready to be presented again.
    columnCleared: () => requestByDecision.clear(),
    conversationShown: returnTypedText,
  };
}

function createDecisionSummary(
  t: Translate,
  { kind, header, question, selected, response }: DecisionHistoryEntry,
): HTMLElement {
  // A missing header or question takes its separator with it; the fallback appears only when both
  // are missing.
  const asked = [header, question].filter(Boolean).join(' · ') || t('choice.decisionFallback');
  // Only a `free_text` response is the student's own. For a dismissed question, `response` holds the reason.
  const answer = selected.join(', ') || (kind === 'free_text' && response) || t('choice.dismissed');
  const summary = createPart('section', 'decision');
  summary.append(
    createPart('h3', 'decision-title', t('choice.decisionTitle')),
    createPart('p', 'decision-question', asked),
    createPart('p', 'decision-answer', answer),
  );
  return summary;
}
