/** Shares the thread with the rest of the app while a search runs, and ends one that takes too long. */
export interface SearchClock {
  /** Whether the search has held the thread long enough. */
  isDue(): boolean;
  /** Lets the rest of the app work; false when the search should end. */
  rest(): Promise<boolean>;
  isOver(): boolean;
}

const SLICE_MS = 25;
const MAX_SEARCH_MS = 10_000;

export function createSearchClock(): SearchClock {
  const endsAt = performance.now() + MAX_SEARCH_MS;
  let restedAt = performance.now();
  const isOver = () => restedAt >= endsAt;
  return {
    isDue: () => performance.now() - restedAt >= SLICE_MS,
    async rest() {
      await new Promise((resolve) => setTimeout(resolve));
      restedAt = performance.now();
      return !isOver();
    },
    isOver,
  };
}
