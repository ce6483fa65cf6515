/** The decision and the reason to report when a card closes without the student. */
export interface CardEnd<Decision> {
  decision: Decision;
  reason: string;
}

/** Cards that wait for the student's decision. Each card closes only once. */
export interface WaitingCards<Card, Decision> {
  /** Shows a card and waits until it closes. An open card with the same conversation and id is closed first. */
  ask(
    card: Card,
    onAbort: CardEnd<Decision>,
    onReplaced: CardEnd<Decision>,
    signal?: AbortSignal,
  ): Promise<Decision>;
  /** Closes a card with the student's decision. Does nothing if the card is closed already. */
  decide(conversationId: string, id: string, decision: Decision): void;
  closeConversation(conversationId: string, endOf: (card: Card) => CardEnd<Decision>): void;
  /** The open cards, oldest first. */
  waiting(): Card[];
}

export interface WaitingCardsOptions<Card, Decision> {
  idOf(card: Card): string;
  onShown(card: Card): void;
  /** `reason` is absent when the student decided. */
  onClosed(card: Card, decision: Decision, reason?: string): void;
}

export function createWaitingCards<Card extends { conversationId: string }, Decision>(
  options: WaitingCardsOptions<Card, Decision>,
): WaitingCards<Card, Decision> {
  interface Entry {
    card: Card;
    settle(decision: Decision, reason?: string): void;
  }
  const entries = new Map<string, Entry>();
  const keyOf = (conversationId: string, id: string) => `${conversationId}:${id}`;

  return {
    ask(card, onAbort, onReplaced, signal) {
      const key = keyOf(card.conversationId, options.idOf(card));
      entries.get(key)?.settle(onReplaced.decision, onReplaced.reason);
      if (signal?.aborted) return Promise.resolve(onAbort.decision);

      return new Promise((resolve) => {
        const abort = () => entry.settle(onAbort.decision, onAbort.reason);
        const entry: Entry = {
          card,
          settle(decision, reason) {
            if (entries.get(key) !== entry) return;
            entries.delete(key);
            signal?.removeEventListener('abort', abort);
            options.onClosed(card, decision, reason);
            resolve(decision);
          },
        };
        entries.set(key, entry);
        signal?.addEventListener('abort', abort, { once: true });
        options.onShown(card);
      });
    },
    decide: (conversationId, id, decision) => entries.get(keyOf(conversationId, id))?.settle(decision),
    closeConversation(conversationId, endOf) {
      for (const { card, settle } of [...entries.values()]) {
        if (card.conversationId !== conversationId) continue;
        const { decision, reason } = endOf(card);
        settle(decision, reason);
      }
    },
    waiting: () => [...entries.values()].map(({ card }) => card),
  };
}
