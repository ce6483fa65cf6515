import type { BridgeRuntime } from '../shell';

export interface SystemTheme {
  isDark: boolean;
  forcedColors: boolean;
  /** The system's colours for the background and text of a window, as #rrggbbaa. */
  window: string;
  windowText: string;
}

export interface GuardSettings {
  minWidth: number;
  minHeight: number;
}

/** Channels of the guard's own messages, which the window handles itself. */
export const GUARD_CHANNELS = {
  navigate: 'shell:navigate',
  theme: 'shell:theme',
  key: 'shell:key',
  message: 'shell:message',
  flood: 'shell:flood',
} as const;

/**
 * Makes a browser window behave like an app window: keeps it on its page, enforces the minimum size, and reports the
 * system's theme. Runs in the page, which receives only the source code of this function.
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

  function reportTheme(): void {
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
    reportTheme();
    darkScheme.addEventListener('change', reportTheme);
    forcedColors.addEventListener('change', reportTheme);
    // No event reports new system colours. The user changes them in another window, and then returns to this one.
    window.addEventListener('focus', reportTheme);
  });

  window.navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || event.navigationType === 'reload') return;
    event.preventDefault();
    bridge.send(channels.navigate, url);
  });

  // Listeners on the page's elements run before these, so the page can handle keys, clicks and drops itself.
  function keepLinkInWindow(event: PageEvent): void {
    const asksForWindow = event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1;
    const link = asksForWindow && !event.defaultPrevented && event.target?.closest?.('a[href]');
    if (!link) return;
    event.preventDefault();
    window.open(link.href); // the browser blocks this window, and reports its URL
  }
  window.addEventListener('click', keepLinkInWindow);
  window.addEventListener('auxclick', keepLinkInWindow);
  window.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.repeat || !(event.ctrlKey || event.metaKey)) return;
    // With Korean input, `key` is a Korean letter, but `code` stays the same.
    const key = /^[\x20-\x7e]$/.test(event.key) ? event.key : event.code.replace('Key', '');
    if (key.length !== 1) return;
    // Otherwise, the browser would open a new window, a tab or a file.
    if (/^[nto]$/i.test(key)) event.preventDefault();
    bridge.send(channels.key, `CmdOrCtrl+${event.shiftKey ? 'Shift+' : ''}${key.toUpperCase()}`);
  });
  window.addEventListener('dragover', (event) => {
    if (event.defaultPrevented || !event.dataTransfer) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  });

  // The window ignores messages from views, but too many of them would block it.
  const endedPages = new WeakSet<object>();
  let messageCount = 0;
  let spanEnd = 0;
  let reportedAt = 0;
  window.addEventListener('message', ({ source }) => {
    if (!source || endedPages.has(source)) return; // messages from an ended page may still arrive
    if (performance.now() > spanEnd) {
      spanEnd = performance.now() + FLOOD_SPAN_MS;
      messageCount = 0;
    }
    messageCount += 1;
    if (messageCount === MAX_MESSAGES) {
      endedPages.add(source);
      bridge.send(channels.flood);
    }
    if (performance.now() - reportedAt < MESSAGE_PAUSE_MS) return;
    reportedAt = performance.now();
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

// The parts of the DOM that the guard uses: this module is compiled for the main process, without DOM types.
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
  /** The window that sent a message. Null if its page is gone. */
  source: object | null;
  target: { closest?(selector: string): { href: string } | null } | null;
  preventDefault(): void;
}

interface NavigateEvent {
  destination: { url: string; sameDocument: boolean };
  navigationType: string;
  preventDefault(): void;
}
