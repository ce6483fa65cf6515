import type { BridgeRuntime } from '../shell';
import type { Base64, Wire } from './wire';

/** Message from the injected scripts to the main process: a request if it has an `id`, otherwise one-way. */
export interface PageMessage {
  channel: string;
  args: unknown[];
  id?: number;
}

/** Message from the main process to the injected scripts. */
export type MainMessage =
  | { kind: 'event'; channel: string; payload: unknown }
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string; details: object };

export interface RelaySettings {
  /** Name of the global function that sends a piece of a message to the main process. Hidden from the page. */
  senderName: string;
  /** Name of the event that delivers a piece of a message from the main process. Unknown to the page. */
  eventName: string;
  /** Whether the page is shown in a frame of the window's page, and not as the window's page itself. */
  isInFrame: boolean;
  /** Runs the scripts only in pages of this origin. */
  origin?: string;
}

/**
 * Connects the injected scripts with the main process, before any script of the page runs. Runs in the page, which
 * receives only the source code of this function.
 */
export function startRelay(
  settings: RelaySettings,
  createWire: (base64: Base64) => Wire,
  scripts: ((bridge: BridgeRuntime) => void)[],
): void {
  const globals = globalThis as unknown as Record<string, unknown>;
  const sendPiece = globals[settings.senderName] as (piece: string) => void;
  delete globals[settings.senderName];
  // Frames inside the page and the browser's error pages get no bridge, and cannot send messages to the main process.
  const isOwnPage = settings.isInFrame ? window.parent === window.top : window === window.top;
  if (!isOwnPage || (settings.origin && window.location.origin !== settings.origin)) return;

  const wire = createWire({
    encode(bytes) {
      const SLICE = 0x8000; // stays below the limit for the arguments of a call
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
    else call?.reject(Object.assign(new Error(message.message), message.details));
  }

  window.addEventListener(settings.eventName, (event) => {
    const message = wire.unpack(event.detail) as MainMessage | undefined;
    if (message) receive(message);
  });

  const bridge: BridgeRuntime = {
    expose(name, api) {
      Object.defineProperty(globals, name, { value: Object.freeze(api), enumerable: true });
    },
    invoke(channel, ...args) {
      const id = ++callCount;
      return new Promise((resolve, reject) => {
        calls.set(id, { resolve, reject });
        tell({ channel, args, id });
      });
    },
    send: (channel, ...args) => tell({ channel, args }),
    on(channel, listener) {
      const subscription = { listener };
      const subscribers = subscriptions.get(channel) ?? new Set();
      subscriptions.set(channel, subscribers.add(subscription));
      return () => subscribers.delete(subscription);
    },
  };
  for (const run of scripts) run(bridge);
}

/**
 * Delivers pieces of messages to the relay. Between two messages, waits until all promise callbacks of the first one
 * have run. Runs in the page, which receives only the source code of this function.
 */
export async function deliverPieces(eventName: string, pieces: string[]): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  let isMessageComplete = false;
  for (const detail of pieces) {
    if (isMessageComplete) {
      await new Promise<void>((resolve) => {
        port1.onmessage = () => resolve();
        port2.postMessage(null);
      });
    }
    window.dispatchEvent(new CustomEvent(eventName, { detail }));
    isMessageComplete = detail.startsWith('.');
  }
  port1.close();
}

// The parts of the DOM that the relay uses: this module is compiled for the main process, without DOM types.
declare const window: {
  top: unknown;
  parent: unknown;
  location: { origin: string };
  addEventListener(type: string, listener: (event: { detail: string }) => void): void;
  dispatchEvent(event: unknown): void;
  reportError(error: unknown): void;
};

declare const MessageChannel: new () => Record<'port1' | 'port2', PagePort>;

interface PagePort {
  onmessage: () => void;
  postMessage(message: unknown): void;
  close(): void;
}
