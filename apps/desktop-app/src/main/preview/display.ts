import type { PreviewBounds } from '@zolt/agent-runtime/protocol/preview';
import type { ShellView, ShellWindow, Unsubscribe, ViewEvent, ViewOptions } from '@zolt/desktop-shell/shell';
import { isSamePage } from './loopback-url';

export interface ShownPage {
  kind: 'work' | 'lesson' | 'web';
  url: string;
  /** The URL after the latest navigation inside the page. */
  currentUrl?: string;
  hasFailed?: boolean;
}

/** Shows one page at a time in a view of the open window. */
export interface Display {
  readonly page: ShownPage | undefined;
  readonly view: ShellView | undefined;
  /** Whether the URL was loaded last and has not failed, even if its page has navigated since. */
  isShowing(url: string): boolean;
  /** Loads a page, even while the view is hidden. Does nothing without a window. */
  put(page: ShownPage): void;
  place(bounds: PreviewBounds | undefined, isVisible: boolean): void;
  clear(): void;
}

export interface DisplayOptions {
  getWindow(): ShellWindow | null;
  viewOptionsFor(kind: ShownPage['kind']): ViewOptions;
  onEvent(event: ViewEvent): void;
  onWindowClosed(): void;
}

/** Size of a page that loads before the preview has its bounds, since its scripts may measure the window. */
const FIRST_BOUNDS: PreviewBounds = { x: 0, y: 0, width: 800, height: 600 };

export function createDisplay({
  getWindow,
  viewOptionsFor,
  onEvent,
  onWindowClosed,
}: DisplayOptions): Display {
  let page: ShownPage | undefined;
  let view: ShellView | undefined;
  let window: ShellWindow | undefined;
  let leaveWindow: Unsubscribe = () => {};

  function clear(): void {
    leaveWindow();
    view?.close();
    view = undefined;
    page = undefined;
  }

  /** Returns the open window's view. Creates a new one for a new window, and when switching to or from a web page. */
  function openFor({ kind }: ShownPage): ShellView | undefined {
    const current = getWindow();
    if (!current) return undefined;
    const isOfKind = (page?.kind === 'web') === (kind === 'web');
    if (view && isOfKind && window === current) return view;
    clear();
    const opened = current.createView(viewOptionsFor(kind));
    view = opened;
    window = current;
    leaveWindow = current.on('closed', () => {
      clear();
      onWindowClosed();
    });
    opened.on((event) => {
      if (view === opened) onEvent(event);
    });
    opened.setBounds(FIRST_BOUNDS);
    return opened;
  }

  return {
    get page() {
      return page;
    },
    get view() {
      return view;
    },
    isShowing: (url) => page !== undefined && isSamePage(page.url, url) && !page.hasFailed,
    put(next) {
      const opened = openFor(next);
      if (!opened) return;
      page = next;
      opened.load(next.url).catch(() => undefined); // the view reports failures as events
    },
    place(bounds, isVisible) {
      if (bounds) view?.setBounds(toWholePixels(bounds));
      view?.setVisible(bounds !== undefined && isVisible);
    },
    clear,
  };
}

function toWholePixels({ x, y, width, height }: PreviewBounds): PreviewBounds {
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.max(0, Math.round(width)),
    height: Math.max(0, Math.round(height)),
  };
}
