/** Tells a page that goes on without end from one that only has much to say. */
export interface FloodGate {
  /** Each of these two answers true once it was called too often. */
  questionOpened(): boolean;
  lineWritten(): boolean;
  questionClosed(): void;
}

const MAX_QUESTIONS_IN_A_ROW = 30;
const PAUSE_BETWEEN_QUESTIONS_MS = 1_000;
const MAX_LINES = 20_000;
const LINES_SPAN_MS = 5_000;

export function createFloodGate(now: () => number = Date.now): FloodGate {
  let questions = 0;
  let closedAt = 0;
  let lines = 0;
  let spanEnd = 0;

  return {
    questionOpened() {
      questions = now() - closedAt < PAUSE_BETWEEN_QUESTIONS_MS ? questions + 1 : 1;
      return questions > MAX_QUESTIONS_IN_A_ROW;
    },
    questionClosed() {
      closedAt = now();
    },
    lineWritten() {
      if (now() > spanEnd) {
        spanEnd = now() + LINES_SPAN_MS;
        lines = 0;
      }
      lines += 1;
      return lines > MAX_LINES;
    },
  };
}
