import type { UnsentMessage } from '@zolt/agent-protocol/conversation';
import type { HydratedWaitingMessage, QueueEventPayload } from '@zolt/agent-runtime/protocol/chat';
import type { Needs, PageModule } from '../page';
import { DOUBLE_CLICK_MS } from '../widgets/stray-clicks';
import { markBubbleQueued, type WaitingMessage } from './waiting-message';

/** Handles the one message that can wait for the running turn to end. */
export interface MessageQueue {
  readonly queuedMessageId: string | undefined;
  readonly queuedBubble: HTMLElement | undefined;
  markAsWaiting(bubble: HTMLElement, id: string): void;
  /** Shows the waiting message of a conversation that has just been rendered. */
  restoreWaitingMessage(message: HydratedWaitingMessage): void;
  /** Returns a waiting message to the composer, because it was never sent. */
  takeBackUnsent(message: UnsentMessage): void;
  clearQueuedBubble(remove?: boolean): void;
  /** Whether the student has asked the running turn to stop. */
  readonly isStopping: boolean;
  /** Cancels the open conversation's turn. If that fails, the page goes on showing the turn as running. */
  stopTurn(): void;
}

export function createMessageQueue(
  page: Needs<'column' | 'composer' | 'conversation' | 'turn' | 'view'>,
): PageModule<MessageQueue> {
  const { zolt, t } = page;
  let waiting: WaitingMessage | undefined;
  /** Id of the last waiting message. Kept after the student leaves its folder, so that its loss can be reported. */
  let lastId: string | undefined;
  let lostId: string | undefined;
  /** When the last waiting message started its turn. */
  let waitingTurnStartedAt = Number.NEGATIVE_INFINITY;
  let isStopping = false;

  function markAsWaiting(bubble: HTMLElement, id: string): void {
    bubble.parentElement?.append(bubble); // the running turn may have added content below the bubble
    lastId = id;
    waiting = markBubbleQueued({ id, bubble, t, onSendNow: stopTurn, onWithdraw: () => void withdraw() });
    page.column.scrollToBottom();
    page.composer.updateSendState();
  }

  async function withdraw(): Promise<void> {
    if (!page.view.initialHydrationReady) return; // the waiting message may belong to another conversation
    const withdrawn = waiting;
    const message = await zolt.withdrawQueuedTurn();
    if (!message || waiting !== withdrawn) return; // the message has just started, or another conversation is open
    clearQueuedBubble();
    page.composer.takeBack(message);
  }

  function clearQueuedBubble(remove = true): void {
    waiting?.unmark();
    if (remove) waiting?.bubble.remove();
    waiting = undefined;
    page.composer.updateSendState();
  }

  function stopTurn(): void {
    // The second click of a double click was meant for the previous turn.
    if (performance.now() - waitingTurnStartedAt < DOUBLE_CLICK_MS) return;
    const conversationId = page.conversation.activeClientId ?? '';
    isStopping = true;
    zolt.cancelTurn({ conversationId }).catch(() => {
      isStopping = false; // the turn goes on, and the page shows that
    });
  }

  function receive(event: QueueEventPayload): void {
    if (event.reason === 'host_retired') {
      if (event.id === lastId) lostId = lastId;
      if (page.view.initialHydrationReady) reportLostMessage();
    } else {
      page.view.dispatchUiEvent(() => settle(event));
    }
  }

  /** Reports a lost message in the folder that the student has switched to, where its bubble does not show. */
  function reportLostMessage(): void {
    if (lostId === undefined) return;
    if (lostId === waiting?.id) clearQueuedBubble();
    lostId = undefined;
    page.column.appendErrorMessage(t('queue.droppedRetired'));
  }

  function takeBackUnsent(message: UnsentMessage): void {
    page.composer.takeBack(message);
    zolt.unsentTakenBack(message.id);
  }

  function settle({ id, kind, unsentMessage }: QueueEventPayload): void {
    if (id !== waiting?.id) return;
    const hasStarted = kind === 'started';
    clearQueuedBubble(!hasStarted);
    if (!hasStarted) {
      if (unsentMessage) takeBackUnsent(unsentMessage);
      page.column.appendErrorMessage(t('queue.dropped'));
      return;
    }
    waitingTurnStartedAt = performance.now();
    page.turn.expectTurn();
    page.conversation.setInflight(true);
  }

  return {
    verbs: {
      get queuedMessageId() {
        return waiting?.id;
      },
      get queuedBubble() {
        return waiting?.bubble;
      },
      markAsWaiting,
      restoreWaitingMessage: ({ id, text, attachments }) =>
        markAsWaiting(page.column.appendUserMessage(text, attachments), id),
      takeBackUnsent,
      clearQueuedBubble,
      get isStopping() {
        return isStopping;
      },
      stopTurn,
    },
    start() {
      zolt.onQueueEvent(receive);
    },
    signInChanged() {
      lastId = undefined;
      lostId = undefined;
    },
    turnEnded() {
      isStopping = false;
      waitingTurnStartedAt = Number.NEGATIVE_INFINITY; // a click on stop is now meant for the next turn
    },
    columnCleared() {
      isStopping = false;
      clearQueuedBubble();
    },
    conversationShown: reportLostMessage,
  };
}
