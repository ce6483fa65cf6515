import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createSyncHost } from '@zolt/agent-runtime/sync-host';
import { createMemoryShell } from '@zolt/desktop-shell/memory-shell';
import { expect, it, vi } from 'vitest';
import { createCardBrokers } from '../cards/card-brokers';
import { readConfig } from '../config';
import { createHostManager } from '../hosts/host-manager';
import { buildQuietHost } from '../testing/quiet-host';
import { createSession } from './session';
import { createSessionState } from './session-state';
import { createTokenStore } from './token-store';

it('does not wait for ever for the last project, and lets the page look again once that has arrived', async () => {
  const userDataDir = await mkdtemp(join(tmpdir(), 'zolt-session-'));
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  let arrive: (() => void) | undefined;
  const sendToRenderer = vi.fn();
  const hosts = createHostManager(createCardBrokers({ sendToRenderer, readProjectFile: () => null }));
  const session = createSession({
    state: createSessionState(),
    forgetPairings() {},
    config: { ...readConfig({ ZOLT_TOKEN: 't' }), cloudUrl: 'http://127.0.0.1:9' },
    hosts,
    assembly: { buildAgentHost: async (account) => buildQuietHost(account) },
    sync: {
      ...createSyncHost({
        baseUrl: '',
        appsHostDomain: '',
        initialToken: null,
        userDataDir,
        sendToRenderer: () => {},
      }),
      setSession: () =>
        new Promise((resolve) => {
          arrive = resolve;
        }),
    },
    tokens: createTokenStore(createMemoryShell({ userDataDir })),
    sendToRenderer,
    userDataDir,
    signInWithBrowser: async () => ({ ok: false, reason: 'timeout' }),
    focusWindow: () => {},
  });

  void session.initAuth();
  await vi.waitFor(() => expect(arrive).toBeDefined());
  vi.advanceTimersByTime(15_000);
  await vi.waitFor(() => expect(sendToRenderer).toHaveBeenCalledTimes(1));
  expect(hosts.front?.workspaceRoot).toBe('/projects/default');
  arrive?.();
  await vi.waitFor(() => expect(sendToRenderer).toHaveBeenCalledTimes(2));
  expect(sendToRenderer).toHaveBeenLastCalledWith('AUTH_STATE_CHANGED', { signedIn: true, source: 'dev' });
  vi.useRealTimers();
  await rm(userDataDir, { recursive: true });
});
