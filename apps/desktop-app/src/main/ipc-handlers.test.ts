import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import { createIpcRouter } from '@zolt/desktop-shell/ipc-router';
import type { ShellWindow } from '@zolt/desktop-shell/shell';
import { expect, it, vi } from 'vitest';
import { serveChannels } from './ipc-handlers';

const page = {} as ShellWindow;

it('fails a malformed request before its handler sees it', async () => {
  const router = createIpcRouter();
  const APPROVAL_DECISION = vi.fn();
  serveChannels(router.ipc, { APPROVAL_DECISION });
  const ask = (request: unknown) => router.request(page, IPC_CHANNELS.APPROVAL_DECISION, [request]);

  const decision = { conversationId: 'c', toolUseId: 't', approved: true };
  await expect(ask({ ...decision, toolUseId: 'x'.repeat(257) })).rejects.toThrow(
    new TypeError('Invalid approval decision request.'),
  );
  await ask(decision);
  expect(APPROVAL_DECISION.mock.calls).toEqual([[decision]]);
});

it('refuses a second answer to one channel', () => {
  const { ipc } = createIpcRouter();
  serveChannels(ipc, { GET_USAGE: () => null, SET_THEME() {} });
  expect(() => serveChannels(ipc, { GET_USAGE: () => null })).toThrow('zolt:get-usage');
  expect(() => serveChannels(ipc, { SET_THEME() {} })).toThrow('zolt:set-theme');
});
