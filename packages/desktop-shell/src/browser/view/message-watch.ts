/** Detects when messages from views keep the window's page from responding. */
export interface MessageWatch {
  /** Call this when messages arrive. Measures how long the window's page takes to respond. */
  onMessage(): Promise<void>;
  /** Call this when messages flood the window. Ends the pages in all views. */
  onFlood(): void;
}

const LATE_ANSWER_MS = 1_000;
/**
 * Only a response this fast resets the count of late ones: between large messages, even a flooded window sometimes
 * responds within `LATE_ANSWER_MS`.
 */
const PROMPT_ANSWER_MS = 500;
/** A single late response can have another cause. */
const MAX_LATE_ANSWERS = 2;
/** Messages that a page sent before it ended still arrive during this time. */
const IGNORE_AFTER_FLOOD_MS = 5_000;

export function createMessageWatch(askWindow: () => Promise<unknown>, endViews: () => void): MessageWatch {
  let isAsking = false;
  let lateAnswers = 0;
  let endedAt = Number.NEGATIVE_INFINITY;

  function onFlood(): void {
    lateAnswers = 0;
    endedAt = performance.now();
    endViews();
  }

  return {
    async onMessage() {
      const askedAt = performance.now();
      if (isAsking || askedAt - endedAt < IGNORE_AFTER_FLOOD_MS) return;
      isAsking = true;
      await askWindow().catch(() => {}); // the window's page is just reloading
      isAsking = false;
      const answeredAfter = performance.now() - askedAt;
      if (answeredAfter < PROMPT_ANSWER_MS) lateAnswers = 0;
      if (answeredAfter > LATE_ANSWER_MS) lateAnswers += 1;
      if (lateAnswers === MAX_LATE_ANSWERS) onFlood();
    },
    onFlood,
  };
}
