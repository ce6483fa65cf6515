import type { Page } from 'playwright';

/** The browser asks for the next frame only when it has time to paint it. */
export async function noteFrames(page: Page): Promise<void> {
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
