import type { UnsentMessage } from '@zolt/agent-protocol/conversation';
import type { HydratedWaitingMessage, QueueEventPayload } from '@zolt/agent-runtime/protocol/chat';
import type { Needs, PageModule } from '../page';
import { DOUBLE_CLICK_MS } from '../widgets/stray-clicks';
import { markBubbleQueued, type WaitingMessage } from './waiting-message';

/** The one message that can wait for the running turn to end, and what becomes of it. */
export interface MessageQueue {
  readonly queuedMessageId: string | undefined;
  readonly queuedBubble: HTMLElement | undefined;
  markAsWaiting(bubble: HTMLElement, id: string): void;
  /** Shows the message that waits in a conversation which is drawn anew. */
  restoreWaitingMessage(message: HydratedWaitingMessage): void;
  /** Puts a message that has waited in vain into the message box. */
  takeBackUnsent(message: UnsentMessage): void;
  clearQueuedBubble(remove?: boolean): void;
  /** The student has asked the running turn to stop. */
  readonly isStopping: boolean;
  /** Asks the open conversation's turn to stop; one that cannot be stopped goes on, and the page goes on saying so. */
  stopTurn(): void;
}

export function createMessageQueue(
  page: Needs<'column' | 'composer' | 'conversation' | 'turn' | 'view'>,
): PageModule<MessageQueue> {
  const { zolt, t } = page;
  let waiting: WaitingMessage | undefined;
  /** The message that waited last; the student may have left for a folder where it cannot run. */
  let lastId: string | undefined;
  let lostId: string | undefined;
  /** When a message that had waited got its turn. */
  let succeededAt = Number.NEGATIVE_INFINITY;
  let isStopping = false;

  function markAsWaiting(bubble: HTMLElement, id: string): void {
    bubble.parentElement?.append(bubble); // the running turn may have gone on below it meanwhile
    lastId = id;
    waiting = markBubbleQueued({ id, bubble, t, onSendNow: stopTurn, onWithdraw: () => void withdraw() });
    page.column.scrollToBottom();
    page.composer.updateSendState();
  }

  async function withdraw(): Promise<void> {
    if (!page.view.initialHydrationReady) return; // another conversation's message may be the one that waits
    const withdrawn = waiting;
    const message = await zolt.withdrawQueuedTurn();
    if (!message || waiting !== withdrawn) return; // it has just started, or another conversation is open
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
    // The second half of a double click was meant for the turn before.
    if (performance.now() - succeededAt < DOUBLE_CLICK_MS) return;
    const conversationId = page.conversation.activeClientId ?? '';
    isStopping = true;
    zolt.cancelTurn({ conversationId }).catch(() => {
      isStopping = false; // it goes on, and the page shows that
    });
  }

  function receive(event: QueueEventPayload): void {
    if (event.reason === 'host_retired') {
      if (event.id === lastId) lostId = lastId;
      if (page.view.initialHydrationReady) tellOfLoss();
    } else {
      page.view.dispatchUiEvent(() => settle(event));
    }
  }

  /** In the folder that the student has come to, where the message itself does not show any more. */
  function tellOfLoss(): void {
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
    succeededAt = performance.now();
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
      succeededAt = Number.NEGATIVE_INFINITY; // whoever stops the next turn means that one
    },
    columnCleared() {
      isStopping = false;
      clearQueuedBubble();
    },
    conversationShown: tellOfLoss,
  };
}
