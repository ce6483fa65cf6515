import type { BridgeRuntime } from '../shell';
import type { Base64, Wire } from './wire';

/** What the page tells the main process. */
export type PageMessage =
  | { kind: 'invoke'; id: number; channel: string; args: unknown[] }
  | { kind: 'send'; channel: string; args: unknown[] }
  | { kind: 'navigate'; url: string }
  | { kind: 'theme'; theme: SystemTheme };

/** What the main process tells the page. */
export type MainMessage =
  | { kind: 'event'; channel: string; payload: unknown }
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string };

export interface SystemTheme {
  isDark: boolean;
  forcedColors: boolean;
  /** The system's colours for the ground and the text of a window, as #rrggbbaa. */
  window: string;
  windowText: string;
}

export interface RelaySettings {
  /** The global function that hands a piece to the main process; the relay takes it away from the page. */
  senderName: string;
  /** The event that brings a piece from the main process. The page does not know its name. */
  eventName: string;
  minWidth: number;
  minHeight: number;
}

/**
 * Connects the window's page with the main process, before any script of the page runs, and keeps the browser's
 * own ways out of the page closed. Its text travels to the page, so that it uses nothing from outside itself.
 */
export function startRelay(
  settings: RelaySettings,
  createWire: (base64: Base64) => Wire,
  runBridgeScript: (bridge: BridgeRuntime) => void,
): void {
  const globals = globalThis as unknown as Record<string, unknown>;
  const sendPiece = globals[settings.senderName] as (piece: string) => void;
  delete globals[settings.senderName];
  // Frames inside the page get neither the bridge nor the way to it, nor do the browser's own error pages.
  if (window.top !== window || window.location.protocol !== 'file:') return;

  const RESIZE_PAUSE_MS = 200;
  const wire = createWire({
    encode(bytes) {
      const SLICE = 0x8000; // as many arguments as a call can take
      let text = '';
      for (let at = 0; at < bytes.length; at += SLICE)
        text += String.fromCharCode(...bytes.subarray(at, at + SLICE));
      return btoa(text);
    },
    decode(text) {
      const binary = atob(text);
      const bytes = new Uint8Array(binary.length);
      for (let at = 0; at < bytes.length; at++) bytes[at] = binary.charCodeAt(at);
      return bytes;
    },
  });
  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const subscriptions = new Map<string, Set<{ listener: (payload: unknown) => void }>>();
  let callCount = 0;

  function tell(message: PageMessage): void {
    for (const piece of wire.pack(message)) sendPiece(piece);
  }

  function receive(message: MainMessage): void {
    if (message.kind === 'event') {
      for (const { listener } of [...(subscriptions.get(message.channel) ?? [])]) {
        try {
          listener(message.payload);
        } catch (error) {
          window.reportError(error); // the other subscribers still get the event
        }
      }
      return;
    }
    const call = calls.get(message.id);
    calls.delete(message.id);
    if (message.kind === 'answer') call?.resolve(message.value);
    else call?.reject(new Error(message.message));
  }

  function tellTheme(): void {
    tell({
      kind: 'theme',
      theme: {
        isDark: darkScheme.matches,
        forcedColors: forcedColors.matches,
        window: systemColor('Canvas'),
        windowText: systemColor('CanvasText'),
      },
    });
  }

  function systemColor(name: string): string {
    const probe = window.document.createElement('i');
    probe.style.color = name;
    window.document.documentElement.append(probe);
    const [red, green, blue] = window.getComputedStyle(probe).color.match(/\d+/g) ?? [];
    probe.remove();
    return `#${[red, green, blue, 255].map((part) => Number(part).toString(16).padStart(2, '0')).join('')}`;
  }

  window.addEventListener(settings.eventName, (event) => {
    const message = wire.unpack(event.detail) as MainMessage | undefined;
    if (message) receive(message);
  });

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
    tell({ kind: 'navigate', url });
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
    const opensWindow = (event.ctrlKey || event.metaKey) && /^[nt]$/i.test(event.key);
    if (opensWindow) event.preventDefault();
  });
  window.addEventListener('dragover', (event) => {
    if (event.defaultPrevented || !event.dataTransfer) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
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

  runBridgeScript({
    expose(name, api) {
      Object.defineProperty(globals, name, { value: Object.freeze(api), enumerable: true });
    },
    invoke(channel, ...args) {
      const id = ++callCount;
      return new Promise((resolve, reject) => {
        calls.set(id, { resolve, reject });
        tell({ kind: 'invoke', id, channel, args });
      });
    },
    send: (channel, ...args) => tell({ kind: 'send', channel, args }),
    on(channel, listener) {
      const subscription = { listener };
      const subscribers = subscriptions.get(channel) ?? new Set();
      subscriptions.set(channel, subscribers.add(subscription));
      return () => subscribers.delete(subscription);
    },
  });
}

// What the relay uses of the page; this module is compiled for the main process, which knows no pages.
declare const window: {
  top: unknown;
  location: { protocol: string };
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
  reportError(error: unknown): void;
  resizeTo(width: number, height: number): void;
};

interface PageElement {
  style: { color: string };
  remove(): void;
}

interface PageEvent {
  defaultPrevented: boolean;
  detail: string;
  key: string;
  button: number;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
  dataTransfer: { dropEffect: string } | null;
  target: { closest?(selector: string): { href: string } | null } | null;
  preventDefault(): void;
}

interface NavigateEvent {
  destination: { url: string; sameDocument: boolean };
  navigationType: string;
  preventDefault(): void;
}
