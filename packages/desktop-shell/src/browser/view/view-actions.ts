import { setTimeout as delay } from 'node:timers/promises';
import type { ViewBounds, ViewNavigation } from '../../shell';
import type { PageTarget } from '../page-target';
import { cutPicture } from './cut-picture';

const SCRIPT_LIMIT_MS = 30_000;
/** Limit for a screenshot: a minimised window may never paint. */
const PICTURE_LIMIT_MS = 10_000;
/** Limit for the next frame: a 3D game may need a second for its first one. */
const FRAME_LIMIT_MS = 3_000;
const NEXT_FRAME = 'new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => done())))';

interface Evaluated {
  result: { value?: unknown };
  exceptionDetails?: { text: string; exception?: { description?: string } };
}

interface LayoutMetrics {
  cssVisualViewport: { zoom: number };
}

/** Runs a script in the page as if the user had triggered it. */
export async function runScript(page: PageTarget, expression: string): Promise<unknown> {
  const how = { userGesture: true, awaitPromise: true, returnByValue: true };
  const outcome = page.ask<Evaluated>('Runtime.evaluate', { expression, ...how });
  const answer = await Promise.race([outcome, delay(SCRIPT_LIMIT_MS, null, { ref: false })]);
  if (!answer) throw new Error('The page does not answer.');
  const { exceptionDetails: failure, result } = answer;
  if (failure) throw new Error(failure.exception?.description?.split('\n', 1)[0] ?? failure.text);
  return result.value;
}

/** Bypasses service workers: they may return an old page, or one that the server does not allow in a frame. */
export function bypassServiceWorkers(page: PageTarget): void {
  page.tell('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
  page.tell('Network.setBypassServiceWorker', { bypass: true });
}

/** Ends the bypass, during which the browser reports every request: a page could flood the app with these reports. */
export function useServiceWorkers(page: PageTarget): void {
  page.tell('Network.disable');
}

export async function readHistory(
  windowPage: PageTarget,
): Promise<Pick<ViewNavigation, 'canGoBack' | 'canGoForward'>> {
  const { currentIndex, entries } = await windowPage.ask<History>('Page.getNavigationHistory');
  return { canGoBack: currentIndex > 0, canGoForward: currentIndex < entries.length - 1 };
}

export async function moveInHistory(windowPage: PageTarget, step: number): Promise<void> {
  const { currentIndex, entries } = await windowPage.ask<History>('Page.getNavigationHistory');
  const entry = entries[currentIndex + step];
  if (entry) windowPage.tell('Page.navigateToHistoryEntry', { entryId: entry.id });
}

interface History {
  currentIndex: number;
  entries: { id: number }[];
}

/** Waits until the page has painted its current content, but no longer than `FRAME_LIMIT_MS`. */
export async function waitForPaint(page: PageTarget): Promise<void> {
  const drawn = page.ask('Runtime.evaluate', { expression: NEXT_FRAME, awaitPromise: true });
  await Promise.race([drawn.catch(() => {}), delay(FRAME_LIMIT_MS, null, { ref: false })]); // the page may be replaced
}

/**
 * Returns a screenshot of the window's page that includes the given part, as a `data:` URL. Null if nothing is painted.
 * If the browser captured that part alone, the user would see it jump to the corner of the window for a moment.
 */
export async function takePicture(windowPage: PageTarget, part: ViewBounds): Promise<string | null> {
  const isSeen = await runScript(windowPage, 'document.visibilityState === "visible"');
  // A hidden window may paint only for a new size, hence the clip.
  const size = isSeen ? {} : { clip: await clipContaining(part, windowPage) };
  const picture = windowPage.ask<{ data: string }>('Page.captureScreenshot', {
    optimizeForSpeed: true,
    ...size,
  });
  const answer = await Promise.race([picture, delay(PICTURE_LIMIT_MS, null, { ref: false })]);
  return answer && `data:image/png;base64,${answer.data}`;
}

async function clipContaining({ x, y, width, height }: ViewBounds, windowPage: PageTarget): Promise<object> {
  const { cssVisualViewport } = await windowPage.ask<LayoutMetrics>('Page.getLayoutMetrics');
  const { zoom } = cssVisualViewport; // the browser ignores the zoom when it measures the clip
  return {
    x: 0,
    y: 0,
    width: Math.ceil((x + width) * zoom) + 1,
    height: Math.ceil((y + height) * zoom) + 1,
    scale: 1,
  };
}

/** Crops a screenshot of the window's page. Returns a PNG that is no wider than `maxWidth`. */
export async function cutOut(
  windowPage: PageTarget,
  picture: string,
  bounds: ViewBounds,
  maxWidth: number,
): Promise<Uint8Array> {
  const part = await runScript(
    windowPage,
    `(${cutPicture})("${picture}", ${JSON.stringify(bounds)}, ${maxWidth})`,
  );
  return Buffer.from(String(part).replace(/^.*,/, ''), 'base64');
}
