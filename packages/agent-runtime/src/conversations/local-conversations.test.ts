import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ContentBlock, Conversation } from '@zolt/agent-protocol/conversation';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bundleScript } from '../testing/bundle-script';
import { initLocalConversations, type LocalConversations } from './local-conversations';
import { ACCOUNT, CONVERSATION_COUNT, conversationOfSave } from './testing/save-loop';

const PICTURE = Buffer.from('a picture').toString('base64');
const PICTURE_ID = createHash('sha256').update(PICTURE).digest('hex');

let folder: string;
let path: string;
let store: LocalConversations;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-conversations-'));
  path = join(folder, 'zolt-conversations.json');
  store = initLocalConversations(folder);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const conversation = (id: string, more: Partial<Conversation> = {}): Conversation => ({
  id,
  title: 'Game',
  createdAt: '2025-01-01T00:00:00.000Z',
  updatedAt: '2025-01-01T00:00:00.000Z',
  messages: [{ role: 'user', content: [{ type: 'text', text: 'hi' }] }],
  ...more,
});

const withPicture = (id: string) =>
  conversation(id, {
    messages: [
      {
        role: 'tool_result',
        toolUseId: 't',
        content: [{ type: 'image', mediaType: 'image/png', data: PICTURE }],
      },
    ],
  });

test('restores conversations after a restart, with their pictures from the media folder', () => {
  const { messages, ...facts } = withPicture('conv_1');
  const seen = { ...facts, messages, earlierMessages: messages };
  store.saveConversation('acct:1', '/game', seen);
  const created = store.createConversation('acct:1', '/new');
  expect(created).toMatchObject({ title: '새 대화', messages: [] });
  expect(created.id).toMatch(/^conv_[0-9a-f-]{36}$/);

  const image = { type: 'image', mediaType: 'image/png', mediaId: PICTURE_ID };
  const stored = [{ ...messages[0], content: [image] }];
  const file = {
    version: 2,
    ownerByConversation: { conv_1: 'acct:1', [created.id]: 'acct:1' },
    activeByAccountWorkspace: { 'acct:1': { '/game': 'conv_1', '/new': created.id } },
    conversations: {
      conv_1: { ...facts, messages: stored, earlierMessages: stored },
      [created.id]: created,
    },
  };
  expect(readFileSync(path, 'utf8')).toBe(JSON.stringify(file));

  store = initLocalConversations(folder);
  const active = store.getActiveConversation('acct:1', '/game');
  expect(active).toEqual(seen);
  active?.messages.pop(); // changing a returned conversation must not change the stored one
  expect(store.getConversationById('acct:1', 'conv_1')).toEqual(seen);
  expect(store.getActiveConversation('acct:1', '/new')).toEqual(created);
});

test('a conversation belongs to the account that saved it last', () => {
  store.saveConversation('acct:1', '/game', conversation('conv_1'));
  store.saveConversation('acct:1', '', conversation('conv_2', { messages: [] }));
  expect(store.activeConversationPointers()).toEqual([{ workspaceRoot: '/game', conversationId: 'conv_1' }]);
  store.saveConversation('acct:2', '', conversation('conv_1'));

  expect(store.getActiveConversation('acct:1', '/game')).toBeNull();
  expect(store.getConversationById('acct:1', 'conv_1')).toBeNull();
  expect([store.hasConversationHistory('acct:1'), store.hasConversationHistory('acct:2')]).toEqual([
    false,
    true,
  ]);
  expect(store.deleteConversation('acct:1', 'conv_1')).toEqual({ deleted: false, wasActiveIn: [] });
  expect(store.getConversationById('acct:2', 'conv_1')).not.toBeNull();
});

test('returns the folders where a deleted conversation was open', () => {
  for (const project of ['/a', '/b']) store.saveConversation('acct:1', project, conversation('conv_1'));
  store.saveConversation('acct:1', '/c', conversation('conv_2'));
  expect(store.deleteConversation('acct:1', 'conv_1')).toEqual({ deleted: true, wasActiveIn: ['/a', '/b'] });
  store = initLocalConversations(folder);
  expect(store.getConversationById('acct:1', 'conv_1')).toBeNull();
  expect(store.activeConversationPointers()).toEqual([{ workspaceRoot: '/c', conversationId: 'conv_2' }]);
});

test('remembers the pictures that the student sent, and none that the agent saw, after a deletion and a restart', () => {
  const { messages } = withPicture('conv_1');
  store.saveConversation('acct:1', '/a', conversation('conv_1', { messages }));
  expect(store.sentPictures('acct:1').size).toBe(0);
  const content = messages[0]?.content as ContentBlock[];
  store.saveConversation('acct:1', '/a', conversation('conv_2', { messages: [{ role: 'user', content }] }));
  for (const deletion of [() => {}, () => store.deleteConversation('acct:1', 'conv_2')]) {
    deletion();
    expect([...initLocalConversations(folder).sentPictures('acct:1')]).toEqual([PICTURE_ID]);
  }
});

test('an account takes over the conversations of its sign-in token', () => {
  for (const [project, id] of [
    ['/old/moved', 'conv_1'],
    ['/old/gone', 'conv_2'],
    [folder, 'conv_3'],
    ['/old/taken', 'conv_4'],
  ] as const) {
    store.saveConversation('token', project, conversation(id));
  }
  store.saveConversation('acct:1', '/new/taken', conversation('conv_5'));
  const pathRewrites = new Map([
    ['/old/moved', '/new/moved'],
    ['/old/taken', '/new/taken'],
  ]);
  store.rekeyAccount({ oldAccountKey: 'token', newAccountKey: 'acct:1', pathRewrites });

  store = initLocalConversations(folder);
  expect(store.activeConversationPointers()).toEqual([
    { workspaceRoot: '/new/taken', conversationId: 'conv_5' },
    { workspaceRoot: '/new/moved', conversationId: 'conv_1' },
    { workspaceRoot: folder, conversationId: 'conv_3' },
  ]);
  expect(store.getConversationById('acct:1', 'conv_2')).not.toBeNull();
  expect(store.hasConversationHistory('token')).toBe(false);
});

test.each([
  ['damaged', '{"version":2,"conversations":{"conv_1":'],
  ['of a newer app', '{"version":3,"conversations":{}}'],
])('keeps a copy of a file that is %s before the first save', (_, content) => {
  writeFileSync(path, content);
  expect(store.getActiveConversation('acct:1', '/game')).toBeNull();
  store.saveConversation('acct:1', '/game', conversation('conv_2'));
  const aside = readdirSync(folder).filter((name) => name.includes('unreadable'));
  expect(aside.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([content]);
});

test('drops only the damaged entries', () => {
  const sound = conversation('conv_1');
  const [message] = sound.messages;
  const damagedBlocks = [
    { type: 'text' },
    { type: 'image', mediaType: 'image/png', data: 7 },
    { type: 'attachment' },
    { type: 'attachment', ref: { kind: 'file' } },
    { type: 'attachment', ref: { kind: 'selection', path: 'a.txt' } },
  ];
  const conversations = {
    conv_0: { id: 'conv_0', title: 'no messages' },
    conv_1: {
      ...sound,
      messages: [
        null,
        { role: 'user' },
        { ...message, content: [null, ...damagedBlocks, ...(message?.content ?? [])] },
      ],
    },
    conv_2: null,
    conv_5: { messages: sound.messages, unsentMessage: { text: 'no id' } },
  };
  const ownerByConversation = {
    conv_0: 'acct:1',
    conv_1: 'acct:1',
    conv_2: 'acct:1',
    conv_3: 7,
    conv_5: 'acct:1',
  };
  const activeByAccountWorkspace = { 'acct:1': { '/game': 'conv_0' }, 'acct:2': null };
  writeFileSync(
    path,
    JSON.stringify({ version: 2, ownerByConversation, activeByAccountWorkspace, conversations }),
  );

  expect(store.getActiveConversation('acct:1', '/game')).toBeNull();
  expect(store.listLocalConversations('acct:1').map(({ id }) => id)).toEqual(['conv_1', 'conv_5']);
  expect(store.getConversationById('acct:1', 'conv_5')).toMatchObject({ title: '새 대화', updatedAt: '' });
  store.saveConversation('acct:1', '/game', conversation('conv_4'));
  store = initLocalConversations(folder);
  expect(store.getConversationById('acct:1', 'conv_1')).toEqual(sound);
  expect(store.getActiveConversation('acct:1', '/game')?.id).toBe('conv_4');
});

test('keeps conversations without an owner in the file, but shows them to no account', () => {
  const old = withPicture('conv_1');
  writeFileSync(path, JSON.stringify({ version: 1, conversations: { conv_1: old } }));
  expect(store.hasConversationHistory('acct:1')).toBe(false);
  store.saveConversation('acct:1', '/game', conversation('conv_2'));
  const { version, conversations } = JSON.parse(readFileSync(path, 'utf8'));
  expect(version).toBe(2);
  expect(conversations.conv_1.messages[0].content[0].mediaId).toBe(PICTURE_ID);
});

test('a save leaves the workflow record of a newer app as it is', () => {
  const workflow = { schemaVersion: 2, roadmap: ['a plan'] };
  const conversations = { conv_1: { ...conversation('conv_1'), workflow } };
  writeFileSync(
    path,
    JSON.stringify({ version: 2, ownerByConversation: { conv_1: 'acct:1' }, conversations }),
  );
  const blocked = {
    schemaVersion: 1 as const,
    phase: 'discovery' as const,
    stateRevision: 0,
    updatedAt: '',
    plans: [],
    decisions: [],
  };
  for (const title of ['once', 'twice']) {
    store.saveConversation('acct:1', '/game', conversation('conv_1', { title, workflow: blocked }));
  }
  store = initLocalConversations(folder);
  expect(store.getConversationById('acct:1', 'conv_1')).toMatchObject({ title: 'twice', workflow });
});

test.each([
  ['until it succeeds', () => void vi.advanceTimersToNextTimer()],
  ['when the app ends', () => store.saveUnsaved()],
])('repeats a failed save %s', (_, trySave) => {
  vi.useFakeTimers();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const media = join(folder, 'zolt-media');
  writeFileSync(media, 'in the way');
  store.saveConversation('acct:1', '/game', withPicture('conv_1'));
  expect(warn).toHaveBeenCalledWith('[ZOLT] local conversation persist failed:', expect.any(Error));
  expect(store.getActiveConversation('acct:1', '/game')).toEqual(withPicture('conv_1'));
  vi.advanceTimersToNextTimer();
  expect(store.isUnsaved).toBe(true);
  warn.mockRestore();

  rmSync(media);
  trySave();
  expect(store.isUnsaved).toBe(false);
  vi.useRealTimers();
  store = initLocalConversations(folder);
  expect(store.getActiveConversation('acct:1', '/game')).toEqual(withPicture('conv_1'));
});

test('deletes the pictures of deleted conversations, unless they may still be needed', () => {
  const picturesLeft = () => readdirSync(join(folder, 'zolt-media')).length;
  store.saveConversation('acct:1', '/game', withPicture('conv_1'));
  store.saveConversation('acct:2', '/game', withPicture('conv_2'));
  const other = withPicture('conv_3');
  other.messages.push({ role: 'user', content: [{ type: 'image', mediaType: 'image/png', data: 'AAAA' }] });
  store.saveConversation('acct:1', '/game', other);
  store.deleteConversation('acct:1', 'conv_1');
  store.deleteConversation('acct:1', 'conv_3');
  const copyAside = `${path}.unreadable-1`;
  writeFileSync(copyAside, '');
  store.removeStrayPictures();
  expect(picturesLeft()).toBe(2);
  rmSync(copyAside);
  store.removeStrayPictures();
  expect(picturesLeft()).toBe(1);
  store.deleteConversation('acct:2', 'conv_2');
  store.removeStrayPictures(); // keeps the pictures: an empty store may also be one that could not be read
  expect(picturesLeft()).toBe(1);
});

test('saves the latest changes of a large history when the app exits', () => {
  const text = 'a'.repeat(5_000_000);
  const messages = [{ role: 'user' as const, content: [{ type: 'text' as const, text }] }];
  for (const title of ['once', 'twice']) {
    store.saveConversation('acct:1', '/game', conversation('conv_1', { title, messages }));
  }
  store.saveUnsaved();
  store = initLocalConversations(folder);
  expect(store.getActiveConversation('acct:1', '/game')).toEqual(
    conversation('conv_1', { title: 'twice', messages }),
  );
});

test.each([
  ['loses at most that save', 320_000, 12],
  ['leaves a whole save of a large history', 1_600_000, 4],
])('a process killed while it saves %s', async (_, textLength, kills) => {
  const script = join(folder, 'save-loop.mjs');
  const contents = `
    import { saveForever } from './testing/save-loop';
    await saveForever(process.argv[2], ...process.argv.slice(3).map(Number));`;
  await bundleScript(contents, import.meta.dirname, script);
  const userDataDir = join(folder, 'user-data');
  store = initLocalConversations(userDataDir);
  const indexes = Array.from({ length: CONVERSATION_COUNT }, (_, index) => index);
  for (const save of indexes) {
    store.saveConversation(ACCOUNT, '/project', conversationOfSave(save, textLength));
  }
  store.saveUnsaved();

  let lastStored = CONVERSATION_COUNT - 1;
  for (let kill = 0; kill < kills; kill += 1) {
    const lastFinished = await saveUntilKilled(script, userDataDir, lastStored + 1, textLength);
    store = initLocalConversations(userDataDir);
    const stored = indexes.map((index) => store.getConversationById(ACCOUNT, `conv_${index}`));
    const newest = Math.max(...stored.map((conversation) => Number(conversation?.title)));
    const isLarge = textLength > 1_000_000;
    expect(newest).toBeGreaterThanOrEqual(isLarge ? lastStored + 1 : lastFinished);
    expect(newest).toBeLessThanOrEqual(lastFinished + 1);

    const expected = indexes.map((index) => newest - ((newest - index) % CONVERSATION_COUNT));
    expect(stored).toEqual(expected.map((save) => conversationOfSave(save, textLength)));
    expectSoundFiles(userDataDir);
    lastStored = newest;
  }
});

/** Starts a process that saves, kills it and returns the number of the last save that it reported. */
async function saveUntilKilled(
  script: string,
  userDataDir: string,
  firstSave: number,
  textLength: number,
): Promise<number> {
  const child = spawn(process.execPath, [script, userDataDir, String(firstSave), String(textLength)], {
    stdio: ['ignore', 'pipe', 'inherit'],
    timeout: 30_000,
  });
  let output = `${firstSave - 1}\n`; // the process may be killed before it reports a save
  const closed = new Promise((resolve) => child.once('close', resolve));
  child.stdout.setEncoding('utf8').on('data', (text) => {
    output += text;
  });
  const storedAt = () => statSync(join(userDataDir, 'zolt-conversations.json')).mtimeMs;
  const before = storedAt();
  await vi.waitUntil(() => storedAt() !== before, { interval: 1, timeout: 20_000 });
  await sleep(Math.random() * (textLength / 12_000)); // time for about one save
  child.kill('SIGKILL');
  await closed;
  return Number(output.trim().split('\n').at(-1));
}

function expectSoundFiles(userDataDir: string): void {
  const files = readdirSync(userDataDir).filter((name) => !/\.(tmp|last)$/.test(name));
  expect(files).toEqual(['zolt-conversations.json', 'zolt-media']);
  const media = join(userDataDir, 'zolt-media');
  for (const name of readdirSync(media).filter((file) => !file.endsWith('.tmp'))) {
    const base64 = readFileSync(join(media, name), 'base64');
    expect(createHash('sha256').update(base64).digest('hex')).toBe(name);
  }
}
