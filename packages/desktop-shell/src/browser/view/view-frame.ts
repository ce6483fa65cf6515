import type { ViewBounds } from '../../shell';
import type { PageTarget } from '../page-target';

/** Longer than a page takes to move the focus after a click. */
const KEY_GUARD_MS = 1_000;

/** What a page needs to ask servers of this computer; each browser knows some of these. */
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
  /** Gives the keys to the page that has come into the frame, if the person is there. */
  handKeysOn(): void;
  /** For a moment, keys keep going where the person is writing, whatever the page does. */
  guardKeys(): Promise<void>;
  /**
   * Shows the frame for a picture, also a hidden one and over dialogs, until there is no opacity any more. Clicks go to
   * what the person sees there before and after.
   */
  lift(opacity?: number): void;
  remove(): void;
}

/**
 * Adds a frame over the page. Its own process, new windows, downloads, the place of the window, and everything that
 * a page has to ask the person for stay closed to what it shows, but for the given permissions.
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
    handKeysOn: () => tell(handKeysOn),
    guardKeys: () => page.ask('Runtime.callFunctionOn', callOf(guardKeys, [KEY_GUARD_MS])),
    lift: (opacity) => tell(liftFrame, opacity),
    remove: () => tell(removeFrame),
  };
}

// The texts of these functions travel to the page.

function createFrame(permissions: readonly string[]): FrameElement {
  const frame = document.createElement('iframe');
  frame.sandbox = 'allow-forms allow-modals allow-pointer-lock allow-same-origin allow-scripts';
  // Without the star they would hold for the frame's first address alone, and it has none.
  frame.allow = ['autoplay', 'clipboard-write', 'gamepad', ...permissions]
    .map((name) => `${name} *`)
    .join('; ');
  Object.assign(frame.style, {
    position: 'fixed',
    border: '0',
    // What a window of its own would give to a page without colours, in the theme that the page follows.
    background: 'Canvas',
    colorScheme: 'light dark',
  });
  // Those who cannot see the view find it as a part of the window.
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
  this.ariaLabel = name; // a title would lie over the page whenever the mouse rests there
  this.parentElement.ariaLabel = name;
}

function focusFrame(this: FrameElement): void {
  this.focus();
}

function handKeysOn(this: FrameElement): void {
  if (document.activeElement !== this) return;
  this.blur();
  this.focus();
}

function guardKeys(this: FrameElement, forMs: number): void {
  const holder = document.activeElement;
  if (holder === this) return; // the person is in the view
  const takeBack = () => {
    if (document.activeElement === this) holder?.focus();
  };
  const giveBack = () => void setTimeout(takeBack); // the focus is still on its way
  window.addEventListener('blur', giveBack);
  setTimeout(() => window.removeEventListener('blur', giveBack), forMs);
}

function liftFrame(this: FrameElement, opacity?: number): void {
  const landmark = this.parentElement;
  landmark.popover = null; // whatever has opened since the last time lies above it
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
