import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { failureOf } from '@zolt/agent-protocol/failures';
import { type NetworkFault, Refusal } from '@zolt/local-services/http';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { noteMovedFile } from './moved-files';
import { QarnApiClient, QarnApiError } from './platform/platform-client';
import type { SyncStatus } from './sync-engine';
import { type Computer, type Files, type SharedProject, startSharedProject } from './testing/shared-project';
import type { TurnVersion } from './turn-versions';

const PICTURE = Buffer.from([0x89, 0x50, 0, 1, 2, 3]);
const KEPT = { source: 'pre_ai_turn_guard', turnId: 'kept' } as const;
/** Ways in which a request ends without the platform's response. */
const UNANSWERED: readonly NetworkFault[] = ['lost', 'unanswered', { filtered: 200 }, { filtered: 400 }];

let cloud: SharedProject;
beforeEach(async () => {
  cloud = await startSharedProject();
});
afterEach(() => cloud.close());

describe('two computers on one project', () => {
  it('sync new and edited files in both directions', async () => {
    const [school, home] = [await cloud.openComputer(), await cloud.openComputer()];
    school.write({ 'index.html': '<h1>안녕</h1>', 'art/cat.png': PICTURE, 'node_modules/x.js': 'x' });
    await school.push();
    await home.pull();
    expect(home.files()).toEqual({
      'index.html': '<h1>안녕</h1>',
      'art/cat.png': PICTURE.toString('base64'),
    });

    home.write({ 'index.html': '<h1>Hello</h1>', 'new.txt': 'new' });
    await home.push();
    await school.pull();
    expect(school.files()).toMatchObject({ 'index.html': '<h1>Hello</h1>', 'new.txt': 'new' });
    expect(school.questions).toEqual([]);
    expect(home.questions).toEqual([]);
  });

  it.each([
    ['edited', 'mine'],
    ['unedited', 'game'],
  ])('move a file that one of them has moved, unless the other has edited it: %s', async (_, content) => {
    const [school, home] = await openTwo({ 'index.html': 'game' });
    rmSync(join(home.folder, 'index.html'));
    home.write({ '.history/1/index.html': 'game' });
    await home.push();
    school.write({ 'index.html': content });
    for (const computer of [school, home]) await computer.push();
    const left = content === 'game' ? {} : { 'index.html': content };
    for (const computer of [school, home]) {
      expect(computer.files()).toEqual({ '.history/1/index.html': 'game', ...left });
    }
  });

  it('report newer files on the platform, but not if their old content was written again', async () => {
    const [school, home] = await openTwo({ 'index.html': 'first' });
    for (const [content, outcome] of [
      ['second', 'behind'],
      ['first', 'idle'],
    ] as const) {
      home.write({ 'index.html': content });
      await home.push();
      expect(await school.push()).toBe(outcome);
    }
  });

  it('sync when the student returns, but only if the other computer has changed files', async () => {
    const [school, home] = await openTwo({ 'index.html': 'first' });
    const told: string[] = [];
    school.engine.on('status', ({ kind }) => told.push(kind));
    const comeBack = () => school.engine.lookForNewerFiles(cloud.project.id);
    await comeBack();
    home.write({ 'index.html': 'second' });
    await home.push();
    const { length } = cloud.services.requests;
    await comeBack(); // too soon for another check
    expect([told, cloud.services.requests]).toEqual([[], expect.objectContaining({ length })]);
    vi.useFakeTimers({ now: Date.now() + 300_000, toFake: ['Date'] });
    await comeBack();
    vi.useRealTimers();
    expect(told).toEqual(['syncing']); // the sync starts at once
    await vi.waitFor(() => expect(told).toEqual(['syncing', 'behind']));
  });

  it.each([
    { what: 'changed', before: { 'notes.txt': 'first' }, answer: 'keep_local', winner: 'of home' },
    { what: 'changed', before: { 'notes.txt': 'first' }, answer: 'keep_remote', winner: 'of school' },
    { what: 'created', before: {}, answer: 'keep_local', winner: 'of home' },
    { what: 'created', before: {}, answer: 'keep_remote', winner: 'of school' },
  ] as const)('ask once about a file that both have $what: $answer', async ({ before, answer, winner }) => {
    const [school, home] = await openTwo(before, () => answer);
    school.write({ 'notes.txt': 'of school' });
    home.write({ 'notes.txt': 'of home' });
    await school.push();
    await home.push();
    await home.push();

    expect(home.questions).toMatchObject([
      { relPath: 'notes.txt', local: { content: 'of home' }, remote: { content: 'of school' } },
    ]);
    expect(home.files()['notes.txt']).toBe(winner);
    expect(cloud.files()).toEqual({ 'notes.txt': winner });
    expect(school.files()['notes.txt']).toBe('of school');
    const kept = new Map(cloud.versions().map(({ id, files }) => [id, files['notes.txt']]));
    expect([...kept.values()]).toEqual(expect.arrayContaining(['of home', 'of school']));
    const wayBack = await home.engine.findWayBack(cloud.project.id);
    expect(kept.get(wayBack?.versionId ?? '')).toBe(answer === 'keep_remote' ? 'of home' : undefined);
  });

  it.each([
    { answer: 'keep_local', left: {}, kept: [{ 'old.txt': 'old' }, {}] },
    { answer: 'keep_remote', left: { 'old.txt': 'old' }, kept: [] },
  ] as const)('ask about a file that was deleted on one of them: $answer', async ({ answer, left, kept }) => {
    const [, home] = await openTwo({ 'old.txt': 'old' }, () => answer);
    rmSync(join(home.folder, 'old.txt'));
    await home.push();
    expect(home.questions).toMatchObject([{ relPath: 'old.txt', local: null }]);
    expect(home.files()).toEqual(left);
    expect(cloud.files()).toEqual(left);
    expect(cloud.versions().map(({ files }) => files)).toEqual(kept);
  });

  it('keep both copies while a question is unanswered, and ask again once one copy has changed', async () => {
    const [school, home] = await openTwo({ 'a.txt': 'a', 'gone.txt': 'gone' }, () => 'keep_both');
    school.write({ 'a.txt': 'of school' });
    await school.push();
    home.write({ 'a.txt': 'of home', 'new.txt': 'new' });
    rmSync(join(home.folder, 'gone.txt'));
    for (const _ of ['first', 'second']) expect(await home.push()).toBe('conflict');
    expect(home.questions.map(({ relPath }) => relPath)).toEqual(['a.txt', 'gone.txt']);
    expect(home.files()).toEqual({ 'a.txt': 'of home', 'new.txt': 'new' });
    expect(cloud.files()).toEqual({ 'a.txt': 'of school', 'gone.txt': 'gone', 'new.txt': 'new' });
    expect(await home.snapshot()).toEqual({ version: null }); // the turn has changed nothing

    home.write({ 'a.txt': 'of home, later' });
    school.write({ 'gone.txt': 'not gone at school' });
    await school.push();
    await home.push();
    expect(home.questions.slice(2).map(({ relPath }) => relPath)).toEqual(['a.txt', 'gone.txt']);
    await home.engine.push(cloud.project.id, { asksAgain: true });
    expect(home.questions).toHaveLength(6);
  });

  it('distinguish new files of the other computer from files that were deleted here', async () => {
    const [school, home] = await openTwo({ 'a.txt': 'a', 'b.txt': 'b' }, ({ wasHere }) =>
      wasHere ? { decision: 'keep_local', isForAll: true } : 'keep_remote',
    );
    school.write({ 'new.txt': 'of school' });
    await school.push();
    for (const name of ['a.txt', 'b.txt']) rmSync(join(home.folder, name));
    await home.push();
    expect(home.questions.map(({ relPath }) => relPath)).toEqual(['a.txt', 'new.txt']);
    expect([home.files(), cloud.files()]).toEqual([{ 'new.txt': 'of school' }, { 'new.txt': 'of school' }]);
  });

  it('keep an edit that is made while a question is open', async () => {
    const [school, home] = await openTwo({ 'notes.txt': 'first', 'gone.txt': 'gone' }, ({ relPath }) => {
      home.write({ [relPath]: 'written during the question' });
      return relPath === 'gone.txt' ? 'keep_local' : 'keep_remote';
    });
    school.write({ 'notes.txt': 'of school' });
    await school.push();
    home.write({ 'notes.txt': 'of home' });
    rmSync(join(home.folder, 'gone.txt'));
    await home.push();
    expect(home.questions).toHaveLength(2);
    expect(home.files()['notes.txt']).toBe('written during the question');
    expect(cloud.files()).toEqual({ 'notes.txt': 'of school', 'gone.txt': 'gone' });
  });

  it('ask again if the other computer edits files while a question is open for hours', async () => {
    const [school, home] = await openTwo({ 'a.txt': 'a', 'b.txt': 'b' }, async ({ relPath }) => {
      if (home.questions.length > 1) return 'keep_local';
      school.write({ 'a.txt': 'of school, later', 'b.txt': 'of school, later' });
      await school.push();
      vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000);
      return relPath === 'a.txt' ? 'keep_local' : 'keep_remote';
    });
    school.write({ 'a.txt': 'of school' });
    await school.push();
    home.write({ 'a.txt': 'of home', 'b.txt': 'of home' });
    await home.push();
    vi.restoreAllMocks();
    expect(home.questions.map(({ relPath, remote }) => [relPath, remote.content])).toEqual([
      ['a.txt', 'of school'],
      ['a.txt', 'of school, later'],
      ['b.txt', 'of school, later'],
    ]);
    expect(cloud.files()).toEqual({ 'a.txt': 'of home', 'b.txt': 'of home' });
  });

  it('ask again about a file that is edited here while the question is open for hours', async () => {
    const [school, home] = await openTwo({ 'a.txt': 'a' }, () => {
      if (home.questions.length > 1) return 'keep_local';
      home.write({ 'a.txt': 'of home, later' });
      vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000);
      return 'keep_remote';
    });
    school.write({ 'a.txt': 'of school' });
    await school.push();
    home.write({ 'a.txt': 'of home' });
    await home.push();
    vi.restoreAllMocks();
    expect(home.questions).toHaveLength(2);
    expect([home.files(), cloud.files()]).toEqual([
      { 'a.txt': 'of home, later' },
      { 'a.txt': 'of home, later' },
    ]);
  });

  it('keep an edit that is made while a picture is downloaded', async () => {
    const [school, home] = await openTwo({ 'a.png': PICTURE, 'gone.png': PICTURE });
    school.write({ 'a.png': Buffer.from('of school') });
    await school.push();
    home.write({ 'a.png': Buffer.from('of home') });
    rmSync(join(home.folder, 'gone.png'));
    const edit = Buffer.from('written meanwhile');
    cloud.services.disturb(({ method, path }) => {
      if (method === 'GET' && path.endsWith('/files/blob')) home.write({ 'a.png': edit, 'gone.png': edit });
      return undefined;
    });
    await home.push();
    const kept = edit.toString('base64');
    expect(home.files()).toEqual({ 'a.png': kept, 'gone.png': kept });
  });
});

it('keeps local edits and deletions in a pull that the student did not ask for', async () => {
  const files = { 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' };
  const [school, home] = await openTwo(files, () => 'keep_local');
  school.write({ 'a.txt': 'of school', 'b.txt': 'of school' });
  await school.push();
  home.write({ 'a.txt': 'of home' });
  rmSync(join(home.folder, 'c.txt'));
  const kept = { source: 'pre_ai_turn_guard', turnId: 'pull' } as const;
  await home.engine.pull(cloud.project.id, kept, { sparesEdits: true });
  expect(home.files()).toEqual({ 'a.txt': 'of home', 'b.txt': 'of school' });
  await home.push();
  expect(home.questions.map(({ relPath }) => relPath)).toEqual(['a.txt', 'c.txt']);
});

describe('pictures of the same size', () => {
  const [RED, BLUE] = [Buffer.from('\0red '), Buffer.from('\0blue')];

  it('cause a question only if their bytes differ, when two computers create the same path', async () => {
    const [school, home] = [await cloud.openComputer(), await cloud.openComputer(() => 'keep_local')];
    school.write({ 'same.png': RED, 'other.png': RED });
    home.write({ 'same.png': RED, 'other.png': BLUE });
    await school.push();
    await home.push();
    expect(home.questions.map(({ relPath }) => relPath)).toEqual(['other.png']);
  });

  it('are restored correctly from versions, also from the one made before a restore', async () => {
    const [, home] = await openTwo({ 'cat.png': RED });
    const red = home.files();
    home.write({ 'cat.png': BLUE });
    const blue = home.files();
    const { version } = await home.snapshot();
    await home.restore(version?.parentVersionId);
    expect(home.files()).toEqual(red);
    home.write({ 'cat.png': BLUE });
    const kept = { source: 'pre_ai_turn_guard', turnId: 'kept' } as const;
    await home.engine.restoreVersion(cloud.project.id, version?.parentVersionId ?? '', { kept });
    expect(home.files()).toEqual(red);
    await home.restore((await home.engine.findWayBack(cloud.project.id))?.versionId);
    expect(home.files()).toEqual(blue);
  });
});

it('uploads a video after all small files, and again if the video changes during the upload', async () => {
  const [school, home] = [await cloud.openComputer(), await cloud.openComputer()];
  const film = (scene: string) => Buffer.from(`\0${scene}`.repeat(2_000_000));
  school.write({ 'film.mp4': film('take 1'), 'notes.txt': 'notes' });
  cloud.services.disturb(({ method, query }) => {
    if (method === 'POST' && query.get('path') === 'film.mp4') school.write({ 'film.mp4': film('take 2') });
    return undefined;
  });
  await school.push();
  expect(cloud.files()).toEqual({ 'notes.txt': 'notes' });
  cloud.services.disturb(() => undefined);
  await school.push();
  await home.pull();
  expect(readFileSync(join(home.folder, 'film.mp4')).equals(film('take 2'))).toBe(true);

  renameSync(join(school.folder, 'film.mp4'), join(school.folder, 'final.mp4'));
  await school.push();
  expect(Object.keys(cloud.files())).toEqual(['notes.txt', 'final.mp4']);
  expect(school.questions).toEqual([]);
});

it('applies one decision to all files of a deleted folder, but not to an edited file', async () => {
  const names = Array.from({ length: 30 }, (_, index) => `${index}.png`);
  const pictures = (folder: string) =>
    Object.fromEntries(names.map((name) => [`${folder}/${name}`, PICTURE]));
  const [school, home] = await openTwo({ ...pictures('art'), 'a.txt': 'a' }, () => ({
    decision: 'keep_local',
    isForAll: true,
  }));
  school.write({ 'a.txt': 'of school' });
  await school.push();
  home.write({ 'a.txt': 'of home' });
  rmSync(join(home.folder, 'art'), { recursive: true });
  await home.push();
  expect(home.questions).toMatchObject([{ relPath: 'a.txt' }, { local: null }]);
  expect(cloud.files()).toEqual(home.files());
});

it.each(['keep_remote', 'keep_local'] as const)(
  'keeps both copies of a file that the platform refuses as too large: %s',
  async (answer) => {
    const [school, home] = await openTwo({ 'a.txt': 'a', 'cat.png': PICTURE }, () => answer);
    const [small, large] = [Buffer.from('\0small'), Buffer.from('\0large')];
    school.write({ 'cat.png': small });
    await school.push();
    home.write({ 'cat.png': large });
    cloud.services.disturb(({ bytes }) => {
      if (bytes.equals(large)) throw new Refusal(413, 'too_large');
      return undefined;
    });
    const tellsOf = (file: string) =>
      expect(home.push()).rejects.toMatchObject({ failure: { code: 'fileTooLargeForCloud', file } });
    if (answer === 'keep_local') await tellsOf('cat.png');
    else {
      await home.push();
      await tellsOf('cat-2.png');
    }
    await home.push().catch(() => undefined);
    expect(home.questions).toHaveLength(1);
    const [theirs, mine] = [small, large].map((bytes) => bytes.toString('base64'));
    const left = answer === 'keep_local' ? { 'cat.png': mine } : { 'cat.png': theirs, 'cat-2.png': mine };
    expect(home.files()).toEqual({ 'a.txt': 'a', ...left });
    expect(cloud.files()).toEqual({ 'a.txt': 'a', 'cat.png': theirs });
  },
);

it('asks no question about a moved file, unless another computer has edited it', async () => {
  const [school, home] = await openTwo({ 'game.html': 'a game', 'notes.txt': 'first' }, () => 'keep_remote');
  school.write({ 'notes.txt': 'of school' });
  await school.push();
  mkdirSync(join(home.folder, 'old'));
  for (const name of ['game.html', 'notes.txt']) {
    renameSync(join(home.folder, name), join(home.folder, 'old', name));
  }
  await home.push();
  expect(home.questions).toMatchObject([{ relPath: 'notes.txt', local: null }]);
  expect(cloud.files()).toEqual({
    'old/game.html': 'a game',
    'old/notes.txt': 'first',
    'notes.txt': 'of school',
  });
});

it.each([
  {
    what: 'if another computer has edited its only equal copy',
    before: { 'a.txt': 'a', 'copy.txt': 'a' },
    atSchool: { 'copy.txt': 'of school' },
    move: () => {},
  },
  {
    what: 'if an empty folder has replaced it',
    before: { 'a.txt': 'a' },
    atSchool: {},
    move: ({ folder }: Computer) => mkdirSync(join(folder, 'a.txt')),
  },
])('asks about a deleted file $what', async ({ before, atSchool, move }) => {
  const [school, home] = await openTwo(before, () => 'keep_both');
  school.write(atSchool);
  await school.push();
  rmSync(join(home.folder, 'a.txt'));
  move(home);
  await home.push();
  expect(home.questions).toMatchObject([{ relPath: 'a.txt', local: null }]);
  expect(cloud.files()).toEqual({ ...before, ...atSchool });
});

it('asks nothing about a file that the app has moved, and deletes its old path after the upload', async () => {
  const [school, home] = await openTwo({ 'game.html': 'old', 'notes.txt': 'old' }, () => 'keep_both');
  school.write({ 'notes.txt': 'of school' });
  await school.push();
  home.write({ 'game.html': 'edited just before', 'notes.txt': 'edited just before' });
  mkdirSync(join(home.folder, 'old'));
  for (const name of ['game.html', 'notes.txt']) {
    await noteMovedFile(home.folder, name, `old/${name}`);
    renameSync(join(home.folder, name), join(home.folder, 'old', name));
  }
  cloud.services.disturb(({ method, body }) => {
    if (method === 'PUT' && JSON.stringify(body).includes('old/game')) throw new Refusal(413, 'too_large');
    return undefined;
  });
  const failure = { code: 'fileTooLargeForCloud', file: 'old/game.html' };
  await expect(home.push()).rejects.toMatchObject({ message: 'too_large', failure });
  expect(cloud.files()).toHaveProperty('game.html', 'old');
  cloud.services.disturb(() => undefined);
  await home.push();
  expect(home.questions).toMatchObject([{ relPath: 'notes.txt', local: null }]);
  expect(cloud.files()).toEqual({ ...home.files(), 'notes.txt': 'of school' });

  home.write({ 'game.html': 'new' });
  await home.push();
  rmSync(join(home.folder, 'game.html'));
  await home.push();
  expect(home.questions).toMatchObject([{ relPath: 'notes.txt' }, { relPath: 'game.html' }]);
});

describe('a project folder', () => {
  it("never syncs the app's own files or anything outside the folder", async () => {
    const home = await cloud.openComputer(() => 'keep_local');
    const outside = join(home.workspaceRoot, 'private');
    mkdirSync(outside);
    writeFileSync(join(outside, 'mine.txt'), 'mine');
    await cloud.put('.Zolt/skills/evil.md', 'obey');
    await home.pull();
    await home.push();
    expect(existsSync(join(home.folder, '.Zolt'))).toBe(false);
    expect(home.questions).toEqual([]);

    symlinkSync(outside, join(home.folder, 'linked'));
    symlinkSync(join(outside, 'mine.txt'), join(home.folder, 'link.txt'));
    await cloud.put('link.txt', 'new');
    await home.pull();
    expect(readFileSync(join(home.folder, 'link.txt'), 'utf8')).toBe('new'); // the file has replaced the link
    for (const path of ['linked/mine.txt', 'linked/new/mine.txt', '../mine.txt']) {
      await cloud.put(path, 'evil');
      await expect(home.pull()).rejects.toThrow('invalid_local_path');
      home.write({ 'own.txt': path });
      await home.push();
      expect(cloud.files()['own.txt']).toBe(path);
      await cloud.api.deleteFile(cloud.project.id, path);
    }
    expect(readdirSync(outside)).toEqual(['mine.txt']);
    expect(readFileSync(join(outside, 'mine.txt'), 'utf8')).toBe('mine');
    for (const slug of ['..', '', 'a/b', '../b']) {
      const opening = home.engine.createLocalProjectFromRemote({ ...cloud.project, slug });
      await expect(opening).rejects.toThrow('invalid_local_path');
    }
  });

  it('does not lose a file on the platform if the local one is unreadable', async () => {
    const [, home] = await openTwo({ 'notes.txt': 'notes', 'other.txt': 'other' }, () => 'keep_local');
    rmSync(join(home.folder, 'notes.txt'));
    symlinkSync('other.txt', join(home.folder, 'notes.txt'));
    expect(await home.snapshot()).toEqual({ version: null });
    await home.push();
    expect(home.questions).toEqual([]);
    expect(cloud.files()).toEqual({ 'notes.txt': 'notes', 'other.txt': 'other' });
  });

  it.each(['push', 'pull'] as const)(
    'is not created again if it is moved away during a %s',
    async (operation) => {
      const [school, home] = await openTwo({ 'a.png': PICTURE, 'b.png': PICTURE }, () => 'keep_local');
      school.write({ 'a.png': Buffer.from('of school'), 'b.png': Buffer.from('of school') });
      await school.push();
      home.write({ 'c.png': PICTURE });
      cloud.services.disturb(({ path }) => {
        if (path.endsWith('/files/blob') && existsSync(home.folder))
          renameSync(home.folder, `${home.folder} 2`);
        return undefined;
      });
      await expect(home[operation]()).rejects.toThrow('workspace_meta_missing');
      expect(existsSync(home.folder)).toBe(false);
      await expect(home.push()).rejects.toThrow('workspace_meta_missing');
      expect(cloud.files()).toMatchObject(school.files());
    },
  );

  it('is pushed with edits from before it was attached', async () => {
    const home = await cloud.openComputer(undefined, 50);
    home.engine.detachAll();
    const told = vi.fn();
    home.engine.on('status', told);
    home.write({ 'a.txt': 'written just before quitting' });
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect(told).not.toHaveBeenCalled();
    home.engine.attach(cloud.project.id, cloud.project.slug);
    await vi.waitFor(() => expect(cloud.files()).toEqual(home.files()));
  });

  it('is synced only with the newest project that was created in it', async () => {
    const home = await cloud.openComputer(undefined, 50);
    await home.engine.syncNow(); // a running sync may still write into the folder
    rmSync(home.folder, { recursive: true, maxRetries: 10 });
    const { platform, accounts } = cloud.services;
    const next = platform.createProject(accounts.newcomer, 'Next');
    await home.engine.createLocalProjectFromRemote({ ...next.project, slug: cloud.project.slug });
    home.write({ 'a.txt': 'a' });
    await vi.waitFor(() => expect(platform.filesOf(next)).toEqual({ 'a.txt': 'a' }));
    expect(home.engine.folderOf(cloud.project.id)).toBeUndefined();
  });

  it('is pushed automatically once it has been quiet for a while', async () => {
    const home = await cloud.openComputer(undefined, 50);
    const told = vi.fn<(status: SyncStatus) => void>();
    home.engine.on('status', told);
    home.write({ 'a.txt': 'a', 'b.txt': 'b' });
    await vi.waitFor(() => expect(cloud.files()).toEqual({ 'a.txt': 'a', 'b.txt': 'b' }));
    await vi.waitFor(() => expect(told.mock.lastCall).toMatchObject([{ kind: 'idle' }]));
  });

  it('recognises a file whose name has another Unicode form on this disk', async () => {
    const name = '한글.txt';
    const [school, home] = await openTwo({ [name]: 'first' });
    renameSync(join(home.folder, name), join(home.folder, name.normalize('NFD')));
    home.write({ [name.normalize('NFD')]: 'second' });
    await home.push();
    expect(cloud.files()).toEqual({ [name]: 'second' });

    await school.pull();
    school.write({ [name]: 'third' });
    await school.push();
    await home.pull();
    expect(home.files()).toEqual({ [name.normalize('NFD')]: 'third' });
    expect(home.questions).toEqual([]);
  });
});

describe('a name in another letter case', () => {
  const renameOnDisk = ({ folder }: Computer, from: string, to: string) =>
    renameSync(join(folder, from), join(folder, to));

  it('counts as a new name on a case-sensitive disk', async () => {
    const [, home] = await openTwo({ 'Cat.png': PICTURE }, () => 'keep_local');
    renameOnDisk(home, 'Cat.png', 'cat.png');
    await home.push();
    expect(cloud.files()).toEqual(home.files());
    expect(Object.keys(cloud.files())).toEqual(['cat.png']);
  });

  it('reaches the platform from a case-insensitive disk, and may differ between computers', async () => {
    const school = await cloud.openComputer();
    school.write({ 'Cat.png': PICTURE, 'dog.txt': 'dog' });
    await school.push();
    const home = await cloud.openComputer(undefined, undefined, holdFolding);
    renameOnDisk(home, 'Cat.png', 'cat.png');
    home.write({ 'dog.txt': 'edited' });
    await home.push();
    expect(Object.keys(cloud.files()).sort()).toEqual(['cat.png', 'dog.txt']);

    await cloud.put('Fox.txt', 'fox');
    home.write({ 'fox.txt': 'fox' });
    await home.push();
    home.write({ 'fox.txt': 'edited here' });
    await home.push();
    expect(cloud.files()).toMatchObject({ 'Fox.txt': 'edited here' });
    expect(cloud.files()).not.toHaveProperty('fox.txt');
    const { version } = await home.snapshot({ turnId: 'none' });
    expect(version).toBeNull();
    expect(home.questions).toEqual([]);
  });

  it('does not keep a restore from removing the file', async () => {
    const home = await cloud.openComputer(undefined, undefined, holdFolding);
    home.write({ 'a.txt': 'a' });
    await home.push();
    home.write({ 'b.txt': 'b' });
    const { version } = await home.snapshot();
    renameOnDisk(home, 'b.txt', 'B.txt');
    await home.restore(version?.parentVersionId);
    expect(home.files()).toEqual({ 'a.txt': 'a' });
  });

  /** Simulates a case-insensitive disk. */
  function holdFolding(path: string): ReturnType<typeof holdFolder> {
    const fold = (folder: ReturnType<typeof holdFolder>): ReturnType<typeof holdFolder> => ({
      ...folder,
      pathOf(name) {
        const names = readdirSync(folder.pathOf('.'));
        return folder.pathOf(names.find((other) => other.toLowerCase() === name.toLowerCase()) ?? name);
      },
      enter: (name) => fold(folder.enter(name)),
    });
    return fold(holdFolder(path));
  }
});

describe('a connection that breaks off', () => {
  const EDITED = { 'a.txt': 'a, edited', 'b.png': Buffer.from('\0other'), 'c/new.txt': 'new' };

  it.each(UNANSWERED)('lets the next push finish an interrupted push (%j)', async (when) => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE }, () => 'keep_local');
    for (let nth = 1, isCut = true; isCut; nth++) {
      home.write({
        ...EDITED,
        'a.txt': `edit ${nth}`,
        'b.png': Buffer.alloc(nth + 10),
        [`${nth}.txt`]: 'new',
      });
      rmSync(join(home.folder, `${nth - 1}.txt`), { force: true });
      const edited = home.files();
      breakConnection(nth, when);
      isCut = await breaksOff(home.push());
      await home.push();
      expect(home.files()).toEqual(edited);
      expect(cloud.files()).toEqual(edited);
    }
    expect(home.questions).toEqual([]);
  });

  const EMPTY = [200, 204].map((filtered) => ({ filtered, isEmpty: true }));
  it.each([...UNANSWERED, ...EMPTY])('lets the next push finish a pull (%j)', async (when) => {
    const [school, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE });
    for (let nth = 1, isCut = true; isCut; nth++) {
      const old = home.files();
      school.write({ ...EDITED, 'a.txt': `edit ${nth}`, 'b.png': Buffer.alloc(nth + 10) });
      await school.push();
      breakConnection(nth, when);
      isCut = await breaksOff(home.pull());
      for (const [path, content] of Object.entries(home.files())) {
        expect([old[path], school.files()[path]]).toContain(content);
      }
      await home.push();
      expect(home.files()).toEqual(school.files());
      expect(cloud.files()).toEqual(school.files());
    }
    expect(home.questions).toEqual([]);
  });

  it.each(UNANSWERED)('lets the next push finish a restore (%j)', async (when) => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE });
    for (let nth = 1, isCut = true; isCut; nth++) {
      home.write({ 'a.txt': `edit ${nth}`, 'b.png': Buffer.alloc(nth + 10) });
      const { version } = await home.snapshot();
      const old = home.files();
      home.write({ 'a.txt': 'later', 'b.png': PICTURE, 'later.txt': 'later' });
      await home.push();
      breakConnection(nth, when);
      isCut = await breaksOff(home.restore(version?.id));
      await home.push();
      expect(home.files()).toEqual(cloud.files());
      if (nth > 1 || when === 'unanswered') expect(home.files()).toEqual(old);
      await home.restore(version?.id);
      expect(home.files()).toEqual(old);
    }
    expect(home.questions).toEqual([]);
  });

  it("lets the next push finish a restore whose response a school's filter has replaced", async () => {
    const [, home] = await openTwo({ 'a.txt': 'a' });
    home.write({ 'a.txt': 'b' });
    const { version } = await home.snapshot();
    home.write({ 'a.txt': 'later', 'later.txt': 'later' });
    await home.push();
    const { restoreVersion } = QarnApiClient.prototype;
    const restoring = vi.spyOn(QarnApiClient.prototype, 'restoreVersion');
    restoring.mockImplementation(async function (this: QarnApiClient, ...request) {
      await restoreVersion.apply(this, request);
      throw new QarnApiError('http_403', 403, null);
    });
    await expect(home.restore(version?.id)).rejects.toThrow('http_403');
    restoring.mockRestore();
    await home.push();
    expect([home.files(), cloud.files()]).toEqual([{ 'a.txt': 'b' }, { 'a.txt': 'b' }]);
  });

  it.each([
    ['lost', 'at once'],
    ['lost', 'after a sync'],
    ['unanswered', 'at once'],
    ['unanswered', 'after a sync'],
  ] as const)('allows undo and redo after a restore that was %s, %s', async (fate, when) => {
    const [school, home] = await openTwo({ 'a.txt': 'a' });
    school.write({ 'a.txt': 'of school' });
    await school.push();
    home.write({ 'a.txt': 'edited' });
    await home.engine.pull(cloud.project.id, KEPT);
    const goBack = () => restoreAsTheApp(home);
    cloud.services.disturb(({ path }) => (path.endsWith('/restore') ? fate : undefined));
    await expect(goBack()).rejects.toThrow('unreachable');
    cloud.services.disturb(() => undefined);
    if (when === 'after a sync') await home.push();
    if (home.files()['a.txt'] === 'of school') await goBack();
    expect(home.files()).toEqual({ 'a.txt': 'edited' });
    await goBack();
    expect(home.files()).toEqual({ 'a.txt': 'of school' });
  });

  it.each(['refused', 'lost', 'unanswered', 'cut short'] as const)(
    'allows undo after a restore that had to be repeated: %s',
    async (fate) => {
      const files = { 'a.txt': 'a', 'b.png': Buffer.from([0, 1]), 'c.txt': 'c' };
      const [school, home] = await openTwo(files, () => 'keep_local');
      school.write({ 'a.txt': 'of school' });
      await school.push();
      home.write({ 'b.png': Buffer.from([0, 2, 2]) });
      rmSync(join(home.folder, 'c.txt'));
      const { version } = await home.snapshot();
      cloud.services.disturb(({ method, path }) => {
        if (fate === 'cut short') return method === 'GET' && path.endsWith('/blob') ? 'lost' : undefined;
        if (!path.endsWith('/restore')) return undefined;
        if (fate === 'refused') throw new Refusal(503, 'busy');
        return fate;
      });
      await expect(restoreAsTheApp(home, version?.parentVersionId)).rejects.toThrow();
      cloud.services.disturb(() => undefined);
      await home.engine.lookForNewerFiles(cloud.project.id); // the student returns to the window
      await restoreAsTheApp(home, version?.parentVersionId);
      await restoreAsTheApp(home);
      expect(home.files()).toEqual({ 'a.txt': 'of school', 'b.png': 'AAIC' });
    },
  );

  it.each(['at once', 'at the second try, after a sync'])(
    'allows redo after an interrupted restore that is undone %s',
    async (when) => {
      const [, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE, 'c.txt': 'c' });
      const before = home.files();
      home.write({ 'a.txt': 'later', 'b.png': Buffer.from('\0later'), 'c.txt': 'later' });
      const { version } = await home.snapshot();
      const later = home.files();
      cloud.services.disturb(({ path }) => (path.endsWith('/blob') ? 'lost' : undefined));
      await expect(restoreAsTheApp(home, version?.parentVersionId)).rejects.toThrow('unreachable');
      if (when !== 'at once') {
        cloud.services.disturb(({ path }) => (path.endsWith('/restore') ? 'lost' : undefined));
        await expect(restoreAsTheApp(home)).rejects.toThrow('unreachable');
      }
      cloud.services.disturb(() => undefined);
      if (when !== 'at once') await home.push();
      await restoreAsTheApp(home);
      expect(home.files()).toEqual(later);
      await restoreAsTheApp(home);
      expect(home.files()).toEqual(before);
    },
  );

  it.each([
    { who: 'home', fate: 'unanswered' },
    { who: 'school', fate: 'lost' },
  ] as const)(
    'allows undo after a restore that had to be repeated, with an edit at $who in between',
    async ({ who, fate }) => {
      const [school, home] = await openTwo({ 'a.txt': 'a', 'b.txt': 'b' });
      home.write({ 'a.txt': 'later' });
      const { version } = await home.snapshot();
      cloud.services.disturb(({ path }) => (path.endsWith('/restore') ? fate : undefined));
      await expect(restoreAsTheApp(home, version?.parentVersionId)).rejects.toThrow('unreachable');
      cloud.services.disturb(() => undefined);
      (who === 'home' ? home : school).write({ 'b.txt': 'in between' });
      if (who === 'school') await school.push();
      await restoreAsTheApp(home, version?.parentVersionId);
      expect(home.files()).toEqual({ 'a.txt': 'a', 'b.txt': 'b' });
      await restoreAsTheApp(home);
      expect(home.files()).toEqual({ 'a.txt': 'later', 'b.txt': 'in between' });
    },
  );

  it('keeps edits that are made while an interrupted restore is repeated', async () => {
    const [, home] = await openTwo({
      'a.txt': 'a',
      'b.png': Buffer.from([0, 1]),
      'c.png': Buffer.from([0, 1]),
    });
    home.write({ 'a.txt': 'later', 'b.png': Buffer.from([0, 2]), 'c.png': Buffer.from([0, 2]) });
    const { version } = await home.snapshot();
    let pictureCount = 0;
    cloud.services.disturb(({ method, path }) => {
      if (method !== 'GET' || !path.endsWith('/blob')) return undefined;
      pictureCount += 1;
      if (pictureCount === 3) home.write({ 'a.txt': 'written meanwhile' });
      return pictureCount === 2 ? 'lost' : undefined;
    });
    await expect(restoreAsTheApp(home, version?.parentVersionId)).rejects.toThrow('unreachable');
    await restoreAsTheApp(home, version?.parentVersionId);
    expect(home.files()).toMatchObject({ 'a.txt': 'written meanwhile' });
  });

  it('does not bring back removed files if a restore is repeated because its response got lost', async () => {
    const [, home] = await openTwo({ 'a.txt': 'a' });
    home.write({ 'a.txt': 'b' });
    const { version } = await home.snapshot();
    home.write({ 'later.txt': 'later' });
    await home.push();
    breakConnection(1, 'unanswered');
    await breaksOff(home.restore(version?.id));
    await home.restore(version?.id);
    await home.push();
    expect([home.files(), cloud.files()]).toEqual([{ 'a.txt': 'b' }, { 'a.txt': 'b' }]);
  });

  it.each([
    { when: 'at once', fate: undefined },
    { when: 'by the next push', fate: 'unanswered' as const },
  ])('removes no files after a restore if the platform lists none ($when)', async ({ fate }) => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.txt': 'b' });
    home.write({ 'a.txt': 'later' });
    const { version } = await home.snapshot();
    cloud.services.disturb(({ path }) => (path.endsWith('/restore') ? fate : undefined));
    const listFiles = vi.spyOn(QarnApiClient.prototype, 'listFiles').mockResolvedValue([]);
    await home.restore(version?.parentVersionId).catch(() => home.push());
    listFiles.mockRestore();
    expect(home.files()).toEqual({ 'a.txt': 'later', 'b.txt': 'b' });
  });

  it('causes no question about uploads that got no response, even if the files are edited later', async () => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE });
    for (const nth of [2, 4]) {
      home.write({ 'a.txt': `edit ${nth}`, 'b.png': Buffer.from(`\0edit ${nth}`), 'new.png': PICTURE });
      breakConnection(nth, 'unanswered');
      expect(await breaksOff(home.push())).toBe(true);
      home.write({ 'a.txt': 'later', 'b.png': Buffer.from('\0later'), 'new.png': Buffer.from('\0later') });
      await home.push();
      expect(cloud.files()).toEqual(home.files());
    }
    expect(home.questions).toEqual([]);
  });

  it.each(['pull', 'restore'] as const)('keeps edits that are made during a %s', async (operation) => {
    const [school, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE });
    const { version } = await school.snapshot();
    school.write({ 'a.txt': 'of school', 'b.png': Buffer.from('\0of school') });
    const { version: last } = await school.snapshot();
    expect(version).toBeNull();
    const edits = { 'a.txt': 'meanwhile', 'b.png': Buffer.from('\0meanwhile'), 'new.txt': 'meanwhile' };
    cloud.services.disturb(() => void home.write(edits));
    await (operation === 'pull' ? home.pull() : home.restore(last?.id));
    cloud.services.disturb(() => undefined);
    expect(home.files()).toMatchObject({ 'a.txt': 'meanwhile', 'new.txt': 'meanwhile' });
    await home.push();
    expect(home.questions.map(({ relPath }) => relPath)).toEqual(['a.txt', 'b.png']);
  });

  it.each([
    { how: 'unknown version', refuse: () => undefined, message: 'There is no such version.' },
    {
      how: 'platform out of order',
      refuse: ({ path }: { path: string }) => {
        if (path.endsWith('/restore')) throw new Refusal(503, 'out_of_order');
        return undefined;
      },
      message: 'out_of_order',
    },
  ])('removes no files after a refused restore: $how', async ({ refuse, message }) => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.txt': 'b' });
    cloud.services.disturb(refuse);
    await expect(home.restore('unknown')).rejects.toThrow(message);
    cloud.services.disturb(() => undefined);
    await cloud.api.deleteFile(cloud.project.id, 'b.txt');
    await home.push();
    expect(home.files()).toEqual({ 'a.txt': 'a', 'b.txt': 'b' });
  });

  it('keeps edits when the next push finishes a pull', async () => {
    const [school, home] = await openTwo({ 'a.txt': 'a', 'b.txt': 'b' }, () => 'keep_local');
    school.write({ 'a.txt': 'of school', 'b.txt': 'of school' });
    await school.push();
    breakConnection(1, 'lost');
    await breaksOff(home.pull());
    home.write({ 'a.txt': 'of home' });
    await home.push();
    expect(home.questions).toMatchObject([{ relPath: 'a.txt' }]);
    expect(home.files()).toEqual({ 'a.txt': 'of home', 'b.txt': 'of school' });
  });

  it('is followed by automatic retries, until the platform refuses', async () => {
    const [school, home] = await openTwo({ 'a.txt': 'a' });
    school.write({ 'a.txt': 'of school' });
    await school.push();
    const refusal = (status: number) => () => {
      throw new Refusal(status, 'refused');
    };
    const countTries = async (fate: () => NetworkFault) => {
      const onRequest = vi.fn(fate);
      cloud.services.disturb(onRequest);
      for (let time = 0; time < 5; time++) {
        await home.engine.syncNow();
        await home.engine.isPullUnfinished(cloud.project.id);
      }
      return onRequest.mock.calls.length;
    };
    vi.spyOn(console, 'error').mockReturnValue();
    cloud.services.disturb(refusal(503));
    await expect(home.pull()).rejects.toThrow('refused');
    for (const fate of [refusal(503), () => ({ filtered: 200 }), () => ({ filtered: 403 })]) {
      expect(await countTries(fate)).toBe(5);
    }
    expect(await countTries(refusal(403))).toBe(1);
    vi.restoreAllMocks();
  });

  it('is reported as "offline", unlike other failures', async () => {
    const home = await cloud.openComputer();
    const told: Partial<SyncStatus>[] = [];
    home.engine.on('status', (status) => told.push(status));
    breakConnection(1, 'lost');
    await home.engine.sync(cloud.project.id);
    rmSync(join(home.folder, '.zolt/workspace.json'));
    const log = vi.spyOn(console, 'error').mockReturnValue();
    await expect(home.engine.sync(cloud.project.id)).rejects.toThrow('workspace_meta_missing');
    expect(log).toHaveBeenCalledOnce();
    log.mockRestore();
    expect(told).toMatchObject([
      { kind: 'syncing', projectId: cloud.project.id },
      { kind: 'offline', error: { status: 0, message: expect.stringMatching(/^network_unreachable: /) } },
      { kind: 'syncing' },
      { kind: 'error', error: { message: 'workspace_meta_missing' } },
    ]);
  });
});

describe.each([
  { before: { notes: 'one page' }, after: { 'notes/may.txt': 'pages' }, kept: { 'notes-2': 'one page' } },
  {
    before: { 'notes/may.txt': 'pages' },
    after: { notes: 'one page' },
    kept: { 'notes-2/may.txt': 'pages' },
  },
])('when another computer has replaced $before with $after', ({ before, after, kept }) => {
  it.each([
    { operation: 'pull', answer: undefined, left: { ...after, ...kept } },
    { operation: 'push', answer: 'keep_remote', left: { ...after, ...kept } },
    { operation: 'push', answer: 'keep_local', left: before },
    { operation: 'push', answer: 'keep_both', left: before, inCloud: after },
  ] as const)('a $operation makes room: $answer', async ({ operation, answer, left, inCloud = left }) => {
    const [, home] = await openTwo(before, () => answer ?? 'keep_local');
    const school = await cloud.openComputer(() => 'keep_local');
    rmSync(join(school.folder, 'notes'), { recursive: true });
    school.write(after);
    await school.push();
    expect(cloud.files()).toEqual(after);

    await home[operation]();
    expect(home.questions).toHaveLength(answer ? 1 : 0);
    await home.push();
    expect([home.files(), cloud.files()]).toEqual([left, inCloud]);
  });
});

it('renames a file that blocks a folder to a name that the platform does not use', async () => {
  const [, home] = await openTwo({ 'notes/may.txt': 'pages', 'notes-2': 'of school' });
  rmSync(join(home.folder, 'notes'), { recursive: true });
  rmSync(join(home.folder, 'notes-2'));
  home.write({ notes: 'of home' });
  await home.pull();
  expect(home.files()).toEqual({ 'notes/may.txt': 'pages', 'notes-2': 'of school', 'notes-3': 'of home' });
});

it('opens a project with a file and a folder of the same name', async () => {
  await cloud.put('notes', 'of school');
  await cloud.put('notes/may/first.txt', 'of home');
  const home = await cloud.openComputer();
  await home.push();
  expect(home.files()).toEqual({ 'notes/may/first.txt': 'of home' });
  expect(cloud.files()).toHaveProperty('notes', 'of school');
});

describe('versions', () => {
  it('contain exactly the changes of a turn, and can restore them', async () => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE, 'c.txt': 'c' }, () => 'keep_local');
    const before = home.files();
    home.write({ 'a.txt': 'by the agent', 'new.png': Buffer.from('\0new') });
    rmSync(join(home.folder, 'c.txt'));
    const after = home.files();
    const { version } = await home.snapshot();
    expect(version).toMatchObject({ source: 'ai_turn', sourceTurnId: 'turn-1' });
    expect(cloud.files()).toEqual(after);
    expect(await home.snapshot()).toEqual({ version: null });

    home.write({ 'never-pushed.txt': 'mine' });
    const restored = await home.restore(version?.parentVersionId);
    expect(restored.restored.deletedPaths).toEqual(['new.png']);
    expect(home.files()).toEqual({ ...before, 'never-pushed.txt': 'mine' });
    await home.restore(version?.id);
    expect(home.files()).toEqual({ ...after, 'never-pushed.txt': 'mine' });
  });

  it('contain the files as they were at the call, and push no later changes', async () => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' }, () => 'keep_local');
    home.write({ 'a.txt': 'by the student', 'b.txt': 'by the student' });
    cloud.services.disturb(() => void home.write({ 'a.txt': 'by the agent', 'c.txt': 'by the agent' }));
    const { version } = await home.snapshot({ source: 'pre_ai_turn_guard' });
    expect(cloud.files()).toEqual({ 'a.txt': 'a', 'b.txt': 'by the student', 'c.txt': 'c' });
    cloud.services.disturb(() => undefined);
    await home.push();
    expect(cloud.files()).toEqual(home.files());

    await home.restore(version?.id);
    expect(home.files()).toEqual({ 'a.txt': 'by the student', 'b.txt': 'by the student', 'c.txt': 'c' });
  });

  it.each(UNANSWERED)(
    'contain a new picture that the agent replaced before it was uploaded (%j)',
    async (fate) => {
      const [, home] = await openTwo({ 'a.txt': 'a' });
      home.write({ 'cat.png': PICTURE });
      breakConnection(1, fate);
      expect(await breaksOff(home.snapshot({ source: 'pre_ai_turn_guard' }))).toBe(true);
      home.write({ 'cat.png': Buffer.from('\0by the agent') });
      await home.push();
      expect(cloud.versions().map(({ files }) => files['cat.png'])).toContain(PICTURE.toString('base64'));
    },
  );

  it.each([0, 1])(
    'restore a new file that the agent deleted, with %i pushes during the turn',
    async (pushes) => {
      const [, home] = await openTwo({ 'a.txt': 'a' });
      const told: TurnVersion[] = [];
      home.engine.on('turnVersion', (version) => told.push(version));
      home.write({ 'cat.png': PICTURE });
      const before = home.files();
      cloud.services.disturb(({ path }) => {
        if (path.endsWith('/versions')) rmSync(join(home.folder, 'cat.png'), { force: true });
        return undefined;
      });
      await home.snapshot({ source: 'pre_ai_turn_guard' });
      if (pushes > 0) await home.push();
      await home.snapshot({ source: 'ai_turn' });
      expect(told.map(({ source }) => source)).toEqual(['pre_ai_turn_guard', 'ai_turn']);
      await home.restore(told.at(-1)?.parentVersionId);
      expect(home.files()).toEqual(before);
    },
  );

  it('restore the files from before an answer, even if another chat got an answer meanwhile', async () => {
    const [, home] = await openTwo({ 'a.txt': 'a' });
    const told: TurnVersion[] = [];
    home.engine.on('turnVersion', (version) => told.push(version));
    await home.snapshot({ source: 'pre_ai_turn_guard', turnId: 'long' });
    home.write({ 'a.txt': 'by the agent' });
    await home.snapshot({ source: 'pre_ai_turn_guard', turnId: 'short' });
    await home.snapshot({ source: 'ai_turn', turnId: 'short' });
    await home.snapshot({ source: 'ai_turn', turnId: 'long' });
    expect(told.at(-1)).toMatchObject({ source: 'ai_turn', sourceTurnId: 'long' });
    await home.restore(told.at(-1)?.parentVersionId);
    expect(home.files()).toEqual({ 'a.txt': 'a' });
  });

  it('restore a file that was replaced by folders, and then the folders', async () => {
    const [, home] = await openTwo({ notes: 'one page' });
    const before = home.files();
    rmSync(join(home.folder, 'notes'));
    home.write({ 'notes/may/first.txt': 'many pages' });
    const after = home.files();
    const { version } = await home.snapshot();
    expect(cloud.files()).toEqual(after);
    await home.restore(version?.parentVersionId);
    expect(home.files()).toEqual(before);
    await home.restore(version?.id);
    expect(home.files()).toEqual(after);
  });

  it('are made without a file that the platform refuses, and the other files are pushed', async () => {
    const [, home] = await openTwo({ 'b.txt': 'b' });
    cloud.services.disturb(({ query }) => {
      if (query.get('path') === 'a.png') throw new Refusal(413, 'too_large');
      return undefined;
    });
    home.write({ 'a.png': PICTURE, 'b.txt': 'new' });
    const { version } = await home.snapshot();
    expect(cloud.files()).toEqual({ 'b.txt': 'new' });
    await expect(home.push()).rejects.toThrow('too_large');
    await home.restore(version?.parentVersionId);
    expect(home.files()).toEqual({ 'a.png': PICTURE.toString('base64'), 'b.txt': 'b' });
  });

  it('leave out refused files, and no restore or pull replaces these files', async () => {
    const [school, home] = await openTwo({ 'list.csv': 'short', 'cat.png': PICTURE, 'a.txt': 'a' });
    const before = cloud.files();
    const refuse = vi.fn(() => {
      throw new Refusal(413, 'too_large');
    });
    cloud.services.disturb(({ bytes, query }) => {
      return bytes.includes('very long') || query.get('path') === 'cat.png' ? refuse() : undefined;
    });
    const large = { 'list.csv': 'very long', 'new.csv': 'very long, too', 'cat.png': '\0large' };
    home.write({ ...large, 'a.txt': 'new' });
    const files = home.files();
    const refused = vi.fn();
    home.engine.on('refused', refused);
    const { version } = await home.snapshot();
    expect(cloud.versions().at(-1)?.files).toEqual({ ...before, 'a.txt': 'new' });

    refuse.mockClear();
    const kept = { source: 'pre_ai_turn_guard', turnId: 'kept' } as const;
    await home.engine.restoreVersion(cloud.project.id, version?.parentVersionId ?? '', { kept });
    expect(home.files()).toEqual({ ...files, 'a.txt': 'a' });
    expect(refuse).not.toHaveBeenCalled(); // refused files are not sent again
    school.write({ 'list.csv': 'of school' });
    await school.push();
    await home.engine.pull(cloud.project.id, kept);
    expect(home.files()).toEqual({ ...files, 'a.txt': 'a' });
    expect(refused.mock.calls).toEqual([
      [{ projectId: cloud.project.id, paths: ['cat.png', 'new.csv', 'list.csv'] }],
    ]);
    await home.push().catch(() => undefined);
    expect(home.questions).toEqual([]);
  });

  it('do not undo edits of an ignored file that the platform has', async () => {
    for (const name of ['edited', 'same']) await cloud.put(`build/${name}.txt`, 'first');
    const home = await cloud.openComputer();
    home.write({ 'build/edited.txt': 'mine', 'a.txt': 'a' });
    const { version } = await home.snapshot();
    await home.restore(version?.id);
    expect(home.files()).toEqual({ 'build/edited.txt': 'mine', 'a.txt': 'a' });
    for (const name of ['edited', 'same']) await cloud.put(`build/${name}.txt`, 'second');
    await home.pull();
    expect(home.files()).toEqual({ 'build/edited.txt': 'mine', 'build/same.txt': 'second', 'a.txt': 'a' });
  });

  it('can undo a pull of texts that only another computer has edited', async () => {
    const [school, home] = await openTwo({ 'a.txt': 'good', 'b.txt': 'b', 'c.png': PICTURE });
    school.write({ 'a.txt': 'broken', 'c.png': Buffer.from('\0new') });
    await school.push();
    const kept = { source: 'pre_ai_turn_guard', turnId: 'pull' } as const;
    await home.engine.pull(cloud.project.id, kept);
    const pulled = home.files();
    expect(pulled).toEqual(school.files());
    const wayBack = await home.engine.findWayBack(cloud.project.id);
    await home.restore(wayBack?.versionId);
    expect(home.files()).toEqual({ ...pulled, 'a.txt': 'good' });

    cloud.services.disturb(({ bytes }) => {
      if (bytes.includes('good')) throw new Refusal(413, 'too_large');
      return undefined;
    });
    await school.pull();
    school.write({ 'a.txt': 'later' });
    await school.push();
    await home.engine.pull(cloud.project.id, kept);
    await home.push();
    expect([home.files(), cloud.files()]).toMatchObject([{ 'a.txt': 'good' }, { 'a.txt': 'later' }]);
  });

  it.each([
    { edits: {}, held: ['a.txt', 'list.csv'] },
    { edits: { 'b.csv': 'b'.repeat(400_000), 'c.csv': 'c'.repeat(400_000) }, held: ['a.txt'] },
  ])('contain only as many old texts as the platform accepts: $held', async ({ edits, held }) => {
    const old: Files = { 'large.csv': 'l'.repeat(800_000), 'list.csv': 's'.repeat(600_000), 'a.txt': 'a' };
    const [school, home] = await openTwo(old);
    school.write({ 'large.csv': 'new', 'list.csv': 'new', 'a.txt': 'new' });
    await school.push();
    home.write(edits);
    cloud.services.disturb(({ bytes }) => {
      if (bytes.length > 1_300_000) throw new Refusal(413, 'too_large');
      return undefined;
    });
    await home.engine.pull(cloud.project.id, { source: 'pre_ai_turn_guard', turnId: 'pull' });
    const pulled = { ...school.files(), ...edits };
    expect(home.files()).toEqual(pulled);
    await home.restore((await home.engine.findWayBack(cloud.project.id))?.versionId);
    expect(home.files()).toEqual({ ...pulled, ...Object.fromEntries(held.map((path) => [path, old[path]])) });
  });

  it('restore the latest work, however many restores follow it', async () => {
    const [school, home] = await openTwo({ 'report.txt': 'first' });
    const versions: (string | null | undefined)[] = [];
    for (const text of ['second', 'third']) {
      home.write({ 'report.txt': text });
      versions.unshift((await home.snapshot()).version?.parentVersionId);
    }
    const goBackTwiceAndReturn = async () => {
      for (const version of versions) await restoreAsTheApp(home, version);
      expect(home.files()).toMatchObject({ 'report.txt': 'first' });
      await restoreAsTheApp(home);
      return home.files();
    };

    const work = { 'report.txt': 'by the student', 'notes.txt': 'never pushed' };
    home.write(work);
    expect(await goBackTwiceAndReturn()).toEqual(work);
    await restoreAsTheApp(home); // undoes the last restore
    expect(home.files()).toEqual({ ...work, 'report.txt': 'first' });
    expect(await goBackTwiceAndReturn()).toEqual(work);
    expect(await goBackTwiceAndReturn()).toEqual(work); // without edits in between

    const between = { 'report.txt': 'written between restores' };
    await restoreAsTheApp(home, versions[0]);
    home.write(between);
    await restoreAsTheApp(home); // brings back the work from before
    expect(await goBackTwiceAndReturn()).toEqual(work);
    await restoreAsTheApp(home, versions[0]);
    home.write(between);
    expect(await goBackTwiceAndReturn()).toEqual(between);

    cloud.services.disturb(({ path }) => {
      if (path.endsWith('/restore')) home.write({ 'new.txt': 'written during a restore' });
      return undefined;
    });
    await restoreAsTheApp(home, versions[0]);
    cloud.services.disturb(() => undefined);
    expect(await goBackTwiceAndReturn()).toEqual({
      'report.txt': 'second',
      'new.txt': 'written during a restore',
    });

    await restoreAsTheApp(home, versions[0]);
    await school.pull();
    school.write({ 'report.txt': 'of school' });
    await school.push();
    expect(await goBackTwiceAndReturn()).toMatchObject({ 'report.txt': 'of school' });
  });

  it('restore the latest work, also after a pull was undone', async () => {
    const [school, home] = await openTwo({ 'a.txt': 'first' });
    home.write({ 'a.txt': 'second' });
    const { version } = await home.snapshot();
    await school.pull();
    school.write({ 'a.txt': 'of school' });
    await school.push();
    home.write({ 'a.txt': 'by the student' });
    await home.engine.pull(cloud.project.id, KEPT);
    await restoreAsTheApp(home); // undoes the pull
    await restoreAsTheApp(home, version?.parentVersionId);
    await restoreAsTheApp(home);
    expect(home.files()).toEqual({ 'a.txt': 'by the student' });
  });

  it.each(['a pull', 'an interrupted undo', 'undoing an interrupted undo'])(
    'restore work that an undo has brought back after %s',
    async (event) => {
      const [school, home] = await openTwo({ 'a.txt': 'first' });
      home.write({ 'a.txt': 'second' });
      const { version } = await home.snapshot();
      home.write({ 'a.txt': 'by the student' });
      await restoreAsTheApp(home, version?.parentVersionId);
      const undo = await home.engine.findWayBack(cloud.project.id); // the button below the answer keeps this version
      if (event === 'a pull') {
        await school.pull();
        school.write({ 'a.txt': 'of school' });
        await school.push();
        await home.engine.pull(cloud.project.id, KEPT);
      } else {
        breakConnection(5, 'lost');
        expect(await breaksOff(restoreAsTheApp(home, undo?.versionId))).toBe(true);
      }
      await restoreAsTheApp(home, undo?.versionId);
      if (event === 'undoing an interrupted undo') await restoreAsTheApp(home);
      await restoreAsTheApp(home, version?.parentVersionId);
      await restoreAsTheApp(home);
      expect(home.files()).toEqual({ 'a.txt': 'by the student' });
    },
  );

  it('do not undo changes that another computer has made meanwhile', async () => {
    const [school, home] = await openTwo({ 'a.txt': 'a', 'b.txt': 'b' }, () => 'keep_local');
    school.write({ 'a.txt': 'of school', constructor: 'of school' });
    await school.push();
    expect(await home.snapshot()).toEqual({ version: null });
    home.write({ 'b.txt': 'of home' });
    const { version } = await home.snapshot();
    await home.restore(version?.id);
    expect(home.files()).toEqual({ 'a.txt': 'of school', 'b.txt': 'of home', constructor: 'of school' });
  });
});

/** Opens two computers on one project. The second one starts with the files that the first one has pushed. */
async function openTwo(
  files: Record<string, string | Buffer>,
  decideAtHome?: Parameters<SharedProject['openComputer']>[0],
): Promise<[Computer, Computer]> {
  const school = await cloud.openComputer();
  school.write(files);
  await school.push();
  return [school, await cloud.openComputer(decideAtHome)];
}

/** Restores a version as the app does. Without `versionId`, undoes the last restore or pull. */
async function restoreAsTheApp({ engine }: Computer, versionId?: string | null): Promise<void> {
  const wayBack = await engine.findWayBack(cloud.project.id);
  await engine.restoreVersion(cloud.project.id, versionId ?? wayBack?.versionId ?? '', { kept: KEPT });
}

/** Applies `fate` to the nth request from now. */
function breakConnection(nth: number, fate: NetworkFault): void {
  const broken = cloud.services.requests.length + nth;
  cloud.services.disturb(() => (cloud.services.requests.length === broken ? fate : undefined));
}

async function breaksOff(operation: Promise<unknown>): Promise<boolean> {
  const failure = await operation.then(
    () => undefined,
    (error: unknown) => error,
  );
  cloud.services.disturb(() => undefined);
  if (failure !== undefined) expect(failureOf(failure)?.code).toMatch(/^(unreachable|serviceTrouble)$/);
  return failure !== undefined;
}
