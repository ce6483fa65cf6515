import { setTimeout as delay } from 'node:timers/promises';
import type { ViewBounds, ViewNavigation } from '../../shell';
import type { PageTarget } from '../page-target';
import { cutPicture } from './cut-picture';

const SCRIPT_LIMIT_MS = 30_000;
/** A window that is minimised may paint nothing. */
const PICTURE_LIMIT_MS = 10_000;
/** A game in 3D may need a second for its first picture. */
const FRAME_LIMIT_MS = 3_000;
const NEXT_FRAME = 'new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => done())))';

interface Evaluated {
  result: { value?: unknown };
  exceptionDetails?: { text: string; exception?: { description?: string } };
}

interface LayoutMetrics {
  cssVisualViewport: { zoom: number };
}

/** Runs a script in the page as if the person had caused it. */
export async function runScript(page: PageTarget, expression: string): Promise<unknown> {
  const how = { userGesture: true, awaitPromise: true, returnByValue: true };
  const outcome = page.ask<Evaluated>('Runtime.evaluate', { expression, ...how });
  const answer = await Promise.race([outcome, delay(SCRIPT_LIMIT_MS, null, { ref: false })]);
  if (!answer) throw new Error('The page does not answer.');
  const { exceptionDetails: failure, result } = answer;
  if (failure) throw new Error(failure.exception?.description?.split('\n', 1)[0] ?? failure.text);
  return result.value;
}

/** A service worker may answer with an old page, or with one that its server does not want in a frame. */
export function passWorkers(page: PageTarget): void {
  page.tell('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
  page.tell('Network.setBypassServiceWorker', { bypass: true });
}

/** As long as workers are passed by, the browser tells of every request: a page could keep everybody busy with them. */
export function heedWorkers(page: PageTarget): void {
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

/** Settles when the page has drawn what it shows by now, or gives no answer. */
export async function drawNext(page: PageTarget): Promise<void> {
  const drawn = page.ask('Runtime.evaluate', { expression: NEXT_FRAME, awaitPromise: true });
  await Promise.race([drawn.catch(() => {}), delay(FRAME_LIMIT_MS, null, { ref: false })]); // another page may come
}

/**
 * Gives a picture of the window's page that holds the given part, as an address; null when nothing is painted. Asked for
 * a part alone, the browser moves that to the corner of the window for a moment, on white, and the person sees it.
 */
export async function takePicture(windowPage: PageTarget, part: ViewBounds): Promise<string | null> {
  const isSeen = await runScript(windowPage, 'document.visibilityState === "visible"');
  const size = isSeen ? {} : { clip: await cornerWith(part, windowPage) }; // unseen, it often paints only for a new size
  const picture = windowPage.ask<{ data: string }>('Page.captureScreenshot', {
    optimizeForSpeed: true,
    ...size,
  });
  const answer = await Promise.race([picture, delay(PICTURE_LIMIT_MS, null, { ref: false })]);
  return answer && `data:image/png;base64,${answer.data}`;
}

async function cornerWith({ x, y, width, height }: ViewBounds, windowPage: PageTarget): Promise<object> {
  const { cssVisualViewport } = await windowPage.ask<LayoutMetrics>('Page.getLayoutMetrics');
  const { zoom } = cssVisualViewport; // the browser measures the clip as if the person had not enlarged the page
  return {
    x: 0,
    y: 0,
    width: Math.ceil((x + width) * zoom) + 1,
    height: Math.ceil((y + height) * zoom) + 1,
    scale: 1,
  };
}

/** Gives a part of a picture of the window's page as PNG, made smaller where it is wider. */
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
