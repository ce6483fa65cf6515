import type { ViewBounds } from '../../shell';
import type { PageTarget } from '../page-target';

/** The frame in the window's page that shows a view. */
export interface ViewFrame {
  readonly frameId: string;
  place(bounds: ViewBounds): void;
  show(isVisible: boolean): void;
  remove(): void;
}

/**
 * Adds a frame over the page. Its own process, new windows, downloads, the place of the window, and everything that
 * a page has to ask the person for stay closed to what it shows.
 */
export async function addViewFrame(page: PageTarget): Promise<ViewFrame> {
  const expression = `(${createFrame})()`;
  const { result } = await page.ask<{ result: { objectId: string } }>('Runtime.evaluate', { expression });
  const { objectId } = result;
  const { node } = await page.ask<{ node: { frameId: string } }>('DOM.describeNode', { objectId });

  function tell(action: (this: FrameElement, ...args: never[]) => void, ...args: unknown[]): void {
    const values = args.map((value) => ({ value }));
    page.tell('Runtime.callFunctionOn', { objectId, functionDeclaration: `${action}`, arguments: values });
  }

  return {
    frameId: node.frameId,
    place: (bounds) => tell(placeFrame, bounds),
    show: (isVisible) => tell(showFrame, isVisible),
    remove: () => tell(removeFrame),
  };
}

// The texts of these functions travel to the page.

function createFrame(): FrameElement {
  const frame = document.createElement('iframe');
  frame.sandbox = 'allow-forms allow-modals allow-pointer-lock allow-same-origin allow-scripts';
  frame.allow = 'autoplay; clipboard-write; gamepad';
  Object.assign(frame.style, {
    position: 'fixed',
    border: '0',
    visibility: 'hidden',
    // What a window of its own would give to a page without colours.
    background: 'white',
    colorScheme: 'light dark',
  });
  document.documentElement.append(frame);
  return frame;
}

function placeFrame(this: FrameElement, { x, y, width, height }: ViewBounds): void {
  Object.assign(this.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
}

function showFrame(this: FrameElement, isVisible: boolean): void {
  this.style.visibility = isVisible ? 'visible' : 'hidden';
}

function removeFrame(this: FrameElement): void {
  this.remove();
}

interface FrameElement {
  sandbox: string;
  allow: string;
  style: Record<string, string>;
  remove(): void;
}

declare const document: {
  documentElement: { append(element: FrameElement): void };
  createElement(tag: 'iframe'): FrameElement;
};
