import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  type ContentSyncOptions,
  contentAssetsDir,
  finishContentInstall,
  readInstalledContent,
  satisfiesMinVersion,
  syncContent,
} from './content-channel';

/** Simulates a kill: once `stepsLeft` is 0, each change of the disk throws. */
const disk = vi.hoisted(() => ({ stepsLeft: Number.POSITIVE_INFINITY, heldPath: '' }));
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const untilKilled =
    <Args extends unknown[], Result>(change: (...args: Args) => Result) =>
    (...args: Args) => {
      if (disk.stepsLeft <= 0) throw new Error('killed');
      disk.stepsLeft -= 1;
      return change(...args);
    };
  const { mkdirSync, renameSync, rmSync, writeFileSync } = fs;
  return {
    ...fs,
    mkdirSync: untilKilled(mkdirSync),
    renameSync: untilKilled((from: string, to: string) => {
      if (from === disk.heldPath) throw new Error('EBUSY');
      renameSync(from, to);
    }),
    rmSync: untilKilled(rmSync),
    writeFileSync: untilKilled(writeFileSync),
  };
});

const text = { ko: '글', en: 'Text' };
const axis = { value: 'x', source: 'system_observed' as const };
const bundleOf = (revision: string, minAppVersion = '1.0'): Omit<ContentBundle, 'assets'> => ({
  bundleVersion: 1,
  revision,
  minAppVersion,
  packs: [
    {
      id: 'pack',
      templateId: 'pack',
      title: text,
      tagline: text,
      learns: text,
      estimatedMinutes: 10,
      missions: [
        {
          id: 'one',
          specVersion: 1,
          title: text,
          context: { domain: axis, task: axis, dataset: axis, environment: axis, stakeholder: axis },
          targets: [{ capabilityId: 'evaluation', targetLevel: 1, weight: 'primary' }],
          validators: [{ id: 'made', capabilityId: 'evaluation', type: 'artifact_exists', target: 'a' }],
          scaffold: { maxLevel: 'S2', autonomy: 'A3' },
        },
      ],
    },
  ],
  tables: { VALIDATOR_LABELS: { made: text }, MISSION_LESSONS: { one: '/__zolt/lessons/one.html' } },
});
const OLD_FILES = { 'lessons/one.html': 'Old', 'templates/pack/old.js': '1' };
const NEW_FILES = { 'lessons/one.html': '새 수업', 'templates/pack/.keep': '' };

let services: LocalServices;
let userDataDir: string;
let options: ContentSyncOptions;
beforeEach(async () => {
  services = await startLocalServices();
  userDataDir = mkdtempSync(join(tmpdir(), 'content-'));
  options = { baseUrl: `${services.cloudUrl}/`, appVersion: '1.2.0', userDataDir };
});
afterEach(async () => {
  await services.close();
  rmSync(userDataDir, { recursive: true });
});

/** Returns the text of all files in the folder by relative path. */
function contentsOf(folder: string): Record<string, string> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  const paths = files.map(({ parentPath, name }) => join(parentPath, name));
  return Object.fromEntries(paths.map((path) => [path.slice(folder.length + 1), readFileSync(path, 'utf8')]));
}

it('keeps the old curriculum when the download of the new one is cut off at any byte', async () => {
  services.deliverContent(bundleOf('r1'), OLD_FILES);
  expect(await syncContent(options)).toEqual({ status: 'installed', revision: 'r1' });
  const installed = contentsOf(userDataDir);
  services.deliverContent(bundleOf('r2'), NEW_FILES);

  const answers = new Map<string, Buffer>();
  for (const name of ['latest', 'r2', 'r2-assets']) {
    const url = `${services.cloudUrl}/updates/content/${name}.json`;
    answers.set(url, Buffer.from(await (await fetch(url)).arrayBuffer()));
  }
  for (const [cutUrl, { length }] of answers) {
    for (let end = 0; end < length; end += 1) {
      const fetchImpl = async (url: unknown) =>
        new Response(answers.get(String(url))?.subarray(0, url === cutUrl ? end : undefined));
      expect(await syncContent({ ...options, fetchImpl })).toMatchObject({ status: 'failed' });
    }
  }
  expect(contentsOf(userDataDir)).toEqual(installed);

  expect(await syncContent(options)).toEqual({ status: 'installed', revision: 'r2' });
  expect(readInstalledContent(userDataDir)).toMatchObject({ revision: 'r2', bundle: bundleOf('r2') });
  expect(contentsOf(contentAssetsDir(userDataDir))).toEqual(NEW_FILES);
  expect(Object.keys(contentsOf(userDataDir))).toHaveLength(3);
});

it('leaves either the old or the new curriculum complete after a kill at any step', async () => {
  services.deliverContent(bundleOf('r1'), OLD_FILES);
  await syncContent(options);
  const whole = (revision: string, files: object) => ({ revision, files });
  const found = new Set<string | undefined>();
  for (let steps = 0, isOver = false; !isOver; steps += 1) {
    const killedDir = join(userDataDir, `${steps}`);
    await cp(join(userDataDir, 'content-channel'), join(killedDir, 'content-channel'), { recursive: true });
    services.deliverContent(bundleOf('r2'), NEW_FILES);
    disk.stepsLeft = steps;
    await syncContent({ ...options, userDataDir: killedDir });
    isOver = disk.stepsLeft > 0;
    disk.stepsLeft = Number.POSITIVE_INFINITY;

    finishContentInstall(killedDir);
    const revision = readInstalledContent(killedDir)?.revision;
    const files = contentsOf(contentAssetsDir(killedDir));
    expect([whole('r1', OLD_FILES), whole('r2', NEW_FILES)]).toContainEqual({ revision, files });
    found.add(revision);
  }
  expect(found).toEqual(new Set(['r1', 'r2']));
});

it('keeps the old curriculum while another program locks the new one', async () => {
  services.deliverContent(bundleOf('r1'), OLD_FILES);
  await syncContent(options);
  services.deliverContent(bundleOf('r2'), NEW_FILES);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  disk.heldPath = join(userDataDir, 'content-channel/ready/assets');
  await syncContent(options);
  disk.heldPath = '';
  const found = () => [
    readInstalledContent(userDataDir)?.revision,
    contentsOf(contentAssetsDir(userDataDir)),
  ];
  expect(found()).toEqual(['r1', OLD_FILES]);
  finishContentInstall(userDataDir);
  expect(found()).toEqual(['r2', NEW_FILES]);
  warn.mockRestore();
});

it('downloads no curriculum twice and no assets that it cannot use, and sends no credentials', async () => {
  const asked = () => services.requests.splice(0).map(({ path }) => path.split('/').at(-1));
  services.deliverContent(bundleOf('r1'), { 'lessons/one.html': '' });
  await syncContent(options);
  expect(services.requests[0]?.headers).toMatchObject({ 'x-zolt-app-version': '1.2.0' });
  expect(services.requests.some(({ headers }) => headers.authorization)).toBe(false);
  expect(asked()).toEqual(['latest.json', 'r1.json', 'r1-assets.json']);

  expect(await syncContent(options)).toEqual({ status: 'unchanged', revision: 'r1' });
  expect(asked()).toEqual(['latest.json']);
  services.deliverContent(bundleOf('r2', '1.3'), { 'lessons/one.html': '' });
  expect(await syncContent(options)).toMatchObject({ status: 'skipped', minAppVersion: '1.3' });
  expect(asked()).toEqual(['latest.json', 'r2.json']);
});

it.each([
  ['a missing feed', 'HTTP 404', { reason: 'network', detail: 'HTTP 404' }],
  ['a pointer with a blank revision', { revision: ' ' }, { reason: 'invalid' }],
  ['a revision that contains a path', { revision: 'a/../b' }, { reason: 'invalid' }],
  [
    'a bundle of another revision',
    { revision: 'r2' },
    { reason: 'invalid', detail: expect.stringMatching(/다르다/) },
  ],
])('reports %s', async (_case, pointer, failure) => {
  const fetchImpl = async (url: unknown) => {
    if (typeof pointer === 'string') return new Response('', { status: 404 });
    const isPointer = String(url).endsWith('latest.json');
    const { MISSION_LESSONS, ...tables } = bundleOf('r1').tables ?? {};
    return Response.json(isPointer ? pointer : { ...bundleOf('r1'), tables });
  };
  expect(await syncContent({ ...options, fetchImpl })).toMatchObject({ status: 'failed', ...failure });
});

it('downloads a curriculum only over HTTPS or from this computer, also after a redirect', async () => {
  services.deliverContent(bundleOf('r1'), OLD_FILES);
  const asked: string[] = [];
  const redirectTo = (host: string) => async (url: unknown, init?: RequestInit) => {
    asked.push(String(url));
    const { origin, pathname } = new URL(String(url));
    return origin === 'https://feed.test'
      ? new Response('', { status: 302, headers: { location: host + pathname } })
      : fetch(String(url), init);
  };
  const syncOver = (baseUrl: string, host: string) =>
    syncContent({ ...options, baseUrl, fetchImpl: redirectTo(host) });
  const refused = { reason: 'network', detail: expect.stringContaining('http://school.test') };
  expect(await syncOver('http://school.test', '')).toMatchObject(refused);
  expect(await syncOver('https://feed.test', 'http://school.test')).toMatchObject(refused);
  expect(asked).toEqual(['https://feed.test/updates/content/latest.json']);
  expect(await syncOver('https://feed.test', services.cloudUrl)).toMatchObject({ status: 'installed' });
});

it('stops downloading a curriculum that exceeds the size limit', async () => {
  const chunk = Buffer.alloc(1024 * 1024, ' ');
  let sent = 0;
  const endless = new ReadableStream({
    pull(stream) {
      sent += 1;
      stream.enqueue(chunk);
    },
  });
  const fetchImpl = async (url: unknown) =>
    String(url).endsWith('latest.json') ? Response.json({ revision: 'r1' }) : new Response(endless);
  expect(await syncContent({ ...options, fetchImpl })).toMatchObject({ reason: 'too_large', detail: 'r1' });
  expect(sent).toBeLessThan(12);
});

it.each([
  ['1.2', '1.2.0', true],
  ['1.10.0', '1.9.9', true],
  ['2.0.0-beta', '2.0.0', true],
  ['0.9', '0.11', false],
  ['1', '1.0.1', false],
])('version %s satisfies the minimum %s: %s', (app, min, isEnough) => {
  expect(satisfiesMinVersion(app, min)).toBe(isEnough);
});
