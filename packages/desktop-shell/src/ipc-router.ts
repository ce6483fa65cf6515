import type { ShellIpc, ShellWindow } from './shell';

/** Passes the requests and one-way messages of pages to their handlers. */
export interface IpcRouter {
  readonly ipc: ShellIpc;
  request(sender: ShellWindow, channel: string, args: unknown[]): Promise<unknown>;
  notify(sender: ShellWindow, channel: string, args: unknown[]): Promise<void>;
}

export function createIpcRouter(): IpcRouter {
  const handlers = new Map<string, Parameters<ShellIpc['handle']>[1]>();
  const listeners = new Map<string, Parameters<ShellIpc['on']>[1]>();

  return {
    ipc: {
      handle: (channel, handler) => register(handlers, channel, handler),
      on: (channel, listener) => register(listeners, channel, listener),
    },
    async request(sender, channel, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nothing answers "${channel}".`);
      return handler(sender, ...args);
    },
    async notify(sender, channel, args) {
      try {
        await listeners.get(channel)?.(sender, ...args);
      } catch (error) {
        console.error(`"${channel}" failed:`, error); // a one-way message has no reply that could report the error
      }
    },
  };
}

function register<Handler>(handlers: Map<string, Handler>, channel: string, handler: Handler): void {
  if (handlers.has(channel)) throw new Error(`"${channel}" already has a handler.`);
  handlers.set(channel, handler);
}
