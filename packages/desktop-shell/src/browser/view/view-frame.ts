import type { ViewBounds } from '../../shell';
import type { PageTarget } from '../page-target';

/** Longer than a page takes to move the focus after a click. */
const FOCUS_GUARD_MS = 1_000;

/** Permissions for requests to local servers. Which of these names work depends on the browser. */
export const LOCAL_NETWORK_PERMISSIONS = [
  'local-network-access',
  'local-network',
  'loopback-network',
] as const;

/** The frame in the window's page that shows a view. */
export interface ViewFrame {
  readonly frameId: string;
  place(bounds: ViewBounds): void;
  show(isVisible: boolean): void;
  name(name: string): void;
  focus(): void;
  /** Passes the focus from the frame to the page that it now shows. Does nothing if the focus is elsewhere. */
  passFocusOn(): void;
  /** For a moment, keeps the page in the frame from taking the focus. */
  guardFocus(): Promise<void>;
  /**
   * For a screenshot, shows even a hidden frame above everything else, with this opacity. Clicks pass through the
   * frame. Call this without an opacity to undo it.
   */
  setCaptureOpacity(opacity?: number): void;
  remove(): void;
}

/**
 * Adds a frame over the window's page. Pages in the frame cannot open windows, download files or navigate the window.
 * They can use nothing that needs the user's permission, except for `permissions`.
 */
export async function addViewFrame(page: PageTarget, permissions: readonly string[]): Promise<ViewFrame> {
  const expression = `(${createFrame})(${JSON.stringify(permissions)})`;
  const { result } = await page.ask<{ result: { objectId: string } }>('Runtime.evaluate', { expression });
  const { objectId } = result;
  const { node } = await page.ask<{ node: { frameId: string } }>('DOM.describeNode', { objectId });

  type FrameAction = (this: FrameElement, ...args: never[]) => void;
  const callOf = (action: FrameAction, args: unknown[]) => ({
    objectId,
    functionDeclaration: `${action}`,
    arguments: args.map((value) => ({ value })),
  });
  const tell = (action: FrameAction, ...args: unknown[]) =>
    page.tell('Runtime.callFunctionOn', callOf(action, args));

  return {
    frameId: node.frameId,
    place: (bounds) => tell(placeFrame, bounds),
    show: (isVisible) => tell(showFrame, isVisible),
    name: (name) => tell(nameFrame, name),
    focus: () => tell(focusFrame),
    passFocusOn: () => tell(passFocusOn),
    guardFocus: () => page.ask('Runtime.callFunctionOn', callOf(guardFocus, [FOCUS_GUARD_MS])),
    setCaptureOpacity: (opacity) => tell(setCaptureOpacity, opacity),
    remove: () => tell(removeFrame),
  };
}

// These functions run in the page, which receives only their source code.

function createFrame(permissions: readonly string[]): FrameElement {
  const frame = document.createElement('iframe');
  frame.sandbox = 'allow-forms allow-modals allow-pointer-lock allow-same-origin allow-scripts';
  // The asterisk grants a permission to all pages in the frame. Without it, only the origin of the frame's `src` would
  // get the permission, and this frame has no `src`.
  frame.allow = ['autoplay', 'clipboard-write', 'gamepad', ...permissions]
    .map((name) => `${name} *`)
    .join('; ');
  Object.assign(frame.style, {
    position: 'fixed',
    border: '0',
    // Pages without colours get the same background as in a browser window, in the theme that they follow.
    background: 'Canvas',
    colorScheme: 'light dark',
  });
  // Lets screen readers find the view as a landmark of the window.
  const landmark = document.createElement('section');
  landmark.style.visibility = 'hidden';
  landmark.append(frame);
  document.documentElement.append(landmark);
  return frame;
}

function placeFrame(this: FrameElement, { x, y, width, height }: ViewBounds): void {
  Object.assign(this.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
}

function showFrame(this: FrameElement, isVisible: boolean): void {
  this.parentElement.style.visibility = isVisible ? 'visible' : 'hidden';
}

function nameFrame(this: FrameElement, name: string): void {
  this.ariaLabel = name; // unlike a `title`, this shows no tooltip over the page
  this.parentElement.ariaLabel = name;
}

function focusFrame(this: FrameElement): void {
  this.focus();
}

function passFocusOn(this: FrameElement): void {
  if (document.activeElement !== this) return;
  this.blur();
  this.focus();
}

function guardFocus(this: FrameElement, forMs: number): void {
  const focused = document.activeElement;
  if (focused === this) return; // the user is in the view
  const takeBack = () => {
    if (document.activeElement === this) focused?.focus();
  };
  const giveBack = () => void setTimeout(takeBack); // when `blur` fires, the focus has not arrived yet
  window.addEventListener('blur', giveBack);
  setTimeout(() => window.removeEventListener('blur', giveBack), forMs);
}

function setCaptureOpacity(this: FrameElement, opacity?: number): void {
  const landmark = this.parentElement;
  landmark.popover = null; // closes the popover: only a new one gets above everything that has opened since
  if (opacity === undefined) Object.assign(this.style, { visibility: '', opacity: '', pointerEvents: '' });
  else {
    Object.assign(this.style, { visibility: 'visible', opacity: String(opacity), pointerEvents: 'none' });
    landmark.popover = 'manual';
    landmark.showPopover();
  }
}

function removeFrame(this: FrameElement): void {
  this.parentElement.remove();
}

interface PageElement {
  style: Record<string, string>;
  ariaLabel: string;
  popover: 'manual' | null;
  showPopover(): void;
  append(element: PageElement): void;
  remove(): void;
}

interface FrameElement extends PageElement {
  sandbox: string;
  allow: string;
  parentElement: PageElement;
  focus(): void;
  blur(): void;
}

declare const document: {
  activeElement: FrameElement | null;
  documentElement: PageElement;
  createElement(tag: 'iframe'): FrameElement;
  createElement(tag: 'section'): PageElement;
};

declare const window: Record<
  'addEventListener' | 'removeEventListener',
  (type: 'blur', listener: () => void) => void
>;
