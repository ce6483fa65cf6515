import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { failureOf } from '@zolt/agent-protocol/failures';
import { Refusal } from '@zolt/local-services/http';
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { createQarnApiClient } from '@zolt/sync-engine/platform/platform-client';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { SyncStatusPayload } from '../sync/records';
import { createSyncHost, type SyncHost } from '../sync/sync-host';
import { DEFAULT_MAX_AGE_MS, DEFAULT_POLL_INTERVAL_MS } from './avatar-jobs';

/** Makes delays a hundred times shorter, such as the pause between two polls of a video. */
vi.mock('node:timers/promises', async (importOriginal) => {
  const timers = await importOriginal<typeof import('node:timers/promises')>();
  const sleep: typeof timers.setTimeout = (ms = 0, ...rest) => timers.setTimeout(ms / 100, ...rest);
  return { ...timers, setTimeout: sleep };
});

let services: LocalServices;
let home: string;
let host: SyncHost;
/** The open project's folder. */
let folder: string;
let sent: { key: string; payload: unknown }[];

beforeAll(installNodeRunnerPlatform);
beforeEach(async () => {
  services = await startLocalServices();
  services.platform.createProject(services.accounts.newcomer, 'Maze');
  home = await mkdtemp(join(tmpdir(), 'zolt-services-'));
  sent = [];
  host = await startHost();
  folder = host.getActiveProject()?.folderPath ?? '';
});
afterEach(async () => {
  host.dispose();
  await services.close();
  await rm(home, { recursive: true, maxRetries: 10 }); // running work may still write files there
});

async function startHost(): Promise<SyncHost> {
  const started = createSyncHost({
    baseUrl: services.webUrl,
    appsHostDomain: 'apps.example',
    initialToken: null,
    userDataDir: join(home, 'data'),
    quietMs: 60_000,
    sendToRenderer: (key, ...[payload]) => void sent.push({ key, payload }),
  });
  await started.setSession({ token: services.token, projectsBase: join(home, 'sam') });
  return started;
}

const askedFor = (path: RegExp) => services.requests.filter((request) => path.test(request.path)).length;
const lastNews = () => sent.findLast(({ key }) => key !== 'SYNC_STATUS_CHANGED');
/** Returns the texts of the status line since the project was opened. */
const progress = () =>
  sent
    .flatMap(({ key, payload }) =>
      key === 'SYNC_STATUS_CHANGED' ? ((payload as SyncStatusPayload).detail ?? []) : [],
    )
    .filter((detail) => detail !== folder);

test('publishes a built project under the chosen name, and uploads no content twice', async () => {
  const build = `node -e "fs.mkdirSync('dist',{recursive:true});fs.copyFileSync('page.html','dist/index.html')"`;
  await writeFile(join(folder, 'package.json'), JSON.stringify({ scripts: { build } }));
  await mkdir(join(folder, 'node_modules'));
  await writeFile(join(folder, 'page.html'), '<h1>Maze</h1>');
  const first = await host.publish({ subdomain: 'Café Maze' });
  expect(first).toMatchObject({ shortShareId: 'cafe-maze', revision: 1, outputDir: 'dist' });
  expect(first.absoluteUrl).toBe('https://cafe-maze.apps.example/');
  expect(await (await fetch(first.url)).text()).toBe('<h1>Maze</h1>');
  expect(progress()).toEqual([
    '배포 준비 중…',
    '빌드 중…',
    '산출물 분석 중…',
    '업로드 중… (0/1)',
    '업로드 중… (1/1)',
    '배포 완료 (r1)',
  ]);

  const second = await host.agentPlatformDeploy(folder);
  expect(second).toEqual({ url: first.url, absoluteUrl: first.absoluteUrl, revision: 2, fileCount: 1 });
  expect(askedFor(/^\/site-contents/)).toBe(1);
  expect(await host.agentPlatformStatus(folder)).toMatchObject({ publishedUrl: first.absoluteUrl });
  expect(await host.ipcHandlers.SYNC_GET_SITE()).toBe(first.absoluteUrl);
  await expect(host.agentPlatformDeploy(home)).rejects.toThrow('배포할 수 없어요');
});

test('remembers the chosen output folder, and reuses the upload after the connection was lost at the commit', async () => {
  await mkdir(join(folder, 'site'));
  await writeFile(join(folder, 'site', 'index.html'), 'site');
  await writeFile(join(folder, 'index.html'), 'top');
  services.disturb(({ path }) => (path.endsWith('/commit') ? 'lost' : undefined));
  await expect(host.publish({ outputSubdir: 'site' })).rejects.toThrow(/^network_unreachable: /);
  expect(await readdir(folder)).not.toContain('zolt.deploy.json');
  services.disturb(() => undefined);
  await host.publish({ outputSubdir: 'site' });
  expect(askedFor(/^\/site-contents/)).toBe(1);
  expect((await host.publish()).outputDir).toBe('site');

  await mkdir(join(folder, 'dist'));
  await writeFile(join(folder, 'dist', 'index.html'), 'built');
  await host.publish({ outputSubdir: '' });
  expect((await host.publish()).outputDir).toBe('');

  await symlink(home, join(folder, 'private'));
  await expect(host.publish({ outputSubdir: 'private' })).rejects.toThrow('output_dir_missing: private');
});

test.each([
  ['/site-contents', 200],
  ['/site-contents', 403],
  ['/deploy/begin', 404],
])('reports the platform as unreachable if a web filter answers %s with HTTP %i', async (place, filtered) => {
  await writeFile(join(folder, 'index.html'), 'Maze');
  services.disturb(({ path }) => (path.includes(place) ? { filtered } : undefined));
  expect(failureOf(await host.publish().catch((error) => error))).toEqual({ code: 'unreachable' });
});

test('waits for a running pull and publishes the pulled files', async () => {
  await writeFile(join(folder, 'index.html'), 'of the platform');
  await host.ipcHandlers.SYNC_PUSH();
  await writeFile(join(folder, 'index.html'), 'edited');
  const answered = new Promise((resolve) => setTimeout(resolve, 200));
  services.disturb(({ path }) => (path.endsWith('/files') ? answered : undefined));
  const pull = host.ipcHandlers.SYNC_PULL();
  const { url } = await host.publish();
  await pull;
  expect(await (await fetch(url)).text()).toBe('of the platform');
});

test('publishes the latest files, whichever computer they come from', async () => {
  const write = (name: string, text: string) => writeFile(join(folder, name), text);
  const { SYNC_PUSH: push } = host.ipcHandlers;
  await write('index.html', 'Monday');
  await push();
  const { projectId = '' } = host.getActiveProject() ?? {};
  const school = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
  const change = { storageObjectPath: null, sizeBytes: 7, mimeType: 'text/html' };
  await school.upsertFile(projectId, { ...change, path: 'index.html', content: 'Tuesday' });
  await write('about.html', 'at home');
  sent.length = 0;

  const { url } = await host.publish();
  const read = async (name = '') => (await fetch(new URL(name, url))).text();
  expect([await read(), await read('about.html')]).toEqual(['Tuesday', 'at home']);
  expect(await readFile(join(folder, 'index.html'), 'utf8')).toBe('Tuesday');
  const told = sent.map(({ payload }) => payload as SyncStatusPayload);
  expect(told.some(({ kind, detail }) => kind === 'idle' && !detail)).toBe(true); // no newer files are waiting any more

  await write('about.html', 'at home again');
  await host.publish();
  const inCloud = async () => (await school.listFiles(projectId)).map(({ content }) => content);
  await expect.poll(inCloud).toContain('at home again');

  await school.upsertFile(projectId, { ...change, path: 'index.html', content: 'Thursday' });
  await write('film.mp4', 'too large');
  services.disturb(({ path }) => {
    if (path.endsWith('/files/blob')) throw new Refusal(413, 'too_large');
    return undefined;
  });
  await host.publish();
  expect(await read()).toBe('Thursday');

  await school.upsertFile(projectId, { ...change, path: 'index.html', content: 'Friday' });
  services.disturb(({ path }) => (path.endsWith('/files') ? 'lost' : undefined));
  await expect(host.publish()).rejects.toThrow('network_unreachable');
  expect(await read()).toBe('Thursday');
});

test('publishes nothing after a stop, and does not wait for the running upload', async () => {
  await writeFile(join(folder, 'index.html'), 'Maze');
  const stop = new AbortController();
  services.disturb(({ path }) =>
    path.startsWith('/site-contents') ? new Promise(() => stop.abort()) : undefined,
  );
  await expect(host.agentPlatformDeploy(folder, stop.signal)).rejects.toThrow('취소되었습니다');
  services.disturb(() => undefined);
  await host.setSession({ token: null, projectsBase: null }); // waits for requests that are still being sent
  expect(askedFor(/\/deploy\/commit/)).toBe(0);
});

test('cancels publishing when the project is closed', async () => {
  await writeFile(join(folder, 'index.html'), 'x');
  const attempt = host.publish();
  await host.setActiveProject(null);
  await expect(attempt).rejects.toThrow('stale_active_project');
  expect(askedFor(/\/deploy\//)).toBe(0);
  await expect(host.publish()).rejects.toThrow('no_active_project');
});

test.each([
  ['during the upload', 'PUT', 'stale_active_project'],
  ['during the commit', 'POST', 'online'],
])('closing the project cancels publishing, unless the commit has begun: %s', async (_, method, outcome) => {
  await writeFile(join(folder, 'index.html'), 'Maze');
  services.disturb((request) => {
    const isLast = request.method === method && /site-contents|\/commit$/.test(request.path);
    return isLast ? host.setActiveProject(null) : undefined;
  });
  const attempt = host.publish().then(() => 'online', errorMessageOf);
  expect(await attempt).toBe(outcome);
  expect(askedFor(/\/commit$/)).toBe(outcome === 'online' ? 1 : 0);
  expect(progress().at(-1)).not.toMatch('배포 완료');
});

test('issues one key per project, and asks before it revokes an existing key', async () => {
  const connect = (allowRotate = false) => host.agentPlatformConnect(folder, { allowRotate });
  const both = await Promise.all([connect(), connect()]);
  expect(both[0]).toMatchObject({ ok: true, rotated: false, sdkUrl: `${services.webUrl}/sdk/v1/zolt.js` });
  expect(both[1]).toEqual(both[0]);
  expect(await host.agentPlatformStatus(folder)).toMatchObject({
    hasProjectKey: true,
    cachedKeyAvailable: true,
  });

  await writeFile(join(folder, '.zolt', 'platform.json'), '{');
  expect(await connect()).toMatchObject({ ok: false, reason: 'needs_rotation' });
  expect(await connect(true)).toMatchObject({ ok: true, rotated: true });
  expect(await host.agentPlatformConnect(home, { allowRotate: true })).toMatchObject({
    reason: 'not_connected',
  });
  await host.setSession({ token: null, projectsBase: null });
  expect(await connect()).toMatchObject({ reason: 'not_signed_in' });
  expect(await host.agentPlatformStatus(folder)).toMatchObject({ signedIn: false, connected: false });
});

test('publishing can be stopped until the commit is sent', async () => {
  await writeFile(join(folder, 'index.html'), '<h1>Maze</h1>');
  const { SYNC_PUBLISH: publish, SYNC_STOP_PUBLISH: stop } = host.ipcHandlers;
  let release: (value?: unknown) => void = () => {};
  const holdAt = (step: string) =>
    services.disturb(({ path }) =>
      path.endsWith(step) ? new Promise((resolve) => (release = resolve)) : undefined,
    );

  holdAt('/deploy/begin');
  const stopped = expect(publish()).rejects.toMatchObject({ cause: { failure: { code: 'publishStopped' } } });
  await vi.waitFor(() => expect(askedFor(/deploy.begin/)).toBe(1));
  expect(stop()).toBe(true);
  await stopped;
  release();

  holdAt('/deploy/commit');
  const published = publish();
  await vi.waitFor(() => expect(askedFor(/deploy.commit/)).toBe(1));
  expect(stop()).toBe(false);
  release();
  expect(await published).toMatchObject({ revision: 1 });
});

test('publishing can be stopped while it waits for a pull', async () => {
  let release = () => {};
  const held = new Promise<void>((resolve) => (release = resolve));
  services.disturb(({ path }) => (path.endsWith('/files') ? held : undefined));
  const { SYNC_PULL: pull, SYNC_STOP_PUBLISH: stop } = host.ipcHandlers;
  const pulling = pull();
  const stopped = host.publish().catch(failureOf);
  await vi.waitFor(() => expect(progress()).toEqual(['배포 준비 중…']));
  expect(stop()).toBe(true);
  expect(await stopped).toEqual({ code: 'publishStopped' });
  release();
  await pulling;
});

test('publishing twice at once creates one revision, unless a file has changed in between', async () => {
  const index = join(folder, 'index.html');
  await writeFile(index, 'one');
  const both = await Promise.all([host.publish(), host.agentPlatformDeploy(folder)]);
  expect(both.map(({ revision }) => revision)).toEqual([1, 1]);

  services.disturb(async ({ path }) => {
    if (path.endsWith('/deploy/commit')) await writeFile(index, 'two');
  });
  const first = host.publish();
  await vi.waitFor(() => expect(askedFor(/deploy.commit/)).toBe(2));
  expect(await Promise.all([first, host.publish()])).toMatchObject([{ revision: 2 }, { revision: 3 }]);
});

test('notes, images and publishing do not wait for the upload of a video', async () => {
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  const hold = vi.fn(() => held);
  const isPageThere = () => services.requests.some(({ method }) => method === 'PUT');
  services.disturb(({ path }) => (path.includes('/files/blob') && isPageThere() ? hold() : undefined));
  await writeFile(join(folder, 'intro.mp4'), Buffer.alloc(1000));
  await writeFile(join(folder, 'index.html'), '<h1>Film</h1>');
  const project = host.getActiveProject()?.projectId ?? '';
  host.onAiTurnStarted('turn_1', project);
  await vi.waitFor(() => expect(hold).toHaveBeenCalled());
  await host.ipcHandlers.NOTES_SAVE(project, 'a note');
  await host.agentGenerateImage({ prompt: 'a cat' });
  expect(await host.publish()).toMatchObject({ revision: 1 });
  release();
});

test('generates images, merges notes, and passes on error messages of the platform', async () => {
  const image = await host.agentGenerateImage({ prompt: 'a cat', aspect: 'portrait' });
  expect(image).toMatchObject({ size: '256x384', quality: 'medium' });
  expect(Buffer.from(image.b64, 'base64').toString('latin1', 1, 4)).toBe('PNG');
  await expect(host.agentGenerateImage({ prompt: 'x', aspect: 'round' })).rejects.toThrow(
    '이미지 생성 실패: invalid_prompt',
  );

  const { NOTES_GET: read, NOTES_SAVE: save } = host.ipcHandlers;
  const id = host.getActiveProject()?.projectId;
  expect(await read(id)).toEqual({ available: true, content: '', updatedAt: null });
  const saved = await save(id, 'Buy milk');
  expect(await read(id)).toEqual({ ...saved, content: 'Buy milk' });
  expect(await read(undefined)).toMatchObject({ available: false });
  // Another computer adds a line to the note. Then this one, which lacks the line, saves two texts at once.
  await fetch(`${services.webUrl}/api/zolt-agent/projects/${id}/notes`, {
    method: 'PUT',
    headers: { authorization: `Bearer ${services.token}`, 'content-type': 'application/json' },
    body: JSON.stringify({ content: 'Buy milk\nFeed the cat' }),
  });
  const atHome = ['Buy milk!', 'Buy milk!!'].map((text) => save(id, text, 'Buy milk'));
  expect((await Promise.all(atHome)).at(-1)).toMatchObject({ merged: 'Buy milk!!\nFeed the cat' });
  expect(await read(id)).toMatchObject({ content: 'Buy milk!!\nFeed the cat' });
  expect(await save(id, 'Buy milk!!', 'Buy milk!!\nFeed the cat')).not.toHaveProperty('merged');
  await expect(read('other')).rejects.toThrow('노트 불러오기 실패: There is no such project.');
  await host.setSession({ token: null, projectsBase: null });
  await expect(read(id)).rejects.toThrow('로그인되어 있지 않아');
});

const REQUEST = { portraitPrompt: 'a doctor', beats: [], voice: 'nova', dedupeKey: 'k1' };

test('requests a video once, and saves it once even if the app was closed meanwhile', async () => {
  const [first, again] = await Promise.all([
    host.agentStartAvatarVideo(REQUEST),
    host.agentStartAvatarVideo(REQUEST),
  ]);
  expect(again).toEqual(first);
  const target = { targetAbsPath: join(folder, 'videos/me.mp4'), targetRel: 'videos/me.mp4' };
  services.disturb(({ path }) => (path.includes('avatar-video/') ? 'lost' : undefined));
  await host.agentHandoffAvatarVideo({ key: 'k1', state: first.state, ...target });
  expect(await host.agentStartAvatarVideo(REQUEST)).toMatchObject({ alreadyBackgrounded: true });
  host.dispose();
  expect(askedFor(/avatar-video$/)).toBe(1);

  // Meanwhile, the student has created a file with the target's name.
  await mkdir(join(folder, 'videos'));
  await writeFile(target.targetAbsPath, 'of the student');
  services.disturb(() => undefined);
  host = await startHost();
  await vi.waitFor(() => expect(lastNews()?.key).toBe('PREVIEW_OPEN'), {
    timeout: DEFAULT_POLL_INTERVAL_MS,
  });
  expect(lastNews()?.payload).toEqual({ url: expect.stringMatching(/^file:.*\/videos\/me-2\.mp4$/) });
  expect(await readFile(target.targetAbsPath, 'utf8')).toBe('of the student');
  expect((await readFile(join(folder, 'videos/me-2.mp4'))).toString('latin1', 4, 8)).toBe('ftyp');
  // The video is saved, so the same request starts a new job.
  const { requestId, alreadyBackgrounded } = await host.agentStartAvatarVideo(REQUEST);
  expect([requestId === first.requestId, alreadyBackgrounded]).toEqual([false, false]);
  const jobs = await readdir(join(home, 'data/avatar-jobs'));
  expect(await readFile(join(home, 'data/avatar-jobs', jobs[0] ?? ''), 'utf8')).toContain('"jobs": []');
});

test('saves a video even if the computer has slept for hours', async () => {
  const { state } = await host.agentStartAvatarVideo(REQUEST);
  services.disturb(({ path }) => (path.includes('avatar-video/') ? 'lost' : undefined));
  const target = { targetAbsPath: join(folder, 'me.mp4'), targetRel: 'me.mp4', state };
  await host.agentHandoffAvatarVideo({ key: 'k1', ...target });
  host.dispose();
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 10 * DEFAULT_MAX_AGE_MS);
  host = await startHost();
  await vi.waitFor(() => expect(askedFor(/avatar-video\//)).toBeGreaterThan(2)); // polls fail until the network is back
  services.disturb(() => undefined);
  await vi.waitFor(() => expect(lastNews()?.key).toBe('PREVIEW_OPEN'), { timeout: 5_000 });
  vi.restoreAllMocks();
});

test('reports a video that cannot be downloaded, and finds its job again for the same request', async () => {
  const { requestId, state } = await host.agentStartAvatarVideo(REQUEST);
  services.disturb(({ path }) => (path.startsWith('/videos/') ? 'lost' : undefined));
  const target = { targetAbsPath: join(folder, 'me.mp4'), targetRel: 'me.mp4', state };
  await host.agentHandoffAvatarVideo({ key: 'k1', ...target });
  await vi.waitFor(
    () => expect(lastNews()).toEqual({ key: 'VIDEO_NOT_SAVED', payload: { path: 'me.mp4' } }),
    {
      timeout: 5_000,
    },
  );
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 10 * DEFAULT_MAX_AGE_MS);
  host.dispose();
  host = await startHost();
  const again = await host.agentStartAvatarVideo(REQUEST);
  expect(again).toMatchObject({ requestId, alreadyBackgrounded: false });
  expect(await host.agentPollAvatarVideo({ ...again, dedupeKey: 'k1' })).toMatchObject({
    status: 'completed',
  });
  vi.restoreAllMocks();
});

test('tells the student when a video has failed', async () => {
  await host.agentStartAvatarVideo(REQUEST);
  const target = { targetAbsPath: join(folder, 'me.mp4'), targetRel: 'me.mp4' };
  await host.agentHandoffAvatarVideo({ key: 'k1', state: 'unknown to the platform', ...target });
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 10 * DEFAULT_MAX_AGE_MS);
  const payload = { path: 'me.mp4', hasFailed: true };
  await vi.waitFor(() => expect(lastNews()).toEqual({ key: 'VIDEO_NOT_SAVED', payload }));
  vi.restoreAllMocks();
});

test('takes over a video that was requested before a new sign-in, but no unknown one', async () => {
  const { state } = await host.agentStartAvatarVideo(REQUEST);
  await host.setSession({ token: services.token, projectsBase: join(home, 'sam') });
  const target = { targetAbsPath: join(folder, 'me.mp4'), targetRel: 'me.mp4', state };
  await host.agentHandoffAvatarVideo({ key: 'k1', ...target });
  expect(await host.agentStartAvatarVideo(REQUEST)).toMatchObject({ alreadyBackgrounded: true });
  await expect(host.agentHandoffAvatarVideo({ key: 'k2', ...target })).rejects.toThrow('unknown_avatar_job');
});

test('finds the job of the same request after a restart, until the job is cleared or too old', async () => {
  const { requestId } = await host.agentStartAvatarVideo(REQUEST);
  host.dispose();
  host = await startHost();
  expect(await host.agentStartAvatarVideo(REQUEST)).toMatchObject({ requestId, alreadyBackgrounded: false });
  await host.agentClearAvatarVideo('k1');
  const anew = await host.agentStartAvatarVideo(REQUEST);
  expect(anew.requestId).not.toBe(requestId);
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + DEFAULT_MAX_AGE_MS + 1);
  expect((await host.agentStartAvatarVideo(REQUEST)).requestId).not.toBe(anew.requestId);
  vi.restoreAllMocks();
});
