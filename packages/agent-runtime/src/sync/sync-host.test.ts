import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { cp, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type NetworkFault, Refusal } from '@zolt/local-services/http';
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import { createQarnApiClient } from '@zolt/sync-engine/platform/platform-client';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { READ_TIMEOUT_MS, REFRESH_TIMEOUT_MS } from '../service-client';
import { keepTidyingMemory } from '../testing/tidy-memory';
import type { ActiveProject, SyncStatusPayload, VersionCreatedPayload } from './records';
import { createSyncHost, type SyncHost, type SyncHostOptions } from './sync-host';

const PROJECTS = /^\/api\/zolt-agent\/projects$/;

let services: LocalServices;
let home: string;
let hosts: SyncHost[];

beforeEach(async () => {
  services = await startLocalServices();
  home = await mkdtemp(join(tmpdir(), 'zolt-sync-host-'));
  hosts = [];
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(async () => {
  for (const host of hosts) host.dispose();
  await services.close();
  await rm(home, { recursive: true, maxRetries: 5 }); // a running sync may still write to the folder
  vi.restoreAllMocks();
});

/** Starts a sync host, as the app does at each start. Each account has its own projects folder. */
function startHost(options: Partial<SyncHostOptions> = {}) {
  const events: { key: string; payload: unknown }[] = [];
  const moves: (string | null)[] = [];
  const host = createSyncHost({
    baseUrl: `${services.webUrl}/`,
    appsHostDomain: 'apps.example',
    initialToken: null,
    userDataDir: home,
    quietMs: 50,
    sendToRenderer: (key, ...[payload]) => void events.push({ key, payload }),
    ...options,
  });
  host.onActiveProjectChanged(async (project) => void moves.push(project?.slug ?? null));
  hosts.push(host);
  return {
    host,
    moves,
    signIn: (token = services.token, base = 'sam', firstFolder?: string) =>
      host.setSession({ token, projectsBase: join(home, base), firstFolder }),
    signOut: () => host.setSession({ token: null, projectsBase: null }),
    statuses: () =>
      events.flatMap(({ key, payload }) =>
        key === 'SYNC_STATUS_CHANGED' ? (payload as SyncStatusPayload).kind : [],
      ),
    versions: () =>
      events.flatMap(({ key, payload }) =>
        key === 'SYNC_VERSION_CREATED' ? (payload as VersionCreatedPayload) : [],
      ),
  };
}

function createProject(name: string, account = services.accounts.newcomer) {
  return services.platform.createProject(account, name);
}

/** Returns the files of the newcomer's only project on the platform. */
function platformFiles(): Record<string, string> {
  const [project] = services.platform.projectsOf(services.accounts.newcomer);
  return project ? services.platform.filesOf(project) : {};
}

/** Resolves when the sync host requests the platform's files, to compare them with the folder for a new version. */
async function nextComparison(): Promise<void> {
  const isComparison = ({ method, path }: { method: string; path: string }) =>
    method === 'GET' && path.endsWith('/files');
  const before = services.requests.filter(isComparison).length;
  await vi.waitFor(() => expect(services.requests.filter(isComparison).length).toBeGreaterThan(before));
}

const active = ({ host }: { host: SyncHost }) => host.getActiveProject() as ActiveProject;

/** Delays the responses to some requests until the returned function is called. */
function holdAnswers(isHeld: (request: { method: string; path: string }) => boolean): () => void {
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  services.disturb((request) => (isHeld(request) ? held : undefined));
  return release;
}

test('the newest project opens at sign-in, and its edits are uploaded once the folder is quiet', async () => {
  createProject('Older');
  createProject('Cat game');
  const computer = startHost({ quietMs: 1_000 }); // leaves a busy machine enough time to report "unsynced" first
  await computer.signIn();

  expect(active(computer)).toMatchObject({ slug: 'cat-game', folderPath: join(home, 'sam', 'cat-game') });
  expect(computer.moves).toEqual(['cat-game']);
  expect(await readdir(join(home, 'sam'))).toEqual(['cat-game']);
  await writeFile(join(active(computer).folderPath, 'index.html'), '<h1>냥</h1>');
  await vi.waitFor(() => {
    const [, project] = services.platform.projectsOf(services.accounts.newcomer);
    expect(project && services.platform.filesOf(project)).toEqual({ 'index.html': '<h1>냥</h1>' });
    expect(computer.statuses()).toEqual(['idle', 'unsynced', 'syncing', 'idle']);
  });

  await computer.signOut();
  expect(computer.moves).toEqual(['cat-game', null]);
  expect(computer.statuses().slice(-2)).toEqual(['detached', 'detached']);
  await expect(computer.host.switchToFreeMode()).rejects.toThrow('not_signed_in');
  expect(await computer.host.listProjects()).toEqual([]);
});

test('platform tools report that projects are still loading until the first project is open', async () => {
  createProject('Cats');
  const { host, signIn, signOut } = startHost();
  const release = holdAnswers(({ path }) => path.endsWith('/files'));
  const signedIn = signIn();
  const draw = () => host.agentGenerateImage({ prompt: 'a cat' });
  await expect(draw()).rejects.toThrow('아직 프로젝트를 불러오는 중이에요.');
  await expect(host.agentPlatformDeploy('/cats')).rejects.toThrow('아직 프로젝트를 불러오는 중이에요.');
  expect(await host.agentPlatformStatus('/cats')).toMatchObject({ isOpening: true });
  release();
  await signedIn;
  expect((await draw()).b64).not.toBe('');
  await signOut();
  await expect(draw()).rejects.toThrow('로그인되어 있지 않아');
});

test('each turn of the agent is saved as a version, and the state before it can be restored', async () => {
  createProject('Cats');
  const computer = startHost({ quietMs: 60_000 });
  await computer.signIn();
  const { projectId, folderPath } = active(computer);
  const file = join(folderPath, 'story.txt');

  await writeFile(file, 'by the student');
  computer.host.onAiTurnStarted('turn_1', projectId);
  await vi.waitFor(() => expect(computer.versions()).toHaveLength(1));
  await writeFile(file, 'by the agent');
  await writeFile(join(folderPath, 'extra.txt'), 'more');
  computer.host.onAiTurnCompleted('turn_1', projectId);
  computer.host.onAiTurnCompleted('turn_1', 'another project');
  computer.host.onAiTurnStarted('turn_2', projectId); // nothing has changed, so this creates no version
  await vi.waitFor(() => expect(computer.versions()).toHaveLength(2));
  await computer.host.ipcHandlers.SYNC_PUSH(); // waits until the folder has been compared for `turn_2`

  const [before, after] = computer.versions();
  expect(before).toMatchObject({ source: 'pre_ai_turn_guard', sourceTurnId: 'turn_1' });
  expect(after).toMatchObject({ source: 'ai_turn', parentVersionId: before?.versionId });

  await writeFile(file, 'written since');
  const restored = await computer.host.restoreVersion({ versionId: after?.parentVersionId ?? '' });
  expect(restored).toMatchObject({ fileCount: 1, deletedPaths: ['extra.txt'] });
  expect(await readFile(file, 'utf8')).toBe('by the student');
  expect(existsSync(join(folderPath, 'extra.txt'))).toBe(false);
  expect(computer.versions()).toHaveLength(2);

  const back = await computer.host.restoreVersion({ versionId: restored.wayBackVersionId });
  expect(await readFile(file, 'utf8')).toBe('written since');
  await computer.host.restoreVersion({ versionId: back.wayBackVersionId }); // works even if nothing was left to push
  expect(await readFile(file, 'utf8')).toBe('by the student');
});

test('the state before a turn can be restored even if edits were uploaded during the turn', async () => {
  createProject('Cats');
  const computer = startHost();
  await computer.signIn();
  const { projectId, folderPath } = active(computer);
  const file = join(folderPath, 'story.txt');
  const takeTurn = async (turnId: string, edits: string[]) => {
    await computer.host.ipcHandlers.SYNC_PUSH(); // so that `nextComparison` sees the request for this turn
    computer.host.onAiTurnStarted(turnId, projectId);
    await nextComparison();
    for (const edit of edits) {
      await writeFile(file, edit);
      await vi.waitFor(() => expect(platformFiles()).toEqual({ 'story.txt': edit }));
    }
    computer.host.onAiTurnCompleted(turnId, projectId);
    await vi.waitFor(() => expect(computer.versions().at(-1)?.sourceTurnId).toBe(turnId));
  };

  await writeFile(file, 'by the student');
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'story.txt': 'by the student' }));
  await takeTurn('turn_1', ['half', 'whole']);
  await takeTurn('turn_2', ['more']);
  const [first, second] = computer.versions();
  await computer.host.restoreVersion({ versionId: second?.parentVersionId ?? '' });
  expect(await readFile(file, 'utf8')).toBe('whole');
  await computer.host.restoreVersion({ versionId: first?.parentVersionId ?? '' });
  expect(await readFile(file, 'utf8')).toBe('by the student');

  computer.host.onAiTurnStarted('turn_3', projectId);
  await nextComparison();
  await writeFile(file, 'before the student left');
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'story.txt': 'before the student left' }));
  await computer.host.switchToFreeMode();
  computer.host.onAiTurnCompleted('turn_3', projectId);
  await computer.host.switchProject(projectId);
  await takeTurn('turn_4', ['after']);
  await computer.host.restoreVersion({ versionId: computer.versions().at(-1)?.parentVersionId ?? '' });
  expect(await readFile(file, 'utf8')).toBe('before the student left');
});

test.each([
  { what: 'the platform failed at the end', leave: async () => {} },
  { what: 'the student had left the project', leave: (host: SyncHost) => host.switchToFreeMode() },
])('the state before a turn can be restored even if $what', async ({ leave }) => {
  createProject('Cats');
  const computer = startHost();
  await computer.signIn();
  const { projectId, folderPath } = active(computer);
  const file = join(folderPath, 'story.txt');
  await writeFile(file, 'before');
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'story.txt': 'before' }));

  computer.host.onAiTurnStarted('turn_1', projectId);
  await nextComparison();
  await leave(computer.host);
  const refuse = vi.fn(() => {
    throw new Refusal(503, 'out_of_order');
  });
  services.disturb(({ method, path }) =>
    `${method} ${path}`.match(/^POST .*versions$/) ? refuse() : undefined,
  );
  await writeFile(file, 'after');
  computer.host.onAiTurnCompleted('turn_1', projectId);
  await vi.waitFor(() => expect(refuse.mock.calls.length).toBeGreaterThan(2));
  expect([platformFiles(), computer.versions()]).toEqual([{ 'story.txt': 'before' }, []]);

  services.disturb(() => undefined);
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'story.txt': 'after' }));
  await computer.host.switchProject(projectId);
  await computer.host.restoreVersion({ versionId: computer.versions()[0]?.parentVersionId ?? '' });
  expect(await readFile(file, 'utf8')).toBe('before');
});

test.each([
  { after: 'a restart', refusal: undefined },
  { after: 'an expired sign-in', refusal: 401 },
  { after: "a block by the school's web filter", refusal: 403 },
])('the cloud keeps the files from before a turn as a version, even after $after', async ({ refusal }) => {
  createProject('Cats');
  const first = startHost({ quietMs: 60_000 });
  await first.signIn();
  const { projectId, folderPath } = active(first);
  await writeFile(join(folderPath, 'story.txt'), 'before');
  await first.host.ipcHandlers.SYNC_PUSH();
  first.host.onAiTurnStarted('turn_1', projectId);
  await nextComparison();
  await writeFile(join(folderPath, 'story.txt'), 'half a turn');
  if (refusal) {
    services.disturb(() => {
      throw new Refusal(refusal, 'refused');
    });
    first.host.onAiTurnCompleted('turn_1', projectId);
    await expect(first.host.ipcHandlers.SYNC_PUSH()).rejects.toThrow('refused');
    services.disturb(() => undefined);
  }
  first.host.dispose();

  await startHost().signIn();
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'story.txt': 'half a turn' }));
  const [project] = services.platform.projectsOf(services.accounts.newcomer);
  const kept = project?.versions.map(({ files }) => services.platform.filesOf({ ...project, files }));
  expect(kept).toContainEqual({ 'story.txt': 'before' });
});

test.each([
  { until: 'the upload has finished', isClosed: false },
  { until: 'the app has restarted', isClosed: true },
])(
  'a picture that the agent replaces during a long upload can be restored after $until',
  async ({ isClosed }) => {
    createProject('Cats');
    let computer = startHost({ quietMs: 60_000 });
    await computer.signIn();
    const { projectId, folderPath } = active(computer);
    const picture = join(folderPath, 'cat.png');
    await writeFile(picture, '\0first');
    await computer.host.ipcHandlers.SYNC_PUSH();

    const drawAnew = async () => {
      computer.host.onAiTurnStarted('turn_1', projectId);
      const isNoted = () => expect(existsSync(join(folderPath, '.zolt/open-turn.json'))).toBe(true);
      await vi.waitFor(isNoted, 1000).catch(() => undefined);
      await writeFile(picture, '\0second');
      if (isClosed) computer.host.dispose();
      services.disturb(() => (isClosed ? 'lost' : undefined));
    };
    services.disturb(({ method }) => (method === 'PUT' ? drawAnew() : undefined));
    await writeFile(join(folderPath, 'film.mp4'), Buffer.alloc(10_000_000));
    await writeFile(join(folderPath, 'a.txt'), 'goes up before the film');
    await Promise.resolve(computer.host.ipcHandlers.SYNC_PUSH()).catch(() => undefined);
    if (isClosed) {
      services.disturb(() => undefined);
      computer = startHost({ quietMs: 60_000 });
      await computer.signIn();
    }
    await vi.waitFor(() => expect(platformFiles()['cat.png']).toBe(btoa('\0second')));
    computer.host.onAiTurnCompleted('turn_1', projectId);
    await vi.waitFor(() => expect(computer.versions().at(-1)).toMatchObject({ source: 'ai_turn' }));
    await computer.host.restoreVersion({ versionId: computer.versions().at(-1)?.parentVersionId ?? '' });
    expect(await readFile(picture, 'utf8')).toBe('\0first');
  },
);

test('a turn gets its version even while the cloud is slow to respond for another project', async () => {
  const dogs = createProject('Dogs').project.id;
  const cats = createProject('Cats');
  const computer = startHost();
  await computer.signIn();
  const { projectId, folderPath } = active(computer);
  const story = join(folderPath, 'story.txt');
  await writeFile(story, 'before');
  await computer.host.ipcHandlers.SYNC_PUSH();
  await computer.host.ipcHandlers.SYNC_OPEN_PROJECT(dogs);

  const release = holdAnswers(({ path }) => path.includes(dogs));
  computer.host.onAiTurnStarted('turn_1', dogs);
  computer.host.onAiTurnStarted('turn_2', projectId);
  await nextComparison();
  await writeFile(story, 'after');
  await vi.waitFor(() => expect(services.platform.filesOf(cats)).toEqual({ 'story.txt': 'after' }));
  const kept = cats.versions.map(({ files }) => services.platform.filesOf({ ...cats, files }));
  expect(kept).toContainEqual({ 'story.txt': 'before' });
  release();
});

test('edits that were never uploaded can be restored after a pull', async () => {
  createProject('Cats');
  const computer = startHost({ quietMs: 60_000 });
  await computer.signIn();
  const file = join(active(computer).folderPath, 'story.txt');
  await writeFile(file, 'at school');
  const { SYNC_PUSH, SYNC_PULL, SYNC_FIND_REPLACED_EDITS, SYNC_GET_WAY_BACK } = computer.host.ipcHandlers;
  await SYNC_PUSH();
  expect([await SYNC_FIND_REPLACED_EDITS(), await SYNC_GET_WAY_BACK()]).toEqual([[], null]);
  await writeFile(file, 'all evening');
  expect(await SYNC_FIND_REPLACED_EDITS()).toEqual(['story.txt']);
  await SYNC_PULL();
  expect(await readFile(file, 'utf8')).toBe('at school');

  await computer.host.restoreVersion({ versionId: (await SYNC_GET_WAY_BACK())?.versionId ?? '' });
  expect(await readFile(file, 'utf8')).toBe('all evening');
});

test('newer work is downloaded from another computer, and files deleted here stay deleted', async () => {
  const { project } = createProject('Cats');
  const computer = startHost({ quietMs: 60_000 });
  await computer.signIn();
  const { folderPath } = active(computer);
  const { SYNC_PUSH, SYNC_TAKE_NEWER_WORK } = computer.host.ipcHandlers;
  for (const name of ['old.txt', 'story.txt']) await writeFile(join(folderPath, name), 'at home');
  await SYNC_PUSH();
  await rm(join(folderPath, 'old.txt'));
  const school = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
  const change = { path: 'story.txt', content: 'at school', storageObjectPath: null, mimeType: 'text/plain' };
  await school.upsertFile(project.id, { ...change, sizeBytes: 9 });
  const patience = new AbortController();
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(patience.signal);
  services.disturb(() => {
    if (!existsSync(join(folderPath, '.zolt', 'unfinished-pull'))) return undefined;
    patience.abort(); // the time limit ends during the pull, which must finish all the same
    return delay(100);
  });
  await SYNC_TAKE_NEWER_WORK();
  expect(await readFile(join(folderPath, 'story.txt'), 'utf8')).toBe('at school');
  expect([existsSync(join(folderPath, 'old.txt')), platformFiles()]).toEqual([
    false,
    { 'story.txt': 'at school' },
  ]);
});

test('newer work is downloaded even if the connection breaks during the preceding upload', async () => {
  const { project } = createProject('Cats');
  const computer = startHost({ quietMs: 60_000 });
  await computer.signIn();
  const { folderPath } = active(computer);
  await writeFile(join(folderPath, 'story.txt'), 'at first');
  await computer.host.ipcHandlers.SYNC_PUSH();
  const school = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
  const change = { path: 'story.txt', content: 'at school', storageObjectPath: null, mimeType: 'text/plain' };
  await school.upsertFile(project.id, { ...change, sizeBytes: 9 });
  await writeFile(join(folderPath, 'plan.txt'), 'at home');
  let hasBroken = false;
  services.disturb(({ method }) => {
    if (method !== 'PUT' || hasBroken) return undefined;
    hasBroken = true;
    return 'lost';
  });
  await computer.host.ipcHandlers.SYNC_TAKE_NEWER_WORK();
  expect(await readFile(join(folderPath, 'story.txt'), 'utf8')).toBe('at school');
  expect(computer.statuses().at(-1)).not.toBe('idle');
});

test('newer work is downloaded even while another file has an unresolved conflict', async () => {
  const { project } = createProject('Cats');
  const computer = startHost({ quietMs: 60_000, resolveConflict: async () => 'keep_both' });
  await computer.signIn();
  const { folderPath } = active(computer);
  const names = ['plan.txt', 'story.txt'];
  const write = (name: string, text: string) => writeFile(join(folderPath, name), text);
  for (const name of names) await write(name, 'at first');
  await computer.host.ipcHandlers.SYNC_PUSH();
  const school = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
  const change = { content: 'at school', storageObjectPath: null, sizeBytes: 9, mimeType: 'text/plain' };
  for (const path of names) await school.upsertFile(project.id, { ...change, path });
  await write('plan.txt', 'at home');
  await computer.host.ipcHandlers.SYNC_TAKE_NEWER_WORK();
  const texts = names.map((name) => readFile(join(folderPath, name), 'utf8'));
  expect(await Promise.all(texts)).toEqual(['at home', 'at school']);
  expect(platformFiles()).toEqual({ 'plan.txt': 'at school', 'story.txt': 'at school' });
  expect(computer.statuses().at(-1)).toBe('conflict');
});

test('newer work is downloaded even if the cloud lists a picture but does not deliver it', async () => {
  const { project } = createProject('Cats');
  const computer = startHost({ quietMs: 60_000, resolveConflict: async () => 'keep_remote' });
  await computer.signIn();
  const story = join(active(computer).folderPath, 'story.txt');
  await writeFile(story, 'at first');
  await computer.host.ipcHandlers.SYNC_PUSH();
  const school = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
  const text = { content: 'at school', storageObjectPath: null, sizeBytes: 9, mimeType: 'text/plain' };
  await school.upsertFile(project.id, { ...text, path: 'story.txt' });
  const picture = { path: 'cat.png', content: null, sizeBytes: 1, mimeType: 'image/png' };
  const blob = await school.uploadBlob(project.id, picture.path, Buffer.from('\0'), picture.mimeType);
  await school.upsertFile(project.id, { ...picture, ...blob });
  services.disturb(({ method, path }) => {
    if (method === 'GET' && path.endsWith('/files/blob')) throw new Refusal(404, 'gone');
    return undefined;
  });
  await computer.host.ipcHandlers.SYNC_TAKE_NEWER_WORK();
  expect(await readFile(story, 'utf8')).toBe('at school');
});

test('an interrupted restore completes by itself, and can be undone even after a restart', async () => {
  createProject('Cats');
  const computer = startHost();
  await computer.signIn();
  const { projectId, folderPath } = active(computer);
  const file = join(folderPath, 'story.txt');
  await writeFile(file, 'before');
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'story.txt': 'before' }));
  computer.host.onAiTurnStarted('turn_1', projectId);
  await nextComparison();
  await writeFile(file, 'after');
  computer.host.onAiTurnCompleted('turn_1', projectId);
  await vi.waitFor(() => expect(computer.versions()).toHaveLength(1));

  services.disturb(({ path }) => (path.endsWith('/restore') ? 'unanswered' : undefined));
  const versionId = computer.versions()[0]?.parentVersionId ?? '';
  await expect(computer.host.restoreVersion({ versionId })).rejects.toThrow('pull_unfinished');
  await vi.waitFor(async () => expect(await readFile(file, 'utf8')).toBe('before'));

  services.disturb(() => undefined);
  computer.host.dispose();
  const next = startHost();
  await next.signIn();
  const wayBack = await next.host.ipcHandlers.SYNC_GET_WAY_BACK();
  await next.host.restoreVersion({ versionId: wayBack?.versionId ?? '' });
  expect(await readFile(file, 'utf8')).toBe('after');
});

test('a version contains the folder as it was when the turn began, however slow the platform is', async () => {
  createProject('Cats');
  const computer = startHost({ quietMs: 60_000 });
  await computer.signIn();
  const { projectId, folderPath } = active(computer);
  const release = holdAnswers(({ path }) => path.endsWith('/files'));
  await writeFile(join(folderPath, 'a.txt'), 'before');
  computer.host.onAiTurnStarted('turn_1', projectId);
  await nextComparison();
  await writeFile(join(folderPath, 'a.txt'), 'after');
  release();
  await vi.waitFor(() => expect(computer.versions()).toHaveLength(1));
  const version = services.requests.find(
    ({ method, path }) => method === 'POST' && path.endsWith('/versions'),
  );
  expect(version?.body).toMatchObject({ changes: [{ path: 'a.txt', content: 'before' }] });
});

test('the last of several requested sessions wins, and operations of the previous one fail', async () => {
  createProject('Cats');
  const ben = services.accounts.add('Ben');
  const { id } = createProject('Dogs', ben).project;
  const computer = startHost({ quietMs: 60_000 });
  await computer.signIn();
  await writeFile(join(active(computer).folderPath, 'a.txt'), 'a');

  const release = holdAnswers(({ method }) => method === 'PUT');
  const push = computer.host.ipcHandlers.SYNC_PUSH();
  await vi.waitFor(() => expect(services.requests.at(-1)?.method).toBe('PUT'));
  const overtaken = computer.signOut();
  const signedIn = computer.signIn(services.accounts.signIn(ben), 'ben');
  await expect(computer.host.createProject({ name: 'x', slug: 'x' })).rejects.toThrow('not_signed_in');
  release();
  await expect(push).rejects.toThrow('stale_sync_session');
  await overtaken;
  await signedIn;

  expect(platformFiles()).toEqual({ 'a.txt': 'a' });
  expect(active(computer)).toMatchObject({ projectId: id, folderPath: join(home, 'ben', 'dogs') });
});

test('edits are uploaded before the student leaves, after a project opens, and once the network is back', async () => {
  createProject('Cats');
  const quietMs = 60_000;
  const first = startHost({ quietMs });
  await first.signIn();
  const { projectId, folderPath } = active(first);
  const edit = (text: string) => writeFile(join(folderPath, 'a.txt'), text);
  const isNoticed = (computer: typeof first) =>
    vi.waitFor(() => expect(computer.statuses().at(-1)).toBe('unsynced'));

  await edit('before signing out');
  await isNoticed(first);
  await first.signOut();
  expect(platformFiles()).toEqual({ 'a.txt': 'before signing out' });

  await edit('while the app was closed');
  await first.signIn();
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'a.txt': 'while the app was closed' }));
  await vi.waitFor(() => expect(first.statuses().at(-1)).toBe('idle'));

  await first.host.switchToFreeMode();
  await edit('while another project was open');
  await isNoticed(first);
  await first.host.switchProject(projectId);
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'a.txt': 'while another project was open' }));
  await vi.waitFor(() => expect(first.statuses().at(-1)).toBe('idle'));

  await edit('before quitting');
  await isNoticed(first);
  await first.host.sendLastEdits();
  expect(platformFiles()).toEqual({ 'a.txt': 'before quitting' });
  first.host.dispose();

  const second = startHost();
  await second.signIn();
  services.disturb(() => 'lost');
  await edit('offline');
  await vi.waitFor(() => expect(second.statuses().at(-1)).toBe('offline'));
  services.disturb(() => undefined);
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'a.txt': 'offline' }));

  services.disturb(() => {
    throw new Refusal(503, 'out_of_order');
  });
  await edit('refused for a while');
  await vi.waitFor(() => expect(second.statuses().at(-1)).toBe('error'));
  services.disturb(() => undefined);
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'a.txt': 'refused for a while' }));
});

test('a failed sync is tried again when the student returns to the project', async () => {
  createProject('Cats');
  const { host, signIn, statuses } = startHost();
  await signIn();
  const { projectId, folderPath } = host.getActiveProject() as ActiveProject;
  services.disturb(({ method }) => {
    if (method === 'PUT') throw new Refusal(403, 'forbidden');
    return undefined;
  });
  await writeFile(join(folderPath, 'a.txt'), 'a');
  await vi.waitFor(() => expect(statuses().at(-1)).toBe('error'));
  await host.switchToFreeMode();
  services.disturb(() => undefined);
  await host.switchProject(projectId);
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'a.txt': 'a' }));
});

test('newer files in the cloud are reported when the student returns to the project or the computer', async () => {
  const { project } = createProject('Cats');
  const school = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
  const change = { path: 'a.txt', storageObjectPath: null, sizeBytes: 1, mimeType: 'text/plain' };
  await school.upsertFile(project.id, { ...change, content: 'a' });
  const { host, signIn, statuses } = startHost();
  await signIn();
  await host.ipcHandlers.SYNC_PUSH();
  await school.upsertFile(project.id, { ...change, content: 'b' });
  services.disturb(() => 'lost'); // a computer that wakes up has no network yet
  host.ipcHandlers.SYNC_LOOK_FOR_NEWER_WORK();
  await vi.waitFor(() => expect(statuses().at(-1)).toBe('offline'));
  services.disturb(() => undefined);
  await vi.waitFor(() => expect(statuses().at(-1)).toBe('behind'));
  await host.switchToFreeMode();
  await host.switchProject(project.id);
  await vi.waitFor(() => expect(statuses().at(-1)).toBe('behind'));
});

test('newer files in the cloud are reported even at the first return after a start', async () => {
  const { project } = createProject('Cats');
  const school = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
  const change = { path: 'a.txt', storageObjectPath: null, sizeBytes: 1, mimeType: 'text/plain' };
  await school.upsertFile(project.id, { ...change, content: 'a' });
  const before = startHost();
  await before.signIn();
  await before.host.ipcHandlers.SYNC_PUSH();
  before.host.dispose();
  const { host, signIn, statuses } = startHost();
  await signIn();
  await vi.waitFor(() => expect(statuses()).toEqual(['idle', 'syncing', 'idle']));
  await school.upsertFile(project.id, { ...change, content: 'b' });
  host.ipcHandlers.SYNC_LOOK_FOR_NEWER_WORK();
  await vi.waitFor(() => expect(statuses().at(-1)).toBe('behind'));
});

test('newer files in the cloud are downloaded when the student switches to their project', async () => {
  const [cats, dogs] = [createProject('Cats').project, createProject('Dogs').project];
  const { host, signIn } = startHost({ resolveConflict: async () => 'keep_remote' });
  await signIn();
  for (const { id } of [dogs, cats]) {
    await host.ipcHandlers.SYNC_OPEN_PROJECT(id);
    await host.ipcHandlers.SYNC_PUSH();
  }
  const school = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
  await school.upsertFile(dogs.id, {
    path: 'a.txt',
    storageObjectPath: null,
    sizeBytes: 1,
    mimeType: 'text/plain',
    content: 'a',
  });
  vi.useFakeTimers({ now: Date.now() + 300_000, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  await host.switchProject(dogs.id);
  await vi.waitFor(async () => expect(await readdir(active({ host }).folderPath)).toContain('a.txt'));
});

test('signing out cancels a question about a conflict, and changes no file', async () => {
  createProject('Cats');
  const asked = vi.fn();
  const computer = startHost({
    quietMs: 60_000,
    async resolveConflict({ relPath }, signal) {
      asked(relPath);
      await once(signal, 'abort');
      return 'keep_both';
    },
  });
  await computer.signIn();
  const file = join(active(computer).folderPath, 'a.txt');
  await writeFile(file, 'a');
  await computer.host.ipcHandlers.SYNC_PUSH();
  await rm(file);
  const push = computer.host.ipcHandlers.SYNC_PUSH();
  await vi.waitFor(() => expect(asked).toHaveBeenCalledWith('a.txt'));
  await Promise.all([computer.signOut(), expect(push).rejects.toThrow('stale_sync_session')]);
  expect([existsSync(file), platformFiles()]).toEqual([false, { 'a.txt': 'a' }]);
});

test('the previous project stays active if the folder of the next one cannot be opened', async () => {
  createProject('Cats');
  const blocked = new Set<string>();
  const computer = startHost();
  computer.host.onActiveProjectChanged(async (project) => {
    if (project && blocked.has(project.slug)) throw new Error('workspace_swap_failed');
  });
  await computer.signIn();
  const cats = active(computer);
  const dogs = await computer.host.createProject({ name: 'Dogs', slug: 'dogs' });
  await computer.host.switchProject(cats.projectId);
  const told = computer.statuses().length;

  blocked.add('dogs');
  await expect(computer.host.switchProject(dogs.projectId)).rejects.toThrow('workspace_swap_failed');
  expect(active(computer)).toEqual(cats);
  expect(computer.statuses()).toHaveLength(told);
  await writeFile(join(cats.folderPath, 'a.txt'), 'still synced');
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'a.txt': 'still synced' }));
});

test('the next start opens the project synced last, unless another one is requested', async () => {
  const first = startHost();
  await first.signIn();
  const cats = await first.host.createProject({ name: 'Cats', slug: 'cats' });
  await first.host.createProject({ name: 'Dogs', slug: 'dogs' });
  first.host.dispose();

  for (const folder of [undefined, cats.folderPath]) await startHost().signIn(services.token, 'sam', folder);
  expect(hosts.map((host) => host.getActiveProject()?.slug)).toEqual(['dogs', 'dogs', 'cats']);
});

test('the last project does not open if the student has started other work meanwhile', async () => {
  createProject('Cats');
  for (const isAtWork of [() => true, () => false]) await startHost({ isAtWork }).signIn();
  expect(hosts.map((host) => host.getActiveProject()?.slug)).toEqual([undefined, 'cats']);
  hosts[0]?.dispose();
  const next = startHost({ isAtWork: () => true });
  await next.signIn();
  expect(next.host.getActiveProject()).toBe(null);
});

test('if a project has two folders, the open one is synced', async () => {
  createProject('Cats');
  const computer = startHost();
  await computer.signIn();
  const cats = active(computer);
  const copy = { ...cats, slug: 'copy', folderPath: join(home, 'sam', 'copy') };
  await cp(cats.folderPath, copy.folderPath, { recursive: true });
  await computer.host.setActiveProject(copy);
  await writeFile(join(copy.folderPath, 'a.txt'), 'in the copy');
  await vi.waitFor(() => expect(platformFiles()).toEqual({ 'a.txt': 'in the copy' }));
});

test('a project opens in its real folder, unless the platform says that it belongs to someone else', async () => {
  const stranger = createProject('Secret', services.accounts.add('Ben')).project;
  const { host, signIn } = startHost();
  const setActive = (id: unknown) => host.ipcHandlers.SYNC_SET_ACTIVE(id);
  await expect(setActive(5)).rejects.toThrow('invalid_project_id');
  await signIn();
  const cats = await host.createProject({ name: 'Cats', slug: 'cats' });
  await host.switchToFreeMode();
  const metaFile = join(cats.folderPath, '.zolt', 'workspace.json');
  const meta = JSON.parse(await readFile(metaFile, 'utf8'));

  await writeFile(metaFile, JSON.stringify({ ...meta, slug: '../../elsewhere' }));
  await host.switchProject(cats.projectId);
  expect(host.getActiveProject()).toMatchObject({ slug: 'cats', folderPath: cats.folderPath });

  await host.switchToFreeMode();
  await writeFile(metaFile, JSON.stringify({ ...meta, projectId: stranger.id }));
  await expect(host.switchProject('')).rejects.toThrow('invalid_project_id');
  await expect(host.switchProject(cats.projectId)).rejects.toThrow('local_project_not_found');
  await expect(host.switchProject(stranger.id)).rejects.toThrow('project_not_owned');
  expect(await host.listProjects()).toEqual([]);

  services.disturb(({ path }) => (PROJECTS.test(path) ? 'lost' : undefined));
  expect(await host.listProjects()).toMatchObject([{ slug: 'cats', projectId: stranger.id }]);
  await host.switchProject(stranger.id);
});

test('a local project opens even if the platform does not respond', async () => {
  createProject('Cats');
  const first = startHost();
  await first.signIn();
  first.host.dispose();

  const { timeout } = AbortSignal;
  const limits: number[] = [];
  AbortSignal.timeout = (ms) => {
    // Not a spy, which would keep references to the signals: the test must fail if they are garbage-collected.
    limits.push(ms);
    return timeout.call(AbortSignal, 300);
  };
  const stopTidying = keepTidyingMemory();
  onTestFinished(() => {
    stopTidying();
    AbortSignal.timeout = timeout;
  });
  const release = holdAnswers(({ path }) => PROJECTS.test(path));
  const second = startHost();
  await second.signIn();
  expect(second.host.getActiveProject()).toMatchObject({ slug: 'cats' });
  expect(await second.host.fetchOwnedProjectIdsFor(services.token)).toBeNull();
  expect(new Set(limits)).toEqual(new Set([REFRESH_TIMEOUT_MS, READ_TIMEOUT_MS]));
  release();
});

test.each<[string, string, number, NetworkFault | Refusal]>([
  ['a lost answer', 'POST projects', 1, 'unanswered'],
  ['a lost connection during the download', 'GET files', 1, 'unanswered'],
  ['a lost connection during the first comparison', 'GET files', 2, 'unanswered'],
  ["a block by the school's web filter", 'GET files', 2, { filtered: 403 }],
  ['an overload of the cloud', 'GET files', 2, new Refusal(503, 'busy')],
])('creating a project again after %s leaves no empty project behind', async (_, asked, nth, fate) => {
  createProject('Cats');
  const computer = startHost({ quietMs: 60_000 }); // so that no automatic sync adds to the counted requests
  await computer.signIn();
  await writeFile(join(active(computer).folderPath, 'a.txt'), 'work in a project of the same name');
  await computer.host.ipcHandlers.SYNC_PUSH();

  let seen = 0;
  services.disturb(({ method, path }) => {
    const isMeant = `${method} ${path.split('/').at(-1)}` === asked;
    if (!isMeant || ++seen !== nth) return undefined;
    if (fate instanceof Refusal) throw fate;
    return fate;
  });
  const make = () => computer.host.createProject({ name: 'Cats', slug: 'cats' });
  const made = await make().catch(make);
  expect(made.slug).toBe('cats-2');
  expect(active(computer).projectId).toBe(made.projectId);
  const onPlatform = services.platform.projectsOf(services.accounts.newcomer);
  expect(onPlatform.map(({ project }) => project.slug)).toEqual(['cats', 'cats-2']);
});

test('a new project never takes over a folder with other content', async () => {
  const { host, signIn } = startHost();
  await signIn();
  const mine = join(home, 'sam', 'cats', 'mine.txt');
  await mkdir(join(home, 'sam', 'cats'));
  await writeFile(mine, 'mine');

  const free = await host.createProject({ name: 'Default', slug: 'default' });
  const device = await host.createProject({ name: 'Con', slug: 'con' }); // a reserved name on Windows
  const cats = await host.createProject({ name: 'Cats', slug: 'cats' });
  expect([free.slug, device.slug, cats.slug]).toEqual(['default-2', 'con-2', 'cats-2']);
  expect(await readFile(mine, 'utf8')).toBe('mine');
  expect(await host.ipcHandlers.SYNC_OPEN_PROJECT(cats.projectId)).toEqual(cats);

  const { project } = createProject('x');
  project.slug = '../sam2';
  await expect(host.ipcHandlers.SYNC_OPEN_PROJECT(project.id)).rejects.toThrow('invalid_local_path');
  expect(existsSync(join(home, 'sam2'))).toBe(false);
});

test('an interrupted download continues where it stopped, even if the platform does not deliver one file', async () => {
  createProject('Cats');
  const first = startHost({ quietMs: 60_000 });
  await first.signIn();
  const { projectId, folderPath } = active(first);
  const names = ['a.png', 'b.png', 'c.png', 'd.txt'];
  for (const name of names) await writeFile(join(folderPath, name), `\0${name}`);
  await first.host.ipcHandlers.SYNC_PUSH();
  await first.signOut();

  const second = startHost({ resolveConflict: async () => 'keep_remote' });
  const files = () =>
    readdir(join(home, 'second/cats')).then((found) => found.filter((name) => name !== '.zolt'));
  const isDownload = ({ method, path }: { method: string; path: string }) =>
    method === 'GET' && path.endsWith('/blob');
  let downloads = 0;
  services.disturb((request) => (isDownload(request) && ++downloads === 2 ? 'lost' : undefined));
  await second.signIn(services.token, 'second');
  expect([second.host.getActiveProject(), await files()]).toEqual([null, ['a.png']]);

  services.disturb((request) => {
    if (isDownload(request) && ++downloads === 3) throw new Refusal(404, 'not_found');
    return undefined;
  });
  await second.host.switchProject(projectId);
  expect([await files(), downloads]).toEqual([['a.png', 'c.png', 'd.txt'], 5]);
  await writeFile(join(home, 'second/cats/e.txt'), 'goes up all the same');
  await vi.waitFor(() => expect(platformFiles()).toHaveProperty('e.txt'));
  await vi.waitFor(async () => expect(await files()).toEqual(['a.png', 'b.png', 'c.png', 'd.txt', 'e.txt']));
});

test('a download that a crash interrupted is completed', async () => {
  createProject('Cats');
  const first = startHost({ quietMs: 60_000 }); // no sync may follow the simulated crash
  await first.signIn();
  const { projectId, folderPath } = active(first);
  for (const name of ['a.txt', 'b.txt']) await writeFile(join(folderPath, name), name);
  await first.host.ipcHandlers.SYNC_PUSH();
  const metaFile = join(folderPath, '.zolt', 'workspace.json');
  const meta = JSON.parse(await readFile(metaFile, 'utf8'));
  first.host.dispose();
  await rm(join(folderPath, 'b.txt'));
  await writeFile(metaFile, JSON.stringify({ ...meta, lastPulledAt: null, lastPushedAt: null }));

  services.disturb(({ path }) => (path.endsWith('/files') ? 'lost' : undefined));
  const second = startHost();
  await second.signIn();
  expect(second.host.getActiveProject()).toBeNull();
  services.disturb(() => undefined);
  await second.host.switchProject(projectId);
  expect(await readFile(join(folderPath, 'b.txt'), 'utf8')).toBe('b.txt');
});

const lostMetadata: [string, (folder: string) => Promise<void>][] = [
  ['damaged', (folder) => writeFile(join(folder, 'workspace.json'), '{"projectId":')],
  ['missing', (folder) => rm(folder, { recursive: true })],
];

test.each(lostMetadata)(
  'a project whose .zolt files are %s opens in its folder, with the edits made there',
  async (_, lose) => {
    createProject('Cats');
    const first = startHost({ quietMs: 60_000 });
    await first.signIn();
    const { folderPath } = active(first);
    for (const name of ['a.txt', 'b.txt', 'c.txt', 'd.txt', 'gone.txt']) {
      await writeFile(join(folderPath, name), name);
    }
    await first.host.ipcHandlers.SYNC_PUSH();
    first.host.dispose();

    await lose(join(folderPath, '.zolt'));
    await writeFile(join(folderPath, 'a.txt'), 'not pushed yet');
    await rm(join(folderPath, 'gone.txt'));
    const second = startHost({ quietMs: 60_000 });
    await second.signIn();
    expect(active(second).folderPath).toBe(folderPath);
    expect(await readdir(join(home, 'sam'))).toEqual(['cats']);
    expect(await readFile(join(folderPath, 'a.txt'), 'utf8')).toBe('not pushed yet');
    expect(await readFile(join(folderPath, 'gone.txt'), 'utf8')).toBe('gone.txt');
  },
);

test.each([0, 2])(
  'a folder without .zolt files is not linked to a project with %i files if they share at most one file',
  async (count) => {
    const { id } = createProject('Cats').project;
    const client = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
    const file = { content: 'a', storageObjectPath: null, sizeBytes: 1, mimeType: 'text/plain' };
    for (const path of ['a.txt', 'b.txt'].slice(0, count)) await client.upsertFile(id, { ...file, path });
    await mkdir(join(home, 'sam', 'cats'), { recursive: true });
    await writeFile(join(home, 'sam', 'cats', 'a.txt'), 'a');
    const computer = startHost();
    await computer.signIn();
    expect(active(computer).slug).toBe('cats-2');
  },
);

test.each(lostMetadata)(
  'a folder whose .zolt files are %s is linked to no other project, and keeps its files if its own project fails to open',
  async (_, lose) => {
    const cats = createProject('Cats').project;
    const first = startHost({ quietMs: 60_000 });
    await first.signIn();
    const { folderPath } = active(first);
    await writeFile(join(folderPath, 'a.txt'), 'a');
    await first.host.ipcHandlers.SYNC_PUSH();
    first.host.dispose();
    await lose(join(folderPath, '.zolt'));
    await writeFile(join(folderPath, 'mine.txt'), 'only here');
    const client = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
    const dogs = createProject('Dogs').project;
    const file = { content: 'dogs', storageObjectPath: null, sizeBytes: 4, mimeType: 'text/plain' };
    await client.upsertFile(dogs.id, { ...file, path: 'a.txt' });
    dogs.slug = cats.slug;

    const second = startHost({ quietMs: 60_000 });
    await second.signIn();
    expect(active(second)).toMatchObject({ projectId: dogs.id, slug: 'cats-2' });
    for (const lost of [1, 2]) {
      let asked = 0;
      services.disturb(({ path }) => (path.endsWith('/files') && ++asked === lost ? 'lost' : undefined));
      await expect(second.host.ipcHandlers.SYNC_OPEN_PROJECT(cats.id)).rejects.toMatchObject({ status: 0 });
      expect(await readFile(join(folderPath, 'mine.txt'), 'utf8')).toBe('only here');
    }
  },
);
