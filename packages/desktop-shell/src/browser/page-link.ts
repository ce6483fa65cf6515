import { randomUUID } from 'node:crypto';
import type { BrowserEvent } from './devtools-pipe';
import type { PageTarget } from './page-target';
import { handOver, type MainMessage, type PageMessage, type RelaySettings, startRelay } from './relay';
import { createWire, type Wire } from './wire';

/** The way to the app's scripts that run beside a page. */
export interface PageLink {
  /** Settles when every document that begins from then on has the scripts. */
  readonly ready: Promise<unknown>;
  /** Takes what the browser reports about the page. */
  onEvent(method: string, params: BrowserEvent['params']): void;
  /** Whether a document with the scripts is shown. */
  isConnected(): boolean;
  /** Sends an event to the scripts, in order. Dropped silently while they do not run. */
  send(channel: string, payload: unknown): void;
}

export interface PageScripts {
  /** Function expressions that take a `BridgeRuntime`, in the order in which they run. */
  functions: readonly string[];
  /** Only documents of this origin have them. */
  origin?: string;
  /** The scripts run in a world of that name, apart from those of the page. */
  world?: string;
  /** Answers a request of the scripts. */
  request(channel: string, args: unknown[]): Promise<unknown>;
  /** Takes a one-way message of the scripts. */
  notify(channel: string, args: unknown[]): void;
}

/** The document that the page shows now. */
interface LiveDocument {
  contextId: number;
  /** Unlike the number, never used again by a later document. */
  uniqueContextId: string;
  wire: Wire;
  /** Pieces for the scripts that they have not taken yet. */
  outbox: string[];
}

/** A call costs the browser far more than a piece does, but a page that is busy with a long one cannot paint. */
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
    .catch(() => {}); // the page has just gone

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

  /** One call at a time: each takes along what has gathered while the page was busy with the one before. */
  async function deliver(uniqueContextId: string, outbox: string[]): Promise<void> {
    while (outbox.length > 0) {
      const pieces = outbox.slice(0, countForOneCall(outbox));
      const call = {
        uniqueContextId,
        functionDeclaration: `${handOver}`,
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
