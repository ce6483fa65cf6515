/*
 * Exercises `serveChannels` through a router from the desktop shell instead of a real window.
 * Handlers are registered on `router.ipc`, and requests sent with `router.request` come back as
 * the page would receive them. The tests cover the argument check, the reduction of thrown errors,
 * and duplicate registration.
 */
import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import { createIpcRouter } from '@zolt/desktop-shell/ipc-router';
import type { ShellWindow } from '@zolt/desktop-shell/shell';
import { expect, it, vi } from 'vitest';
import { serveChannels } from './ipc-handlers';

const page = {} as ShellWindow;

it('rejects a malformed request before it reaches the handler', async () => {
  const router = createIpcRouter();
  const APPROVAL_DECISION = vi.fn();
  serveChannels(router.ipc, { APPROVAL_DECISION });
  const ask = (request: unknown) => router.request(page, IPC_CHANNELS.APPROVAL_DECISION, [request]);

  const decision = { conversationId: 'c', toolUseId: 't', approved: true };
  // One character over 256 is enough for a refusal. The single recorded call below shows that this
  // request never reached the handler.
  await expect(ask({ ...decision, toolUseId: 'x'.repeat(257) })).rejects.toThrow(
    new TypeError('Invalid approval decision request.'),
  );
  await ask(decision);
  expect(APPROVAL_DECISION.mock.calls).toEqual([[decision]]);
});

it('rejects with a failure code for the student, and logs errors that have none', async () => {
  const router = createIpcRouter();
  const log = vi.spyOn(console, 'error').mockReturnValue();
  let error: Error;
  serveChannels(router.ipc, {
    GET_USAGE() {
      throw error;
    },
  });
  const ask = async (thrown: Error) => {
    error = thrown;
    const failed = await router.request(page, IPC_CHANNELS.GET_USAGE, []).catch((failure) => failure);
    // Spreading keeps only own enumerable properties, so the message and stack drop out and just
    // `failure`, if present, is compared.
    return { ...(failed as object) };
  };

  const full = Object.assign(new Error('ENOSPC: no space left'), { code: 'ENOSPC', path: '/home/kim' });
  const notSaved = new Error('Not saved: ENOSPC: no space left', { cause: full });
  expect(await ask(notSaved)).toEqual({ failure: { code: 'diskFull' } });
  expect(log).not.toHaveBeenCalled();
  // The disk error hangs on `socket` here, not on `cause`, so it must not turn this error into
  // `diskFull`.
  const unknown = Object.assign(new Error('slug of null'), { socket: { self: full } });
  expect(await ask(unknown)).toEqual({});
  expect(log).toHaveBeenCalledWith(expect.any(String), unknown);
});

it('refuses a second handler for a channel', () => {
  const { ipc } = createIpcRouter();
  serveChannels(ipc, { GET_USAGE: () => null, SET_THEME() {} });
  expect(() => serveChannels(ipc, { GET_USAGE: () => null })).toThrow('zolt:get-usage');
  expect(() => serveChannels(ipc, { SET_THEME() {} })).toThrow('zolt:set-theme');
});
