/** Distinguishes a page that does something in an endless loop from one that only does it often. */
export interface FloodGate {
  /** This and the next three methods return true once the page has exceeded their limit. */
  questionOpened(): boolean;
  lineWritten(): boolean;
  windowAsked(): boolean;
  addressChanged(characters: number): boolean;
  questionClosed(): void;
}

const MAX_QUESTIONS_IN_A_ROW = 30;
const PAUSE_BETWEEN_QUESTIONS_MS = 1_000;
const SPAN_MS = 5_000;
const MAX_LINES = 20_000;
const MAX_WINDOWS = 200;
/** The browser limits how often a page may change its URL, but not how much memory the history takes. */
const MAX_ADDRESS_CHARACTERS = 2_000_000;

export function createFloodGate(now: () => number = Date.now): FloodGate {
  let questions = 0;
  let closedAt = 0;

  return {
    questionOpened() {
      questions = now() - closedAt < PAUSE_BETWEEN_QUESTIONS_MS ? questions + 1 : 1;
      return questions > MAX_QUESTIONS_IN_A_ROW;
    },
    questionClosed() {
      closedAt = now();
    },
    lineWritten: countPerSpan(MAX_LINES, now),
    windowAsked: countPerSpan(MAX_WINDOWS, now),
    addressChanged: countPerSpan(MAX_ADDRESS_CHARACTERS, now),
  };
}

function countPerSpan(most: number, now: () => number): (amount?: number) => boolean {
  let count = 0;
  let spanEnd = 0;
  return (amount = 1) => {
    if (now() > spanEnd) {
      spanEnd = now() + SPAN_MS;
      count = 0;
    }
    count += amount;
    return count > most;
  };
}
