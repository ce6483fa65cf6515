import type { BridgeRuntime } from '../shell';

export interface SystemTheme {
  isDark: boolean;
  forcedColors: boolean;
  /** The system's colours for the ground and the text of a window, as #rrggbbaa. */
  window: string;
  windowText: string;
}

export interface GuardSettings {
  minWidth: number;
  minHeight: number;
}

/** The guard's own messages, which no handler of the app sees. */
export const GUARD_CHANNELS = {
  navigate: 'shell:navigate',
  theme: 'shell:theme',
  key: 'shell:key',
  message: 'shell:message',
  flood: 'shell:flood',
} as const;

/**
 * Makes an app's window of a browser's: keeps the browser's own ways out of the page closed, keeps the smallest
 * size, and reports the system's theme. Its text travels to the page, so that it uses nothing from outside itself.
 */
export function guardWindow(
  bridge: BridgeRuntime,
  settings: GuardSettings,
  channels: typeof GUARD_CHANNELS,
): void {
  const RESIZE_PAUSE_MS = 200;
  const FLOOD_SPAN_MS = 5_000;
  const MAX_MESSAGES = 20_000;
  const MESSAGE_PAUSE_MS = 1_000;

  function tellTheme(): void {
    const theme: SystemTheme = {
      isDark: darkScheme.matches,
      forcedColors: forcedColors.matches,
      window: systemColor('Canvas'),
      windowText: systemColor('CanvasText'),
    };
    bridge.send(channels.theme, theme);
  }

  function systemColor(name: string): string {
    const probe = window.document.createElement('i');
    probe.style.color = name;
    window.document.documentElement.append(probe);
    const [red, green, blue] = window.getComputedStyle(probe).color.match(/\d+/g) ?? [];
    probe.remove();
    return `#${[red, green, blue, 255].map((part) => Number(part).toString(16).padStart(2, '0')).join('')}`;
  }

  const darkScheme = window.matchMedia('(prefers-color-scheme: dark)');
  const forcedColors = window.matchMedia('(forced-colors: active)');
  window.addEventListener('DOMContentLoaded', () => {
    tellTheme();
    darkScheme.addEventListener('change', tellTheme);
    forcedColors.addEventListener('change', tellTheme);
    window.addEventListener('focus', tellTheme); // system colours change without an event, in another window
  });

  window.navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || event.navigationType === 'reload') return;
    event.preventDefault();
    bridge.send(channels.navigate, url);
  });

  // What follows comes last in the page's order of events, so that the page may use these keys, clicks and
  // drops for itself. Asking for a window of one's own is refused and reported by the browser.
  function keepLinkInWindow(event: PageEvent): void {
    const asksForWindow = event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1;
    const link = asksForWindow && !event.defaultPrevented && event.target?.closest?.('a[href]');
    if (!link) return;
    event.preventDefault();
    window.open(link.href);
  }
  window.addEventListener('click', keepLinkInWindow);
  window.addEventListener('auxclick', keepLinkInWindow);
  window.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.repeat || !(event.ctrlKey || event.metaKey)) return;
    // In a Korean keyboard's state the key is a Korean letter, but its place stays.
    const key = /^[\x20-\x7e]$/.test(event.key) ? event.key : event.code.replace('Key', '');
    if (key.length !== 1) return;
    // The browser would open windows and files of its own.
    if (/^[nto]$/i.test(key)) event.preventDefault();
    bridge.send(channels.key, `CmdOrCtrl+${event.shiftKey ? 'Shift+' : ''}${key.toUpperCase()}`);
  });
  window.addEventListener('dragover', (event) => {
    if (event.defaultPrevented || !event.dataTransfer) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  });

  // Nobody reads what a view's page sends to the window, but the window would be busy with it.
  const endedPages = new WeakSet<object>();
  let messageCount = 0;
  let spanEnd = 0;
  let toldAt = 0;
  window.addEventListener('message', ({ source }) => {
    if (!source || endedPages.has(source)) return; // what a page has sent before its end still arrives
    if (performance.now() > spanEnd) {
      spanEnd = performance.now() + FLOOD_SPAN_MS;
      messageCount = 0;
    }
    messageCount += 1;
    if (messageCount === MAX_MESSAGES) {
      endedPages.add(source);
      bridge.send(channels.flood);
    }
    if (performance.now() - toldAt < MESSAGE_PAUSE_MS) return;
    toldAt = performance.now();
    bridge.send(channels.message);
  });

  let resizePause: ReturnType<typeof setTimeout> | undefined;
  window.addEventListener('resize', () => {
    clearTimeout(resizePause);
    resizePause = setTimeout(() => {
      const width = Math.max(window.outerWidth, settings.minWidth);
      const height = Math.max(window.outerHeight, settings.minHeight);
      if (width > window.outerWidth || height > window.outerHeight) window.resizeTo(width, height);
    }, RESIZE_PAUSE_MS);
  });
}

// What the guard uses of the page; this module is compiled for the main process, which knows no pages.
declare const window: {
  document: {
    documentElement: { append(element: PageElement): void };
    createElement(tag: string): PageElement;
  };
  navigation: { addEventListener(type: 'navigate', listener: (event: NavigateEvent) => void): void };
  outerWidth: number;
  outerHeight: number;
  addEventListener(type: string, listener: (event: PageEvent) => void): void;
  getComputedStyle(element: PageElement): { color: string };
  matchMedia(query: string): {
    matches: boolean;
    addEventListener(type: 'change', listener: () => void): void;
  };
  open(url: string): void;
  resizeTo(width: number, height: number): void;
};

interface PageElement {
  style: { color: string };
  remove(): void;
}

interface PageEvent {
  defaultPrevented: boolean;
  key: string;
  code: string;
  repeat: boolean;
  button: number;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
  dataTransfer: { dropEffect: string } | null;
  /** Of a message: the window that sent it, unless its page has gone. */
  source: object | null;
  target: { closest?(selector: string): { href: string } | null } | null;
  preventDefault(): void;
}

interface NavigateEvent {
  destination: { url: string; sameDocument: boolean };
  navigationType: string;
  preventDefault(): void;
}
