import { randomUUID } from 'node:crypto';
import type { BrowserEvent } from './devtools-pipe';
import type { PageTarget } from './page-target';
import { deliverPieces, type MainMessage, type PageMessage, type RelaySettings, startRelay } from './relay';
import { createWire, type Wire } from './wire';

/** Connection to the scripts that the app injects into a page. */
export interface PageLink {
  /** Resolves once the scripts are registered: documents that load from then on will run them. */
  readonly ready: Promise<unknown>;
  /** Call this for each browser event of the page. */
  onEvent(method: string, params: BrowserEvent['params']): void;
  /** Whether the current document runs the scripts. */
  isConnected(): boolean;
  /** Sends an event to the scripts, in order. Silently dropped while no scripts are running. */
  send(channel: string, payload: unknown): void;
}

export interface PageScripts {
  /** Function expressions that take a `BridgeRuntime`, in the order in which they run. */
  functions: readonly string[];
  /** Runs the scripts only in documents of this origin. */
  origin?: string;
  /**
   * Name of the isolated world in which the scripts run. Without it, they share the world of the page's own scripts.
   */
  world?: string;
  /** Handles a request from the scripts, and resolves to the answer. */
  request(channel: string, args: unknown[]): Promise<unknown>;
  /** Handles a one-way message from the scripts. */
  notify(channel: string, args: unknown[]): void;
}

/** The document that the page shows now. */
interface LiveDocument {
  contextId: number;
  /** Unlike `contextId`, never reused for a later document. */
  uniqueContextId: string;
  wire: Wire;
  /** Parts of messages that the scripts have not received yet. */
  outbox: string[];
}

/** Limit for the characters in one call. Fewer calls are much faster, but the page cannot paint during a long one. */
const CALL_LENGTH = 32 * 1024;

export function linkPage(page: PageTarget, scripts: PageScripts): PageLink {
  const { world, origin } = scripts;
  const settings: RelaySettings = {
    senderName: `send-${randomUUID()}`,
    eventName: `receive-${randomUUID()}`,
    isInFrame: world !== undefined,
    ...(origin && { origin }),
  };
  let liveDocument: LiveDocument | undefined;

  page.tell('Runtime.addBinding', {
    name: settings.senderName,
    ...(world && { executionContextName: world }),
  });
  const source = `(${startRelay})(${JSON.stringify(settings)}, ${createWire}, [${scripts.functions.join(',\n')}]);`;
  const ready = page
    .ask('Page.addScriptToEvaluateOnNewDocument', { source, ...(world && { worldName: world }) })
    .catch(() => {}); // the page has just closed

  function onDocumentBegun({ id, uniqueId, name, ...context }: BrowserEvent['params']): void {
    const { frameId, isDefault } = context.auxData;
    if (frameId !== page.frameId || (world ? name !== world : !isDefault)) return;
    liveDocument =
      origin && context.origin !== origin
        ? undefined
        : { contextId: id, uniqueContextId: uniqueId, wire: createWire(nodeBase64), outbox: [] };
  }

  function onMessage(sender: LiveDocument, { channel, args, id }: PageMessage): void {
    if (id === undefined) {
      scripts.notify(channel, args);
      return;
    }
    scripts
      .request(channel, args)
      .then((value) => post(sender, { kind: 'answer', id, value }))
      .catch((error) =>
        post(sender, { kind: 'failure', id, message: messageOf(error), details: { ...error } }),
      );
  }

  function post({ uniqueContextId, wire, outbox }: LiveDocument, message: MainMessage): void {
    const isDelivering = outbox.length > 0;
    outbox.push(...wire.pack(message));
    if (!isDelivering) void deliver(uniqueContextId, outbox);
  }

  /**
   * Sends the queued pieces, one call at a time. Pieces that arrive during a call are sent together in the next one.
   */
  async function deliver(uniqueContextId: string, outbox: string[]): Promise<void> {
    while (outbox.length > 0) {
      const pieces = outbox.slice(0, countForOneCall(outbox));
      const call = {
        uniqueContextId,
        functionDeclaration: `${deliverPieces}`,
        arguments: [{ value: settings.eventName }, { value: pieces }],
        awaitPromise: true,
      };
      try {
        await page.ask('Runtime.callFunctionOn', call);
        outbox.splice(0, pieces.length);
      } catch {
        outbox.length = 0; // the document is gone, or the whole window
      }
    }
  }

  return {
    ready,
    onEvent(method, params) {
      if (method === 'Runtime.executionContextCreated') onDocumentBegun(params.context);
      else if (method === 'Inspector.targetCrashed') liveDocument = undefined;
      else if (method === 'Runtime.bindingCalled' && params.executionContextId === liveDocument?.contextId) {
        const message = liveDocument?.wire.unpack(params.payload);
        if (liveDocument && message) onMessage(liveDocument, message as PageMessage);
      }
    },
    isConnected: () => liveDocument !== undefined,
    send(channel, payload) {
      if (liveDocument) post(liveDocument, { kind: 'event', channel, payload });
    },
  };
}

function countForOneCall(pieces: readonly string[]): number {
  let length = 0;
  const end = pieces.findIndex((piece) => {
    length += piece.length;
    return length > CALL_LENGTH;
  });
  return end < 0 ? pieces.length : Math.max(1, end);
}

const nodeBase64 = {
  encode: (bytes: Uint8Array) =>
    Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  decode: (text: string) => new Uint8Array(Buffer.from(text, 'base64')),
};

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
