/** Watches whether what a view's page sends to the window keeps that from answering. */
export interface MessageWatch {
  /** Times the window; once for each moment in which messages came. */
  onMessage(): Promise<void>;
  /** Ends what floods the window. */
  onFlood(): void;
}

const LATE_ANSWER_MS = 1_000;
/** Between large messages a busy window answers a little sooner now and then, but never so soon. */
const PROMPT_ANSWER_MS = 500;
/** Once, the window can be busy by itself. */
const MAX_LATE_ANSWERS = 2;
/** What a page has sent before its end still arrives. */
const EBB_MS = 5_000;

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
      if (isAsking || askedAt - endedAt < EBB_MS) return;
      isAsking = true;
      await askWindow().catch(() => {}); // its page is just changing
      isAsking = false;
      const answeredAfter = performance.now() - askedAt;
      if (answeredAfter < PROMPT_ANSWER_MS) lateAnswers = 0;
      if (answeredAfter > LATE_ANSWER_MS) lateAnswers += 1;
      if (lateAnswers === MAX_LATE_ANSWERS) onFlood();
    },
    onFlood,
  };
}
