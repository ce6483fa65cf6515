import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createSyncHost } from '@zolt/agent-runtime/sync/sync-host';
import { createMemoryShell } from '@zolt/desktop-shell/memory/memory-shell';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createCardBrokers } from '../cards/card-brokers';
import { readConfig } from '../config';
import { createCloudList } from '../conversations/cloud-list';
import { createConversationNews } from '../conversations/conversation-news';
import type { HostAssembly } from '../hosts/host-assembly';
import { createHostManager } from '../hosts/host-manager';
import { createHostReplacement } from '../hosts/host-replacement';
import { createHostTransitions } from '../hosts/host-transitions';
import { createLearning } from '../learning/learning';
import { buildQuietHost } from '../testing/quiet-host';
import { createSession } from './session';
import { createSessionState } from './session-state';
import { openStores } from './stores';
import { createTokenStore } from './token-store';

let userDataDir: string;
beforeEach(async () => {
  userDataDir = await mkdtemp(join(tmpdir(), 'zolt-session-'));
  // Only these two are faked, so `setImmediate` and file access keep running in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(async () => {
  vi.useRealTimers();
  await rm(userDataDir, { recursive: true });
});

/**
 * The executor runs at once, so `open` already holds the real `resolve` when the object is
 * returned.
 */
function createGate(): { until: Promise<void>; open(): void } {
  let open = () => {};
  const until = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { until, open: () => open() };
}

/** Signs in while the last project is still loading. */
async function signInWithoutProject(buildAgentHost: HostAssembly['buildAgentHost']) {
  const { until: arrival, open: arrive } = createGate();
  // Stays pending until `arrive` is called. No account is signed in at first, so leaving the
  // session skips sync and the first recorded call is the sign-in's own.
  const setSession = vi.fn(() => arrival);
  const sendToRenderer = vi.fn();
  const forgetPairings = vi.fn();
  const stores = openStores(userDataDir);
  const hosts = createHostManager(createCardBrokers(sendToRenderer), stores.conversations);
  const state = createSessionState();
  const transitions = createHostTransitions(state);
  const assembly = { buildAgentHost };
  const config = { ...readConfig({ ZOLT_TOKEN: 't' }), cloudUrl: 'http://127.0.0.1:9' };
  const session = createSession({
    state,
    forgetPairings,
    setPerson: async () => {},
    config,
    hosts,
    news: createConversationNews({ cloudList: createCloudList(config, stores), hosts, stores }),
    learning: createLearning({ state, hosts, stores }),
    transitions,
    assembly,
    sync: {
      ...createSyncHost({
        baseUrl: '',
        appsHostDomain: '',
        initialToken: null,
        userDataDir,
        sendToRenderer: () => {},
      }),
      setSession,
      // Comes after the spread to replace the real method. A late project resumes a conversation
      // only if this folder is also the current one, so a test that expects this must first move
      // to `/game`.
      getActiveProject: () => ({ projectId: 'p1', slug: 'game', name: 'Game', folderPath: '/game' }),
    },
    tokens: createTokenStore(createMemoryShell({ userDataDir })),
    sendToRenderer,
    stores,
    signInWithBrowser: async () => ({ ok: true, token: 'another' }),
    focusWindow: () => {},
  });
  const signedIn = session.initAuth();
  // The time limit starts right after this call. Advancing the clock any earlier would miss the
  // timer, and the sign-in would wait for ever.
  await vi.waitFor(() => expect(setSession).toHaveBeenCalled());
  // Equals the limit for an account that this computer does not know yet; a known one waits only 5
  // seconds.
  vi.advanceTimersByTime(15_000);
  const replacement = createHostReplacement({ hosts, transitions, assembly });
  const told = () => sendToRenderer.mock.calls.map(([, { signedIn: isSignedIn }]) => isSignedIn);
  // `signedIn` is handed over as a promise inside an object, so a test can act while the sign-in
  // is still running.
  return { session, signedIn, arrive, setSession, hosts, replacement, sendToRenderer, told, forgetPairings };
}

it('stops waiting for a slow project, and tells the page once the project has opened', async () => {
  const app = await signInWithoutProject(async (account) => buildQuietHost(account));
  await app.signedIn;
  expect(app.sendToRenderer).toHaveBeenCalledTimes(1);
  expect(app.hosts.front?.workspaceRoot).toBe('/projects/default');
  // The first message came when the time limit ran out; this leads to the second, which makes the
  // page reload its data.
  app.arrive();
  await vi.waitFor(() => expect(app.sendToRenderer).toHaveBeenCalledTimes(2));
  const signedIn = { signedIn: true, source: 'dev' };
  expect(app.sendToRenderer).toHaveBeenLastCalledWith('AUTH_STATE_CHANGED', signedIn);
});

it.each([false, true])(
  'opens the newest cloud conversation with a late project, unless the student has written meanwhile (%s)',
  async (hasWritten) => {
    const said = { role: 'user', content: 'at school' };
    const answers: [string, object][] = [
      ['/v2/conversations', { conversations: [{ id: 's1', client_conversation_id: 'conv_school' }] }],
      ['/v2/conversations/s1/messages', { messages: [said] }],
    ];
    const cloud = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url) => {
      // The second address does not end with the first path, so the two cannot be confused. Other
      // requests fail as they would without a network.
      const found = answers.find(([path]) => String(url).endsWith(path));
      if (!found) throw new TypeError('fetch failed');
      return Response.json(found[1]);
    });
    onTestFinished(() => cloud.mockRestore());
    const app = await signInWithoutProject(async (...wanted) => buildQuietHost(...wanted));
    await app.signedIn;
    await app.replacement.swapAgentWorkspace('/game', { projectId: 'p1' });
    // Not awaited, because the message only has to be in the conversation before the project
    // arrives.
    if (hasWritten) void app.hosts.front?.host.runUserTurn('hello', {});
    expect(app.hosts.currentConversationId).not.toBe('conv_school');
    app.arrive();
    // The second message is sent after the attempt to resume has ended, so the next check cannot
    // run too early.
    await vi.waitFor(() => expect(app.told()).toHaveLength(2));
    expect(app.hosts.isInFront('conv_school')).toBe(!hasWritten);
    await app.hosts.retireAgentHost();
  },
);

it('stays in the last project when it opens just after the sign-in stopped waiting for it', async () => {
  const { until: isBuilt, open: finishBuilding } = createGate();
  const buildAgentHost = vi.fn<HostAssembly['buildAgentHost']>(async (account, conversation, folder) => {
    // Only the build for the home folder is held back, as it names no folder.
    if (!folder) await isBuilt;
    return buildQuietHost(account, conversation, folder);
  });
  const app = await signInWithoutProject(buildAgentHost);
  // The home build must already occupy the queue, or the swap could simply go first.
  await vi.waitFor(() => expect(buildAgentHost).toHaveBeenCalled());
  const moving = app.replacement.swapAgentWorkspace('/game', { projectId: 'p1' });
  // Gives the swap a chance to finish too early. If it did not queue, the home host would be
  // committed after it and replace `/game`.
  await Promise.race([moving, new Promise(setImmediate)]);
  finishBuilding();
  await Promise.all([moving, app.signedIn]);
  expect(app.hosts.front?.workspaceRoot).toBe('/game');
});

it('shows the sign-out before the platform has answered', async () => {
  const app = await signInWithoutProject(async (account) => buildQuietHost(account));
  await app.signedIn;
  const { until, open } = createGate();
  // From here on, detaching from sync hangs as well, so the page can only learn of the sign-out if
  // it is told before the platform answers.
  app.setSession.mockReturnValue(until);
  const signedOut = app.session.deactivateAgent();
  await vi.waitFor(() => expect(app.told()).toEqual([true, false]));
  open();
  await signedOut;
});

it('resets the window and revokes paired web pages when another account signs in', async () => {
  const app = await signInWithoutProject(async (account) => buildQuietHost(account));
  await app.signedIn;
  app.arrive();
  await vi.waitFor(() => expect(app.told()).toEqual([true, true]));
  await app.session.runSignInFlow();
  // Without an account id the key is a hash of the token, so 't' and 'another' count as two
  // accounts. The extra `false` resets the window before the new account is ready.
  expect(app.told()).toEqual([true, true, false, true]);
  expect(app.forgetPairings).toHaveBeenCalledTimes(1);
  await app.session.runSignInFlow(); // the same account again
  // Skips the four earlier messages. An unchanged key causes no reset, so one `true` follows.
  expect(app.told().slice(4)).toEqual([true]);
});
