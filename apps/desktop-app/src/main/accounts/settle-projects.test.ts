/*
 * Checks how project folders keep or lose their link to a platform project when they are copied,
 * renamed, imported or damaged outside the app. The link is in `.zolt/workspace.json` inside the
 * folder, so it travels with every copy and may be wrong. Most tests change folders on disk and
 * then import them or start the app again, which settles the links. Two call `settleFolders`
 * directly on the stores, to set up cases that involve several folders or accounts.
 */
import { existsSync } from 'node:fs';
import { cp, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { sampleMission } from '../testing/sample-mission';
import { createTestComputer, type RunningMain, type TestComputer } from '../testing/start-main';
import { settleFolders } from './settle-projects';
import { openStores } from './stores';

let computer: TestComputer;
let app: RunningMain | undefined;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

/**
 * Serves for the first start as well as later ones. The computer stays the same, so the next app
 * finds the folders and data that the former one left.
 */
async function restart(): Promise<RunningMain> {
  app?.shell.app.quit();
  const answerMessage = () => ({ button: 0, isChecked: false });
  app = await computer.start({ env: { ZOLT_WORKSPACE_ROOT: '' }, answerMessage });
  return app;
}
type Asked = Pick<RunningMain, 'ask'>;
const folderOnScreen = async ({ ask }: Asked) => (await ask('APP_INFO')).workspaceRoot;
/**
 * Gives undefined for a folder that is not listed, so a missing folder cannot pass for one whose
 * `projectId` is null.
 */
const findFolder = async ({ ask }: Asked, path: string) =>
  (await ask('SYNC_LIST_LOCAL')).find(({ folderPath }) => folderPath === path);

it('unlinks a copied folder from the original’s project, when it is opened and at the next start', async () => {
  const { ask } = await restart();
  const cats = await ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  await writeFile(join(cats.folderPath, 'game.js'), 'play()');
  await ask('SYNC_PUSH');
  // The defaults are never used, since there are two names; they only keep undefined out of the
  // types.
  const [opened = '', found = ''] = ['a copy', 'cats (2)'].map((name) =>
    join(dirname(cats.folderPath), name),
  );
  for (const copy of [opened, found]) {
    // Copies the metadata too, so three folders now claim one project. Equal timestamps give no
    // hint which is the original.
    await cp(cats.folderPath, copy, { recursive: true, preserveTimestamps: true });
  }
  await ask('SYNC_PUSH');
  // Only the first copy is opened. The other must be noticed at the next start.
  await ask('IMPORT_FOLDER', opened);
  expect(await ask('SYNC_GET_ACTIVE')).toBe(null);
  expect(existsSync(join(opened, '.zolt', 'workspace.json'))).toBe(false);

  const next = await restart();
  // Sync reopens only projects, so this unlinked folder is reopened because it was the last one in
  // use.
  expect(await folderOnScreen(next)).toBe(opened);
  expect(existsSync(join(found, '.zolt', 'workspace.json'))).toBe(false);
  // Unlinking removes the metadata but must leave the student's files alone.
  expect(existsSync(join(found, 'game.js'))).toBe(true);
  expect(await findFolder(next, cats.folderPath)).toMatchObject({ projectId: cats.projectId });
});

it('keeps chats, mission and permissions of a folder that was renamed while the app was closed', async () => {
  const { ask } = await restart();
  const { folderPath } = await ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  await ask('PERMISSIONS_SET', { action: 'setMode', mode: 'auto' });
  await ask('LEARNING_START_MISSION', sampleMission, undefined, 'game', false);
  const stateOf = async ({ ask }: Asked) => [
    (await ask('GET_HYDRATED_HISTORY')).conversationId,
    (await ask('LEARNING_GET_ACTIVE')).missionRunId,
    (await ask('PERMISSIONS_GET')).mode,
  ];
  const before = await stateOf({ ask });
  app?.shell.app.quit();
  // The new name has nothing in common with 'cats', so the folder can only be recognised by the
  // metadata that moves with it.
  const renamed = join(dirname(folderPath), '고양이');
  await rename(folderPath, renamed);

  const next = await restart();
  expect(await folderOnScreen(next)).toBe(renamed);
  expect(await stateOf(next)).toEqual(before);
});

it('gives a folder no permissions of another account, even if its metadata names that account’s folder', async () => {
  const stores = openStores(join(computer.folder, 'data'));
  const [mine = '', theirs = ''] = ['mine', 'theirs'].map((account) => join(computer.folder, account));
  stores.permissions.setPermissionMode(join(theirs, 'game'), 'auto');
  await mkdir(join(mine, 'trap', '.zolt'), { recursive: true });
  // Joined to the folder `mine`, this slug leads to `theirs/game`. Taken as the folder's former
  // name, it would bring the mode 'auto' along.
  const notes = JSON.stringify({ projectId: 'p', slug: '../theirs/game' });
  await writeFile(join(mine, 'trap', '.zolt', 'workspace.json'), notes);
  await settleFolders(mine, stores);
  expect(stores.permissions.getPermissions(join(mine, 'trap')).mode).toBe('ask');
});

it('keeps the chats of two folders apart when one was renamed to the other’s old name', async () => {
  const stores = openStores(join(computer.folder, 'data'));
  const base = join(computer.folder, 'projects');
  // Maps each old name to the new one. Moving the chats one by one in this order would put those
  // of 'game 3' into 'game 2' while the chats of 'game 2' are still there.
  const renamed = { 'game 3': 'game 2', 'game 2': 'game', game: 'old game' };
  for (const [slug, name] of Object.entries(renamed)) {
    // The chat is stored under the old path, while the folder exists only under its new name, as
    // after a rename.
    stores.conversations.createConversation('sam', join(base, slug));
    await mkdir(join(base, name, '.zolt'), { recursive: true });
    await writeFile(join(base, name, '.zolt', 'workspace.json'), JSON.stringify({ projectId: slug, slug }));
  }
  const chatsIn = (names: string[]) =>
    names.map((name) => stores.conversations.getActiveConversationId('sam', join(base, name)));
  const before = chatsIn(Object.keys(renamed));
  await settleFolders(base, stores);
  // Both lists are in the same order, so the chat of 'game 3' must now be found under 'game 2',
  // and so on along the chain.
  expect(chatsIn(Object.values(renamed))).toEqual(before);
});

it('keeps an imported folder linked to its project under a new name, but not a second copy', async () => {
  const { ask } = await restart();
  const { folderPath, projectId } = await ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  // Both copies are outside the projects folder, so importing moves them into it.
  const [first = '', second = ''] = ['from school', 'once more'].map((name) => join(computer.folder, name));
  for (const copy of [first, second]) await cp(folderPath, copy, { recursive: true });
  await ask('SYNC_SET_ACTIVE', null);
  // With the original gone, the first copy can take over the project. The second then finds it
  // taken and loses its link.
  await rm(folderPath, { recursive: true });

  await ask('IMPORT_FOLDER', first);
  expect(await ask('SYNC_GET_ACTIVE')).toMatchObject({ projectId, slug: 'from school' });
  const notes = join(dirname(folderPath), 'from school', '.zolt', 'workspace.json');
  // The slug must follow the new folder name, since later starts read it from this file.
  expect(JSON.parse(await readFile(notes, 'utf8'))).toMatchObject({ slug: 'from school' });
  await ask('IMPORT_FOLDER', second);
  expect(await ask('SYNC_GET_ACTIVE')).toBe(null);
});

it('treats a folder as unlinked when the platform does not know its project', async () => {
  const { ask } = await restart();
  const { folderPath } = await ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  // The slug matches an existing project but the id does not, so a matching name alone must not
  // link the folder.
  const unknown = JSON.stringify({ projectId: 'somebody-elses', slug: 'cats' });
  const imported = join(computer.folder, 'from a friend');
  await mkdir(join(imported, '.zolt'), { recursive: true });
  await writeFile(join(imported, '.zolt', 'workspace.json'), unknown);
  const moved = await ask('IMPORT_FOLDER', imported);
  if (moved.status !== 'moved') throw new Error(`the folder was ${moved.status}`);
  expect(await findFolder({ ask }, moved.workspaceRoot)).toMatchObject({ projectId: null });

  // Makes this the last folder in use before its metadata is replaced, so the next start must both
  // unlink it and reopen it.
  await ask('IMPORT_FOLDER', folderPath);
  await writeFile(join(folderPath, '.zolt', 'workspace.json'), unknown);
  const next = await restart();
  expect(await findFolder(next, folderPath)).toMatchObject({ projectId: null });
  expect(await folderOnScreen(next)).toBe(folderPath);
});

it('reopens the last project, even if its metadata was deleted', async () => {
  const { ask } = await restart();
  const cats = await ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  await writeFile(join(cats.folderPath, 'game.js'), 'play()');
  await ask('SYNC_PUSH');
  await ask('SYNC_NEW_PROJECT', { name: 'Dogs', slug: 'dogs' });
  // Goes back to the older project, so that the last one used differs from the last one created.
  await ask('SYNC_SET_ACTIVE', cats.projectId);
  expect(await (await restart()).ask('SYNC_GET_ACTIVE')).toMatchObject(cats);
  app?.shell.app.quit();
  // The folder itself no longer says which project it belongs to, so the link must be restored
  // from what is known outside it.
  await rm(join(cats.folderPath, '.zolt'), { recursive: true });
  expect(await (await restart()).ask('SYNC_GET_ACTIVE')).toMatchObject(cats);
});
