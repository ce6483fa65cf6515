import type { PreviewBounds } from '@zolt/agent-runtime/protocol/preview';
import type { ShellView, ShellWindow, Unsubscribe, ViewEvent, ViewOptions } from '@zolt/desktop-shell/shell';

/** What a view shows. */
export interface Picture {
  kind: 'work' | 'lesson' | 'web';
  url: string;
  /** Where its page has gone by itself. */
  led?: string;
  hasFailed?: boolean;
}

/** Shows one picture at a time, in a view of the open window. */
export interface Display {
  readonly picture: Picture | undefined;
  readonly view: ShellView | undefined;
  /** Whether the page of that address is there, wherever it has gone since. */
  isShowing(url: string): boolean;
  /** Loads a page, also while nobody can see it. Does nothing without a window. */
  put(picture: Picture): void;
  place(bounds: PreviewBounds | undefined, isVisible: boolean): void;
  clear(): void;
}

export interface DisplayOptions {
  getWindow(): ShellWindow | null;
  viewOptionsFor(kind: Picture['kind']): ViewOptions;
  onEvent(event: ViewEvent): void;
  onWindowClosed(): void;
}

/** For a page that begins before there is room for it: it may measure itself. */
const FIRST_BOUNDS: PreviewBounds = { x: 0, y: 0, width: 800, height: 600 };

export function createDisplay({
  getWindow,
  viewOptionsFor,
  onEvent,
  onWindowClosed,
}: DisplayOptions): Display {
  let picture: Picture | undefined;
  let view: ShellView | undefined;
  let window: ShellWindow | undefined;
  let leaveWindow: Unsubscribe = () => {};

  function clear(): void {
    leaveWindow();
    view?.close();
    view = undefined;
    picture = undefined;
  }

  /** The view of the open window: the one there is, or a new one where a page from the web comes or goes. */
  function openFor({ kind }: Picture): ShellView | undefined {
    const current = getWindow();
    if (!current) return undefined;
    const isOfKind = (picture?.kind === 'web') === (kind === 'web');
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
    get picture() {
      return picture;
    },
    get view() {
      return view;
    },
    isShowing: (url) => picture?.url === url && !picture.hasFailed,
    put(next) {
      const opened = openFor(next);
      if (!opened) return;
      picture = next;
      opened.load(next.url).catch(() => undefined); // the view reports it as an event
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
