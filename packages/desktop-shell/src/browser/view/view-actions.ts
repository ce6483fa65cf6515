import { setTimeout as delay } from 'node:timers/promises';
import type { ViewBounds, ViewNavigation } from '../../shell';
import type { PageTarget } from '../page-target';

const SCRIPT_LIMIT_MS = 30_000;
/** A window that is minimised may paint nothing. */
const PICTURE_LIMIT_MS = 10_000;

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

/** Gives a part of the window's page as PNG, made smaller where it is wider; null when nothing is painted. */
export async function takePicture(
  windowPage: PageTarget,
  bounds: ViewBounds,
  maxWidth: number,
): Promise<Uint8Array | null> {
  const pixelRatio = Number(await runScript(windowPage, 'devicePixelRatio'));
  const { cssVisualViewport } = await windowPage.ask<LayoutMetrics>('Page.getLayoutMetrics');
  const { zoom } = cssVisualViewport; // the browser measures the clip as if the person had not enlarged the page
  const clip = {
    x: bounds.x * zoom,
    y: bounds.y * zoom,
    width: bounds.width * zoom,
    height: bounds.height * zoom,
    scale: Math.min(1, maxWidth / (bounds.width * pixelRatio)),
  };
  const picture = windowPage.ask<{ data: string }>('Page.captureScreenshot', { clip });
  const answer = await Promise.race([picture, delay(PICTURE_LIMIT_MS, null, { ref: false })]);
  return answer && Buffer.from(answer.data, 'base64');
}
