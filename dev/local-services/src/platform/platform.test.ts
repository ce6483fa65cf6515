/*
 * Runs the local services through the API client and checks what a client sees, from ownership and
 * versions to lost requests. The hooks give each test its own temporary folder and fresh services.
 * Tests that restart the services use the same folder again and assign the result to the shared
 * variable, so that clientFor reaches the running instance and afterEach closes it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { setTimeout } from 'node:timers/promises';
import { createQarnApiClient, type QarnApiClient } from '@zolt/sync-engine/platform/platform-client';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type LocalServices, startLocalServices } from '../local-services';

let folder: string;
let services: LocalServices;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-services-'));
  services = await startLocalServices({ folder });
});
afterEach(async () => {
  // The services may still be saving, so they are closed before their folder is removed.
  await services.close();
  rmSync(folder, { recursive: true });
});

/**
 * The token and address are read at each call, so a client for restarted services has to be made
 * after the restart.
 */
const clientFor = (token = services.token) => createQarnApiClient({ baseUrl: services.webUrl, token });

async function put(client: QarnApiClient, id: string, path: string, content: string) {
  const file = { path, content, storageObjectPath: null, sizeBytes: content.length, mimeType: 'text/plain' };
  return client.upsertFile(id, file);
}

/**
 * A binary file takes two steps: the upload returns a storage path, and the file then refers to it
 * with null as its content.
 */
async function putBytes(client: QarnApiClient, id: string, path: string, bytes: number[]) {
  const { storageObjectPath } = await client.uploadBlob(id, path, new Uint8Array(bytes), 'image/png');
  const file = { path, content: null, storageObjectPath, sizeBytes: bytes.length, mimeType: 'image/png' };
  return client.upsertFile(id, file);
}

test('a project is open to all tokens of its account and to no other account, even after a restart', async () => {
  const client = clientFor();
  const { id, slug } = await client.createProject({ name: 'Cats', slug: 'cats', template: 'dynamic' });
  // The slug `cats` is taken within this account, so the second project gets the first free
  // number, which starts at 2.
  expect((await client.createProject({ name: 'Cats', slug, template: 'dynamic' })).slug).toBe('cats-2');
  const text = await put(client, id, 'a.txt', '가');
  const picture = await putBytes(client, id, 'b.png', [1, 2]);
  // The same text sent again still counts as a change, because nextTimestamp moves on by at least
  // one millisecond.
  expect((await put(client, id, 'a.txt', '가')).updatedAt).not.toBe(text.updatedAt);
  const files = await client.listFiles(id);

  // Ben has an account of his own, while the second token is another sign-in to the newcomer's
  // account.
  const strangersToken = services.accounts.signIn(services.accounts.add('Ben'));
  const secondToken = services.accounts.signIn(services.accounts.newcomer);
  const { token } = services;
  await services.close();
  services = await startLocalServices({ folder });

  expect(services.token).toBe(token);
  const restarted = clientFor(secondToken);
  expect(await restarted.listFiles(id)).toEqual(files);
  expect([...(await buffer(await restarted.downloadBlob(id, picture.storageObjectPath ?? '')))]).toEqual([
    1, 2,
  ]);
  // Another account's project looks like one that does not exist, hence 404; an unknown token gets
  // 401.
  await expect(clientFor(strangersToken).listFiles(id)).rejects.toMatchObject({ status: 404 });
  await expect(clientFor('nobody').listProjects()).rejects.toMatchObject({ status: 401 });
});

test('a project that could not be saved at first is saved later', async () => {
  const inTheWay = ['projects', 'contents'].map((name) => join(folder, name));
  // Empty files with these names stand in the way of what the services want to save there, so
  // saving fails until they are removed.
  for (const path of inTheWay) writeFileSync(path, '');
  const client = clientFor();
  // Creating the project succeeds although it cannot be saved yet, whereas the upload below fails
  // at once.
  const { id } = await client.createProject({ name: 'Cats', slug: 'cats', template: 'dynamic' });
  await expect(putBytes(client, id, 'b.png', [1, 2])).rejects.toMatchObject({ status: 500 });
  await setTimeout(100); // meanwhile, the services try to save the project and fail
  for (const path of inTheWay) rmSync(path);
  const { storageObjectPath } = await putBytes(client, id, 'b.png', [1, 2]);
  await services.close();
  // After this restart the project and its bytes can only come from the folder.
  services = await startLocalServices({ folder });
  const bytes = await buffer(await clientFor().downloadBlob(id, storageObjectPath ?? ''));
  expect([...bytes]).toEqual([1, 2]);
});

test('a new version also records the state before it, and a restore brings back texts and bytes', async () => {
  const client = clientFor();
  const { id } = await client.createProject({ name: 'Dogs', slug: 'dogs', template: 'dynamic' });
  await put(client, id, 'a.txt', 'one');
  await putBytes(client, id, 'b.png', [1]);

  const { storageObjectPath } = await client.uploadBlob(id, 'b.png', new Uint8Array([2]));
  const turn = await client.createVersion(id, {
    source: 'ai_turn',
    sourceTurnId: 'turn_1',
    label: null,
    changes: [
      { path: 'b.png', kind: 'upsert', content: null, storageObjectPath, sizeBytes: 1, mimeType: null },
      { path: 'a.txt', kind: 'delete' },
    ],
  });
  // The version records the new byte but leaves the current file alone, so the download still
  // gives 1 until putBytes stores the 2.
  expect([...(await buffer(await client.downloadBlob(id, storageObjectPath)))]).toEqual([1]);
  await putBytes(client, id, 'b.png', [2]);
  await client.deleteFile(id, 'a.txt');
  await put(client, id, 'c.txt', 'new');

  // The parent version holds the state before the turn: a.txt and b.png with the byte 1. The later
  // c.txt is not part of it and is deleted.
  const { restored, safetyNetVersion } = await client.restoreVersion(id, turn.parentVersionId ?? '', {});
  expect(restored).toEqual({ versionId: turn.parentVersionId, fileCount: 2, deletedPaths: ['c.txt'] });
  expect((await client.listFiles(id)).map(({ path, content }) => [path, content])).toEqual([
    ['a.txt', 'one'],
    ['b.png', null],
  ]);
  expect([...(await buffer(await client.downloadBlob(id, storageObjectPath)))]).toEqual([1]);
  // The restore first recorded the state that it replaced, so this version brings back the byte 2.
  await client.restoreVersion(id, safetyNetVersion.id, {});
  expect([...(await buffer(await client.downloadBlob(id, storageObjectPath)))]).toEqual([2]);
});

test('simulates lost requests, lost responses and delayed responses', async () => {
  const client = clientFor();
  const lastName = async () => (await client.listProjects()).at(-1)?.name;
  const create = (name: string) => client.createProject({ name, slug: 'x', template: 'dynamic' });
  // A lost request has no effect, while an unanswered one is carried out and loses only its
  // response. The client sees status 0 both times.
  services.disturb(({ method }) => (method === 'POST' ? 'lost' : undefined));
  await expect(create('One')).rejects.toMatchObject({ status: 0 });
  expect(await lastName()).toBeUndefined();
  services.disturb(({ method }) => (method === 'POST' ? 'unanswered' : undefined));
  await expect(create('Two')).rejects.toMatchObject({ status: 0 });
  expect(await lastName()).toBe('Two');

  let answer = () => {};
  // The resolver is handed out of the promise so that the test decides when the response may
  // leave.
  const held = new Promise<void>((resolve) => {
    answer = resolve;
  });
  services.disturb(({ method }) => (method === 'POST' ? held : undefined));
  const created = create('Three');
  await expect.poll(lastName).toBe('Three');
  // A settled `created` would win as the first entry, so `waiting` shows that the response is
  // still held back although the project exists.
  expect(await Promise.race([created, 'waiting'])).toBe('waiting');
  answer();
  expect(await created).toMatchObject({ name: 'Three' });
});
