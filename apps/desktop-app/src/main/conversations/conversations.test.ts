/*
 * Runs the desktop app's main process against test services and checks what becomes of
 * conversations when they are opened, deleted, restarted or continued elsewhere. Each test gets a
 * fresh computer with a started app, and the helpers send the app the same requests that its page
 * would. Assigning a new start to `app` plays a restart on the same computer, while a second
 * computer built on the same services plays another device of the same student. `disturb` and
 * `script` decide how the services answer, so most races are staged with promises that a test
 * releases by hand.
 */
import { access, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { listConversations } from '@zolt/agent-runtime/conversations/conversation-hydration';
import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import type { HydratedHistoryPayload } from '@zolt/agent-runtime/protocol/chat';
import { READ_TIMEOUT_MS } from '@zolt/agent-runtime/service-client';
import { Refusal } from '@zolt/local-services/http';
import { callTool, text } from '@zolt/local-services/model-reply';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createTestComputer, type RunningMain, type TestComputer } from '../testing/start-main';

let computer: TestComputer;
let app: RunningMain;
/** What the student answers when asked whether to delete. */
let answer = { button: 0, isChecked: false };
beforeEach(async () => {
  computer = await createTestComputer();
  app = await start();
});
afterEach(() => computer.close());

/**
 * Starts the app on the current computer. The message box reads `answer` at the moment it is
 * asked, so a test can change the reply after the start.
 */
async function start(env: Record<string, string> = {}): Promise<RunningMain> {
  const running = await computer.start({ answerMessage: () => answer, env });
  running.window.finishLoading();
  return running;
}

/**
 * These helpers look up `app` when they are called, so after `app = await start()` they talk to
 * the restarted app.
 */
const history = () => app.ask('GET_HYDRATED_HISTORY');
const follow = () => app.ask('FOLLOW_CONVERSATION');
const rows = () => app.ask('LIST_CONVERSATIONS');
const openNew = () => app.ask('NEW_CONVERSATION');
const switchTo = (clientId: string) => app.ask('SWITCH_CONVERSATION', { clientId });
const remove = (clientId: string) => app.ask('DELETE_CONVERSATION', { clientId });
const textsOf = ({ messages }: HydratedHistoryPayload) => messages.map((message) => message.text);

/**
 * Uses a second computer that shares the services. Sending settles when the turn is over, so
 * afterwards the cloud holds both the message and its answer, which adds two texts to the
 * conversation.
 */
async function sendFromOtherComputer(clientId: string, text: string): Promise<void> {
  const other = await createTestComputer(computer.services);
  const otherApp = await other.start();
  await otherApp.ask('LIST_CONVERSATIONS');
  await otherApp.ask('SWITCH_CONVERSATION', { clientId });
  await otherApp.ask('SEND_MESSAGE', { text });
  await other.close();
}

/**
 * Asks the cloud directly instead of through the app, because the app can hide a conversation that
 * the cloud still holds.
 */
const inCloud = () =>
  listConversations({ baseUrl: computer.services.cloudUrl, token: computer.services.token });

const write = (file_path: string) => ({ title: 'Write', summary: '', file_path, content: 'hi' });
/**
 * The file `running` shows a test that the command has really begun, and the long sleep keeps it
 * going until the deletion has to stop it.
 */
const run = { title: 'Wait', summary: '', purpose: 'other', command: 'touch running; sleep 60' };

it('continues a turn while another conversation is on screen, and restores its open card', async () => {
  const { conversationId: first } = await history();
  // Replies are used up in the order of the model requests. The first conversation stops at its
  // approval card, so 'Hello!' goes to the second one, and 'Done.' is left for the first after the
  // approval.
  computer.services.script([callTool('workspace_write', write('a.txt'), 't1')], 'Hello!', 'Done.');
  const sending = app.ask('SEND_MESSAGE', { text: 'write' });
  await vi.waitFor(() => expect(app.events('APPROVAL_REQUEST')).toHaveLength(1));

  const { conversationId: second } = await openNew();
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  expect(await rows()).toMatchObject([
    { clientId: second, title: 'hello', scope: computer.folder },
    { clientId: first, running: true, awaiting: true },
  ]);

  // The card has to come back with the history, since the decision below is built from
  // `pendingApprovals` and not from the earlier event.
  const back = await switchTo(first);
  expect(back).toMatchObject({ turnInFlight: true, pendingApprovals: [{ toolUseId: 't1' }] });
  await app.ask('APPROVAL_DECISION', { ...back.pendingApprovals?.[0], approved: true });
  expect(await sending).toMatchObject({ conversationId: first, stopReason: 'end_turn' });
  expect(await readFile(join(computer.folder, 'a.txt'), 'utf8')).toBe('hi');
  // The empty text in the middle is the model's message that holds only the tool call.
  expect(textsOf(await history())).toEqual(['write', '', 'Done.']);

  // A conversation is saved under its folder only while it is on screen. The first one finished
  // there, so the folder opens with it although the second one was created later.
  app = await start();
  expect((await history()).conversationId).toBe(first);
});

it('keeps a message in its conversation when the student opens another one at the same moment', async () => {
  const { conversationId: first } = await history();
  // The send is not awaited, so that opening the new conversation overtakes it. The catch is
  // attached at once and turns the expected rejection into its message, which can be compared
  // later.
  const sending = app.ask('SEND_MESSAGE', { text: 'hello' }).catch((error) => error.message);
  await openNew();
  expect(await sending).toBe('conversation_switched');
  expect(textsOf(await switchTo(first))[0]).toBe('hello');
});

it.each(['on screen', 'in the background'])(
  'deletes a conversation %s and stops its running command',
  async (place) => {
    const { conversationId } = await history();
    // The second reply must stay unused: the single model request counted below proves that the
    // turn did not go on after its command was stopped.
    computer.services.script([callTool('terminal_run', run, 't1')], 'Never said.');
    const sending = app.ask('SEND_MESSAGE', { text: 'wait' }).catch((error) => error.message);
    await vi.waitFor(() => expect(app.events('APPROVAL_REQUEST')).toHaveLength(1));
    await app.ask('APPROVAL_DECISION', { ...(app.events('APPROVAL_REQUEST')[0] as object), approved: true });
    // `access` rejects until the file exists, so this retries until the command is under way. An
    // approval alone would not prove that.
    await vi.waitFor(() => access(join(computer.folder, 'running')));
    // The turn is still running, so this message is queued behind it and has to vanish together
    // with the conversation.
    await app.ask('SEND_MESSAGE', { text: 'and then?' });
    await rows();
    if (place === 'in the background') await openNew();

    const deleted = await remove(conversationId);
    expect(await sending).toBe('conversation_switched');
    // Deleting the conversation on screen returns the empty history that replaces it. Deleting one
    // in the background leaves the screen alone and returns no history.
    expect(deleted.history?.messages).toEqual(place === 'on screen' ? [] : undefined);
    expect(app.events('QUEUE_EVENT')).toEqual([]);
    expect(await rows()).toEqual([]);
    expect(computer.services.modelRequests()).toHaveLength(1);

    app = await start();
    await expect(switchTo(conversationId)).rejects.toThrow('conversation_not_found');
  },
);

it('deletes what a running turn has sent to the cloud during the deletion', async () => {
  const { services } = computer;
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  const [{ clientId } = { clientId: '' }] = await rows();
  // The promise's executor runs at once, so `goOn` is the real resolver before anything can call
  // it. The empty function only gives the variable a value until then.
  let goOn = () => {};
  const until = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  const listFiles = callTool('workspace_list_files', {}, 't1');
  // Counting 'hello' as request one, this turn makes request two, which waits for `goOn`, and
  // request three after the tool call. The silence leaves the third unanswered, so the turn is
  // still running when the deletion ends it.
  services.script([{ type: 'wait', until }, listFiles], [{ type: 'silence' }]);
  const sending = app.ask('SEND_MESSAGE', { text: 'look around' }).catch((error) => error.message);
  await vi.waitFor(() => expect(services.modelRequests()).toHaveLength(2));

  // Holds the cloud's DELETE open until the turn has made its third request. The turn thus moves
  // on in the middle of the deletion, and whatever it stores meanwhile must be deleted too.
  services.disturb(({ method }) => {
    if (method !== 'DELETE') return undefined;
    goOn();
    return vi.waitFor(() => expect(services.modelRequests()).toHaveLength(3));
  });
  await remove(clientId);
  expect(await sending).toBe('conversation_switched');
  // Retries, because the last cleaning up in the cloud may end after `remove` has returned.
  await vi.waitFor(async () => expect(await inCloud()).toEqual([]));
});

it('finishes a deletion after a restart if the app was closed in the middle of it', async () => {
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  const { conversationId } = await history();
  await rows();
  // Settles when the DELETE reaches the services. Its answer never comes, so the restart falls
  // between the request and the confirmation.
  const asked = new Promise<void>((resolve) => {
    computer.services.disturb(({ method }) => {
      if (method !== 'DELETE') return undefined;
      resolve();
      return new Promise(() => {});
    });
  });
  remove(conversationId).catch(() => {}); // the app restarts before the cloud answers
  await asked;

  computer.services.disturb(() => undefined);
  app = await start();
  // The conversation must be gone for the student right after the restart, while the cloud's copy
  // may take a moment longer.
  expect([textsOf(await history()), await rows()]).toEqual([[], []]);
  await vi.waitFor(async () => expect(await inCloud()).toEqual([]));
});

it('deletes a conversation from the cloud later if the last known list does not contain it', async () => {
  const { services } = computer;
  // Loses only the reading of lists. The message still reaches the cloud, so the app ends up with
  // a conversation whose cloud copy it has never seen listed.
  services.disturb(({ method, path }) =>
    method === 'GET' && /conversations/.test(path) ? 'lost' : undefined,
  );
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  const { conversationId } = await history();
  expect(await rows()).toMatchObject([{ clientId: conversationId }]);
  await remove(conversationId);

  services.disturb(() => undefined);
  // The deletion succeeded on this computer but left the cloud's copy behind. This check makes
  // sure that the restart below really has something to delete.
  expect(await inCloud()).toHaveLength(1);
  app = await start();
  expect(await rows()).toEqual([]);
  await vi.waitFor(async () => expect(await inCloud()).toEqual([]));
});

it('hides a deleted conversation even if an outdated list from the cloud arrives last', async () => {
  app = await start({ ZOLT_WORKSPACE_ROOT: '' }); // the default folder also lists conversations without a folder
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  const [{ clientId } = { clientId: '' }] = await rows();
  let letThrough = () => {};
  // Holds only one promise, so the first list request waits and later ones get `undefined` and
  // pass. `older` therefore arrives after the deletion and after a newer list.
  const fates = [new Promise<void>((resolve) => (letThrough = resolve))];
  computer.services.disturb(({ path }) => (path.endsWith('/conversations') ? fates.shift() : undefined));
  const older = rows();
  await remove(clientId);
  expect(await rows()).toEqual([]);
  letThrough();
  await older;
  // With the cloud lost, the app falls back on what it remembers. The outdated list must not have
  // brought the conversation back there.
  computer.services.disturb(() => 'lost');
  expect(await rows()).toEqual([]);
});

it('still lists the conversations while the cloud is unreachable', async () => {
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  const listed = await rows();
  expect(listed).toHaveLength(1);
  computer.services.disturb(() => 'lost');
  expect(await rows()).toEqual(listed);

  await openNew();
  app = await start();
  expect(await rows()).toMatchObject([{ clientId: listed[0]?.clientId, title: 'hello' }]);
  // The cloud is known to hold this conversation, so a deletion that cannot reach it must fail and
  // keep the row, or the conversation would come back later.
  await expect(remove(listed[0]?.clientId ?? '')).rejects.toThrow('conversation_delete_failed');
  expect(await rows()).toHaveLength(1);
});

it('starts and lists local conversations even if the services are slow', async () => {
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  const [listed] = await rows();
  // Shadows the outer `answer`, so releasing the services does not touch the reply to the message
  // box.
  let answer = () => {};
  const until = new Promise<void>((resolve) => (answer = resolve));
  computer.services.disturb(() => until);
  const startedAt = performance.now();
  app = await start();
  expect(await rows()).toMatchObject([{ clientId: listed?.clientId, serverId: '' }]);
  // Start and list together must take less than one read timeout, which shows that they did not
  // sit out a request that hangs.
  expect(performance.now() - startedAt).toBeLessThan(READ_TIMEOUT_MS);
  // Asked before the services are released, so this call has to wait for the cloud. It then
  // returns the complete row, including the server id that the local row lacked.
  const fromCloud = rows();
  answer();
  expect(await fromCloud).toEqual([listed]);
});

it('lists a new conversation after its first answer even if the cloud’s list is slow', async () => {
  await rows();
  let answer = () => {};
  const until = new Promise<void>((resolve) => (answer = resolve));
  computer.services.disturb(({ path }) => (path.endsWith('/conversations') ? until : undefined));
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  expect(await rows()).toMatchObject([{ title: 'hello', serverId: '' }]);
  answer();
});

it('lists a conversation that started while the cloud was unreachable beside those in the cloud', async () => {
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  await openNew();
  computer.services.disturb(() => 'lost');
  await app.ask('SEND_MESSAGE', { text: 'is anybody there' });
  await openNew();
  computer.services.disturb(() => undefined);
  // Newest first: the conversation that exists only on this computer is sorted among the cloud's
  // rows and not appended to them.
  expect((await rows()).map(({ title }) => title)).toEqual(['is anybody there', 'hello']);

  app = await start();
  const [first] = await rows();
  expect(textsOf(await switchTo(first?.clientId ?? ''))).toEqual(['is anybody there']);
  await remove(first?.clientId ?? '');
  expect(await rows()).toHaveLength(1);
});

it('keeps a conversation if the student cancels the deletion or the cloud cannot delete it', async () => {
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  const [row] = await rows();
  const { conversationId } = await history();
  // `answer` is shared by the whole file and no hook resets it, so a test that changes it has to
  // set it back, as happens below before the second attempt.
  answer = { button: 1, isChecked: false };
  expect(await remove(conversationId)).toEqual({ status: 'cancelled' });

  answer = { button: 0, isChecked: false };
  computer.services.disturb(({ method }) => {
    // The status of the refusal reappears at the end of the app's error: 503 becomes
    // `conversation_delete_failed_503`.
    if (method === 'DELETE') throw new Refusal(503, 'busy');
    return undefined;
  });
  await expect(remove(conversationId)).rejects.toThrow('conversation_delete_failed_503');
  expect(await rows()).toEqual([row]);
  expect(textsOf(await history())[0]).toBe('hello');
});

it('opens the newest conversation on another computer, and lists the others there', async () => {
  await app.ask('SEND_MESSAGE', { text: 'first' });
  const { conversationId: first } = await history();
  await openNew();
  await app.ask('SEND_MESSAGE', { text: 'second' });

  const other = await createTestComputer(computer.services);
  app = await other.start();
  expect(textsOf(await history())[0]).toBe('second');
  // Lists first, because this computer knows the older conversation only through the cloud's list.
  await rows();
  expect(textsOf(await switchTo(first))[0]).toBe('first');
  // `afterEach` closes only `computer`, so a test that creates another one has to close it itself.
  await other.close();
});

it('returns a queued message with its files after a restart', async () => {
  // The first turn never gets an answer and stays in flight, which is what makes the second
  // message wait in the queue.
  computer.services.script([{ type: 'silence' }]);
  void app.ask('SEND_MESSAGE', { text: 'first' }).catch(() => undefined);
  await vi.waitFor(() => expect(computer.services.modelRequests()).toHaveLength(1));
  const attachments = [{ kind: 'file', mediaType: 'text/csv', data: 'AAAA', fileName: 'data.csv' }];
  await app.ask('SEND_MESSAGE', { text: 'second', attachments });
  expect(await history()).toMatchObject({ waitingMessage: { text: 'second' } });

  app = await start();
  // Nothing is running after a restart, so the message is handed back as unsent instead of waiting
  // for a turn.
  const { unsentMessage, waitingMessage } = await history();
  expect(unsentMessage).toMatchObject({ text: 'second', attachments });
  expect(waitingMessage).toBeUndefined();
  // Until the page confirms by id that it took the message back, the app keeps it. After the
  // confirmation, the next start must not return it again.
  await app.window.tell(IPC_CHANNELS.UNSENT_TAKEN_BACK, unsentMessage?.id);
  app = await start();
  expect((await history()).unsentMessage).toBeUndefined();
});

it.each(['stored', 'left open', 'on screen', 'on screen at the last start'])(
  'adds messages from another computer to a conversation that was %s',
  async (place) => {
    await app.ask('SEND_MESSAGE', { text: 'first' });
    const { conversationId } = await history();
    const isOnScreen = place.startsWith('on screen');
    if (!isOnScreen) await openNew();
    if (place === 'stored') app = await start();

    await sendFromOtherComputer(conversationId, 'second');
    // On screen, the first `follow` adds the news and records the cloud's time as seen. The second
    // finds that time unchanged and returns false.
    if (place === 'on screen at the last start') app = await start();
    else if (isOnScreen) expect([await follow(), await follow()]).toEqual([true, false]);
    else await rows();
    const opened = isOnScreen ? await history() : await switchTo(conversationId);
    const answer = expect.any(String);
    expect(textsOf(opened)).toEqual(['first', answer, 'second', answer]);
    await app.ask('SEND_MESSAGE', { text: 'third' });
    const asked = JSON.stringify(computer.services.modelRequests().at(-1)?.messages);
    expect(asked).toMatch(/first.*second.*third/);
    await openNew();
    // Three questions and three answers: the turn's own messages, which are in the cloud by now,
    // must not be added a second time.
    expect(textsOf(await switchTo(conversationId))).toHaveLength(6);
  },
);

it('reports an interrupted answer, even if the cloud has all of it, until the conversation continues', async () => {
  const { services } = computer;
  const { conversationId } = await history();
  await rows();
  // Loses the request and also records it, so the test can tell when the app has tried to read the
  // list.
  const lose = vi.fn(() => 'lost' as const);
  services.disturb(({ path }) => (path.endsWith('/conversations') ? lose() : undefined));
  services.script([{ type: 'cut' }, text('It shines.')]);
  await app.ask('SEND_MESSAGE', { text: 'Tell me of the moon' });
  // After a turn, the app refreshes the list to mark its own messages as seen. That attempt has to
  // fail before the cloud is restored, or the full answer would count as seen and `follow` would
  // return false.
  await vi.waitFor(() => expect(lose).toHaveBeenCalled());
  services.disturb(() => undefined);
  expect(await follow()).toBe(true);
  const { terminalEvent, ...shown } = await history();
  expect(textsOf(shown)).toEqual(['Tell me of the moon', 'It shines.']);
  expect(terminalEvent).toMatchObject({ type: 'turn_failed', failure: { code: 'unreachable' } });

  // The added answer did not clear the failure. Only a message that continues the conversation
  // does.
  await sendFromOtherComputer(conversationId, 'And the sun?');
  expect(await follow()).toBe(true);
  expect((await history()).terminalEvent).toBeUndefined();
});

it('adds messages from another computer after the turn during which they arrived', async () => {
  const { services } = computer;
  await app.ask('SEND_MESSAGE', { text: 'first' });
  const { conversationId } = await history();
  await sendFromOtherComputer(conversationId, 'second');
  let bringNews = () => {};
  const news = new Promise<void>((resolve) => (bringNews = resolve));
  let goOn = () => {};
  const until = new Promise<void>((resolve) => (goOn = resolve));
  // Holds back the messages themselves and not the list, so `follow` has already noticed the
  // change and is waiting when the next turn starts.
  const asked = vi.fn(() => news);
  services.disturb(({ path }) => (path.endsWith('/messages') ? asked() : undefined));
  services.script([{ type: 'wait', until }]);

  const following = follow();
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  const sending = app.ask('SEND_MESSAGE', { text: 'third' });
  // Requests one and two belong to 'first' and to 'second' from the other computer, so the third
  // proves that this turn is running.
  await vi.waitFor(() => expect(services.modelRequests()).toHaveLength(3));
  bringNews();
  // The messages have arrived, but the host is busy, so they are set aside and nothing is reported
  // as new. The next `follow` after the turn adds them without fetching again.
  expect(await following).toBe(false);
  goOn();
  await sending;
  expect(await follow()).toBe(true);
  expect(textsOf(await history())).toContain('second');
});

it('cancels a switch that waits for the cloud when the student opens another conversation', async () => {
  await app.ask('SEND_MESSAGE', { text: 'first' });
  const { conversationId } = await history();
  await openNew();
  await sendFromOtherComputer(conversationId, 'second');
  // Refreshes the list so that it shows the other computer's change. With the older list the
  // conversation would look unchanged, and the switch would have nothing to wait for.
  await rows();
  computer.services.disturb(({ path }) => (path.endsWith('/messages') ? new Promise(() => {}) : undefined));
  const overtaken = switchTo(conversationId).catch((error) => error.message);
  const { conversationId: newest } = await openNew();
  expect(await overtaken).toBe('conversation_switch_superseded');
  expect((await history()).conversationId).toBe(newest);
  expect(textsOf(await switchTo(conversationId))).toHaveLength(2); // opens after one second, without the new messages
});

it('opens a new conversation while another one is still loading from the cloud', async () => {
  await app.ask('SEND_MESSAGE', { text: 'first' });
  const { conversationId: first } = await history();
  await openNew();
  await app.ask('SEND_MESSAGE', { text: 'second' });

  const other = await createTestComputer(computer.services);
  app = await other.start();
  await rows();
  // This computer has no copy of the first conversation, so the switch depends on these messages
  // and stays pending until something overtakes it.
  computer.services.disturb(({ path }) => (path.endsWith('/messages') ? new Promise(() => {}) : undefined));
  const overtaken = switchTo(first).catch((error) => error.message);
  const { conversationId: newest } = await openNew();
  expect(await overtaken).toBe('conversation_switch_superseded');
  expect((await history()).conversationId).toBe(newest);
  await other.close();
});

it('cancels a turn while its attachments are still being saved, and keeps the message', async () => {
  const attachments = [{ kind: 'file', mediaType: 'text/csv', data: 'AAAA', fileName: 'data.csv' }];
  const { conversationId } = await history();
  const sending = app.ask('SEND_MESSAGE', { text: 'count', attachments });
  // Sent right behind the message without waiting for any event, so the cancellation arrives
  // before the first model request.
  await app.ask('CANCEL_TURN', { conversationId });
  expect(await sending).toMatchObject({ stopReason: 'cancelled' });
  expect(textsOf(await history())).toEqual(['count']);
  expect(computer.services.modelRequests()).toEqual([]);
});

it('hands the model the pictures of a message, and the paths of all attachments', async () => {
  const attachments = [
    { kind: 'image', mediaType: 'image/png', data: 'AAAA', fileName: 'Cat.png' },
    { kind: 'file', mediaType: 'text/csv', data: 'AAAA', fileName: 'data.csv' },
  ];
  // A blank text is enough when there are attachments. The same text without them is refused at
  // the end of this test.
  await app.ask('SEND_MESSAGE', { text: ' ', attachments });
  const [question, note] = computer.services.modelRequests()[0]?.messages ?? [];
  expect(question?.content).toMatchObject([
    { type: 'image', mediaType: 'image/png', data: 'AAAA' },
    { type: 'text', text: expect.stringContaining('data.csv') },
    { type: 'text', text: ' ' },
  ]);
  // The note is a message of its own after the question. It names images before other files, each
  // list ending in a full stop, and the saved path has `cat.png` in lower case although the upload
  // was called `Cat.png`.
  expect(JSON.stringify(note?.content)).toMatch(/images\/cat\.png\. .*attachments\/data\.csv\. /);
  await expect(app.ask('SEND_MESSAGE', { text: ' ' })).rejects.toThrow('메시지 또는 첨부 파일이 필요합니다.');
});
