import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { failureError } from '@zolt/agent-protocol/failures';
import { explain } from '@zolt/agent-runtime/failure-log';
import { CHANNELS, type ChannelHandlers, type ChannelKey, IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import type { ShellIpc } from '@zolt/desktop-shell/shell';

/** Answers the page's requests and takes its messages; a channel that is served already is refused. */
export function serveChannels(ipc: ShellIpc, handlers: Partial<ChannelHandlers>): void {
  for (const [key, handler] of Object.entries(handlers) as [ChannelKey, (...args: unknown[]) => unknown][]) {
    const name = IPC_CHANNELS[key];
    const channel = CHANNELS[key];
    // Which window asks does not matter: the app has only one.
    if (channel.kind === 'message') ipc.on(name, (_window, ...args) => handler(...args));
    else {
      ipc.handle(name, async (_window, ...args) => {
        const request = checked(args, channel);
        try {
          return await handler(...request);
        } catch (error) {
          throw tellable(name, error);
        }
      });
    }
  }
}

/** The page needs only what the student is told. */
function tellable(name: string, error: unknown): Error {
  const message = errorMessageOf(error);
  const failure = explain(name, error);
  return failure ? failureError(message, failure) : new Error(message);
}

/** What the page sent, unless the channel's guard refuses it. */
function checked(args: unknown[], channel: (typeof CHANNELS)[ChannelKey]): unknown[] {
  const check = 'check' in channel ? channel.check : undefined;
  if (check && !check.accepts(args[0])) throw new TypeError(check.refusal);
  return args;
}
