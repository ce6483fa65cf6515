/** Tells a search when to pause, so that the app stays responsive, and when to stop (after `MAX_SEARCH_MS`). */
export interface SearchClock {
  isPauseDue(): boolean;
  /** Lets other tasks of the app run. Resolves to false if the time limit has been reached. */
  pause(): Promise<boolean>;
  isOver(): boolean;
}

const SLICE_MS = 25;
const MAX_SEARCH_MS = 10_000;

export function createSearchClock(): SearchClock {
  const endsAt = performance.now() + MAX_SEARCH_MS;
  let pausedAt = performance.now();
  const isOver = () => pausedAt >= endsAt;
  return {
    isPauseDue: () => performance.now() - pausedAt >= SLICE_MS,
    async pause() {
      await new Promise((resolve) => setTimeout(resolve));
      pausedAt = performance.now();
      return !isOver();
    },
    isOver,
  };
}
