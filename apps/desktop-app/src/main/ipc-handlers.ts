import { type ChannelKey, IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import type { DesktopShell } from '@zolt/desktop-shell/shell';

/** Answers to what the page asks, by channel. */
export type RequestHandlers = Partial<Record<ChannelKey, (...args: unknown[]) => unknown>>;

/** Registers handlers that do not care which window asks: the app has only one. */
export function registerIpcHandlers(
  { ipc }: DesktopShell,
  requests: RequestHandlers,
  messages: RequestHandlers,
): void {
  for (const [key, answer] of Object.entries(requests)) {
    ipc.handle(IPC_CHANNELS[key as ChannelKey], (_window, ...args) => answer(...args));
  }
  for (const [key, take] of Object.entries(messages)) {
    ipc.on(IPC_CHANNELS[key as ChannelKey], (_window, ...args) => void take(...args));
  }
}
