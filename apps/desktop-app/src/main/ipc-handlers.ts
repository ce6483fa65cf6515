import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { failureError } from '@zolt/agent-protocol/failures';
import { failureOrLog } from '@zolt/agent-runtime/failure-log';
import { CHANNELS, type ChannelHandlers, type ChannelKey, IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import type { ShellIpc } from '@zolt/desktop-shell/shell';

/** Connects the page's requests and messages to their handlers; throws if a channel already has one. */
export function serveChannels(ipc: ShellIpc, handlers: Partial<ChannelHandlers>): void {
  for (const [key, handler] of Object.entries(handlers) as [ChannelKey, (...args: unknown[]) => unknown][]) {
    const name = IPC_CHANNELS[key];
    const channel = CHANNELS[key];
    // The sender's window is ignored, because the app has only one.
    if (channel.kind === 'message') ipc.on(name, (_window, ...args) => handler(...args));
    else {
      ipc.handle(name, async (_window, ...args) => {
        const request = checkArguments(args, channel);
        try {
          return await handler(...request);
        } catch (error) {
          throw toPageError(name, error);
        }
      });
    }
  }
}

/** Reduces an error to what the page needs to tell the student. */
function toPageError(name: string, error: unknown): Error {
  const message = errorMessageOf(error);
  const failure = failureOrLog(name, error);
  return failure ? failureError(message, failure) : new Error(message);
}

/** Returns the arguments, or throws if the channel's check rejects the first one. */
function checkArguments(args: unknown[], channel: (typeof CHANNELS)[ChannelKey]): unknown[] {
  const check = 'check' in channel ? channel.check : undefined;
  if (check && !check.accepts(args[0])) throw new TypeError(check.refusal);
  return args;
}
