/*
 * Tests how the front host is replaced, using the real host manager, transitions and replacement
 * with quiet hosts in place of full ones. Before each test, a new app is created with one host in
 * `/game`. The `whileBuilding` hook runs inside a build, when the old host is already retired, so
 * a test can make the build fail there or act in the middle of it. Turns that a test starts are
 * ended by cancelling them, either in the test or through the replacement.
 */
import type { Conversation } from '@zolt/agent-protocol/conversation';
import type { LocalConversations } from '@zolt/agent-runtime/conversations/local-conversations';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { SendMessageResult } from '@zolt/agent-runtime/protocol/chat';
import { beforeEach, expect, it, test, vi } from 'vitest';
import { type Account, createSessionState, type Person } from '../accounts/session-state';
import { createCardBrokers } from '../cards/card-brokers';
import { handleSendMessage } from '../conversations/chat-send';
import { buildQuietHost } from '../testing/quiet-host';
import { createHostManager, type FolderMove } from './host-manager';
import { createHostReplacement, swapChangesNothing } from './host-replacement';
import { createHostTransitions } from './host-transitions';

const person: Person = {
  token: 't',
  source: 'dev',
  accountId: 'a',
  projectsBase: '/projects',
  accountKey: 'acct:a',
};

/** Called when the build of a host starts. */
let whileBuilding: () => void;
let app: Awaited<ReturnType<typeof createApp>>;
beforeEach(async () => {
  // Must be reset before `createApp`, which builds a host itself. A hook left over from the
  // previous test could throw there.
  whileBuilding = () => {};
  app = await createApp();
});

async function createApp() {
  const state = createSessionState();
  const hosts = createHostManager(
    createCardBrokers(() => {}),
    { saveConversation() {} },
  );
  const transitions = createHostTransitions(state);
  const dropped: string[] = [];
  const events: string[] = [];
  // The hook runs inside the async function, so an error that it throws becomes a rejected build.
  async function buildAgentHost(owner: Account, conversation?: Conversation, workspaceRoot?: string) {
    whileBuilding();
    return buildQuietHost(owner, conversation, workspaceRoot, {
      onLifecycleEvent: ({ type }) => void events.push(type),
      onQueuedTurnDropped: ({ id }) => void dropped.push(id),
    });
  }
  const account = state.setAccount(person);
  state.setReady();
  hosts.commitBuiltAgentHost(await buildAgentHost(account, undefined, '/game'));
  const replacement = createHostReplacement({ hosts, transitions, assembly: { buildAgentHost } });
  return {
    account,
    state,
    hosts,
    transitions,
    replacement,
    buildAgentHost,
    dropped,
    events,
    front: hosts.front?.host as AgentHost,
  };
}

// Both the folder and the project must be equal. With `/game` and `p2`, the folder matches but
// `p2` differs from `p1`, so the swap goes ahead. A null folder never counts as unchanged.
test.each([
  { requested: '/game', requestedProjectId: 'p1', changesNothing: true },
  { requested: '/game', requestedProjectId: 'p2', changesNothing: false },
  { requested: '/game', changesNothing: false }, // importing the open folder passes no project id
  { requested: '/other', requestedProjectId: 'p1', changesNothing: false },
  { requested: null, requestedProjectId: 'p1', changesNothing: false },
])(
  'a swap to folder $requested and project $requestedProjectId changes nothing: $changesNothing',
  (scene) => {
    const { changesNothing, ...request } = scene;
    const current = { currentRoot: '/game', currentProjectId: 'p1' };
    expect(swapChangesNothing({ ...request, ...current })).toBe(changesNothing);
  },
);

it('moves to another folder, and cancels the turn in the old one', async () => {
  const turn = app.front.runUserTurn('work');
  const moves: FolderMove[] = [];
  app.hosts.onFolderMoved((move) => moves.push(move));
  await app.replacement.swapAgentWorkspace('/other', { projectId: null });
  // Rebuilds in the folder that was just entered. The manager reports a move only if the folder
  // differs, so the list of moves still has one entry.
  await app.replacement.rebuildHostInPlace();
  expect(moves).toEqual([{ left: '/game', entered: '/other' }]);
  expect((await turn).stopReason).toBe('cancelled');
  expect([app.hosts.currentWorkspaceRoot, app.hosts.front?.host === app.front]).toEqual(['/other', false]);
});

it('keeps the old host ready for messages when the new one cannot be built', async () => {
  whileBuilding = () => {
    throw new Error('disk full');
  };
  await expect(app.replacement.swapAgentWorkspace('/other')).rejects.toThrow('disk full');
  expect([app.hosts.currentWorkspaceRoot, app.hosts.front?.host === app.front]).toEqual(['/game', true]);

  // The restored host must accept work again, which it does after `reopen`. The catch keeps a
  // rejection of the cancelled turn from failing the test.
  const turn = app.front.runUserTurn('work').catch(() => 'cancelled');
  expect(app.front.submitUserMessage({ id: 'q_1', text: 'next', options: {} }).status).toBe('queued');
  app.front.withdrawQueuedTurn();
  app.front.cancelTurn();
  await turn;
});

// The queued message is taken out before the old host stops and handed to whichever host is in
// front afterwards. That is the new host, or the restored old one if the build throws.
it.each([
  ['a host that knows the new skills', true],
  ['the old host when no new one can be built', false],
])('continues the conversation and its queued message in %s', async (_case, isBuilt) => {
  const turn = app.front.runUserTurn('work');
  app.front.submitUserMessage({ id: 'q_1', text: 'next', options: {} });
  if (!isBuilt) {
    whileBuilding = () => {
      throw new Error('disk full');
    };
  }
  // A failed build is rethrown after the old host is restored, so the second case has to swallow
  // the error here.
  await app.replacement.reloadAgentSkills().catch(() => undefined);
  await turn;
  const { host } = app.hosts.front ?? {};
  expect(host !== app.front).toBe(isBuilt);
  const texts = () => host?.snapshotConversation().messages.flatMap(({ content }) => content);
  // The queued message starts by itself after the handover, so its text may appear a little later.
  await vi.waitFor(() => expect(texts()).toMatchObject([{ text: 'work' }, { text: 'next' }]));
  expect(app.dropped).toEqual([]);
  host?.cancelTurn();
});

// Uses three hosts: an idle one and a busy one, both parked, and a third in front. The reload
// rebuilds only the third and marks the parked ones outdated. Adopting the idle one then stops it
// and returns undefined. The busy one comes to the front unchanged and is rebuilt once its turn
// has ended.
it('gives changed skills to parked conversations: to idle ones when they open, to busy ones after their turn', async () => {
  const build = () => app.buildAgentHost(app.account, undefined, '/game');
  const [idle, working] = [app.front, await build()];
  const busy = working.host;
  app.hosts.commitBuiltAgentHost(working);
  const turn = busy.runUserTurn('work');
  app.hosts.commitBuiltAgentHost(await build());
  await app.replacement.reloadAgentSkills();
  expect(app.hosts.adoptParkedAgentHost(idle.getConversationId())).toBeUndefined();
  expect(app.hosts.adoptParkedAgentHost(busy.getConversationId())?.host).toBe(busy);
  busy.cancelTurn();
  await turn;
  await vi.waitFor(() => expect(app.hosts.front?.host).not.toBe(busy));
  // The wait above can already succeed while the old host is retired and no host is in front. The
  // rebuild has to finish before the conversation is checked.
  await app.transitions.waitForHostStateSettled();
  expect(app.hosts.currentConversationId).toBe(busy.getConversationId());
});

// During the build no host is in front, so the message comes from the replacement itself. Taking
// it also clears it there, so the second call returns undefined and the new host gets nothing to
// run.
it('lets the student take back the queued message while a new host is built', async () => {
  const turn = app.front.runUserTurn('work');
  app.front.submitUserMessage({ id: 'q_1', text: 'next', options: {} });
  let withdrawn: string | undefined;
  whileBuilding = () => {
    withdrawn = app.replacement.withdrawQueuedTurn()?.text;
  };
  await app.replacement.reloadAgentSkills();
  await turn;
  expect([withdrawn, app.replacement.withdrawQueuedTurn(), app.hosts.front?.host.isBusy()]).toEqual([
    'next',
    undefined,
    false,
  ]);
});

it('sends a message that arrives while a new host is built to that host', async () => {
  let sending: Promise<SendMessageResult> | undefined;
  const stores = { conversations: { isUnsaved: true } as LocalConversations };
  // Only keeps the promise. The build must not wait for the message, which itself needs the
  // finished host.
  whileBuilding = () => {
    sending = handleSendMessage({ ...app, stores }, { text: 'hello' });
  };
  await app.replacement.reloadAgentSkills();
  await vi.waitFor(() => expect(app.events).toContain('turn_started'));
  app.hosts.front?.host.cancelTurn();
  expect(await sending).toMatchObject({ stopReason: 'cancelled', isUnsaved: true });
});

it('keeps a busy host, however many conversations are opened after it', async () => {
  const turn = app.front.runUserTurn('work');
  const resting = [];
  // After 12 openings, the last host is in front and 11 idle ones are parked beside the busy one.
  // The limit is 10, so the first of them has been stopped and the second is still there. The busy
  // host does not count towards the limit.
  for (let opened = 0; opened < 12; opened += 1) {
    const built = await app.buildAgentHost(app.account);
    app.hosts.commitBuiltAgentHost(built);
    resting.push(built.host.getConversationId());
  }
  const [oldest = '', ...later] = resting;
  expect(app.hosts.adoptParkedAgentHost(oldest)).toBeUndefined();
  expect(app.hosts.adoptParkedAgentHost(later[0] ?? '')).toBeDefined();
  expect(app.hosts.adoptParkedAgentHost(app.front.getConversationId())?.host).toBe(app.front);
  app.front.cancelTurn();
  await turn;
});

// The first scene meets the conditions for a rebuild, and each of the others breaks one of them.
// The defaults below describe the first scene.
test.each([
  { name: 'that is out of date', isRebuilt: true },
  { name: 'that is up to date', isStale: false, isRebuilt: false },
  { name: 'that is busy', isBusy: true, isRebuilt: false },
  { name: 'in another folder', workspaceRoot: '/left', isRebuilt: false },
  { name: 'without new files', status: 'exists', isRebuilt: false },
])('after a starter was requested, a host $name is rebuilt: $isRebuilt', async (scene) => {
  const { status = 'provisioned', workspaceRoot = '/game', isStale = true, isBusy, isRebuilt } = scene;
  const turn = isBusy && app.front.runUserTurn('work');
  await app.replacement.refreshHostAfterProvision({ status, workspaceRoot, isStale: async () => isStale });
  expect(app.hosts.front?.host !== app.front).toBe(isRebuilt);
  app.front.cancelTurn();
  await turn;
});

// A new sign-in aborts the previous account's signal, even for the same person. The old host is
// already retired by then and is not restored, so no host is in front.
it('drops a new host if another sign-in has happened while it was built', async () => {
  whileBuilding = () => app.state.setAccount(person);
  await app.replacement.swapAgentWorkspace('/other');
  expect(app.hosts.front).toBeUndefined();
});
