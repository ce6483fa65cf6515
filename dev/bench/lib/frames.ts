/*
 * Keeps a running maximum in a global variable of the page. `watchFrames` has to come first: it
 * creates the variable and starts the endless frame loop, and `longestPause` only reads the value.
 */
import type { Page } from 'playwright';

/** Starts measuring the longest pause between two frames. */
export async function watchFrames(page: Page): Promise<void> {
  await page.evaluate(`{
    globalThis.longestPauseMs = 0;
    let last = performance.now();
    requestAnimationFrame(function note() {
      const now = performance.now();
      longestPauseMs = Math.max(longestPauseMs, now - last);
      last = now;
      requestAnimationFrame(note);
    });
  }`);
}

export const longestPause = (page: Page) => page.evaluate<number>('longestPauseMs');
