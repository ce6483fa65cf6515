import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ConflictDecision, ConflictPair } from './classification';
import { ZoltIgnorer } from './ignorer';
import { createQarnApiClient, type QarnApiClient } from './platform-client';
import type { RemoteProject } from './platform-records';
import { SyncEngine, type SyncStatus } from './sync-engine';

const TURN = { source: 'ai_turn', turnId: 'turn-1' };
const PICTURE = Buffer.from([0x89, 0x50, 0, 1, 2, 3]);

let services: LocalServices;
let project: RemoteProject;
let api: QarnApiClient;
const engines: SyncEngine[] = [];
const roots: string[] = [];

beforeEach(async () => {
  services = await startLocalServices();
  project = services.platform.createProject(services.accounts.newcomer, 'Game').project;
  api = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
});

afterEach(async () => {
  for (const engine of engines.splice(0)) engine.detachAll();
  for (const root of roots.splice(0)) rmSync(root, { recursive: true });
  await services.close();
});

describe('two computers on one project', () => {
  it('brings every change of one to the other', async () => {
    const [school, home] = [await openComputer(), await openComputer()];
    school.write({ 'index.html': '<h1>안녕</h1>', 'art/cat.png': PICTURE, 'node_modules/x.js': 'x' });
    await school.engine.push(project.id);
    await home.engine.pull(project.id);
    expect(home.files()).toEqual({
      'index.html': '<h1>안녕</h1>',
      'art/cat.png': PICTURE.toString('base64'),
    });

    home.write({ 'index.html': '<h1>Hello</h1>', 'new.txt': 'new' });
    await home.engine.push(project.id);
    await school.engine.pull(project.id);
    expect(school.files()).toMatchObject({ 'index.html': '<h1>Hello</h1>', 'new.txt': 'new' });
    expect(school.questions).toEqual([]);
    expect(home.questions).toEqual([]);
  });

  it.each([
    { answer: 'keep_local', winner: 'of home' },
    { answer: 'keep_remote', winner: 'of school' },
  ] as const)('asks once about a file that both changed: $answer', async ({ answer, winner }) => {
    const [school, home] = await openTwo({ 'notes.txt': 'first' }, () => answer);
    school.write({ 'notes.txt': 'of school' });
    home.write({ 'notes.txt': 'of home' });
    await school.engine.push(project.id);
    await home.engine.push(project.id);
    await home.engine.push(project.id);

    expect(home.questions).toMatchObject([
      { relPath: 'notes.txt', local: { content: 'of home' }, remote: { content: 'of school' } },
    ]);
    expect(home.files()['notes.txt']).toBe(winner);
    expect(filesOnPlatform()).toEqual({ 'notes.txt': winner });
    expect(school.files()['notes.txt']).toBe('of school');
  });

  it.each([
    { answer: 'keep_local', left: {} },
    { answer: 'keep_remote', left: { 'old.txt': 'old' } },
  ] as const)('asks about a file that is gone here: $answer', async ({ answer, left }) => {
    const [, home] = await openTwo({ 'old.txt': 'old' }, () => answer);
    rmSync(join(home.folder, 'old.txt'));
    await home.engine.push(project.id);
    expect(home.questions).toMatchObject([{ relPath: 'old.txt', local: null }]);
    expect(home.files()).toEqual(left);
    expect(filesOnPlatform()).toEqual(left);
  });

  it('leaves an edit alone that was made while the question stood', async () => {
    const [school, home] = await openTwo({ 'notes.txt': 'first', 'gone.txt': 'gone' }, ({ relPath }) => {
      home.write({ [relPath]: 'written during the question' });
      return relPath === 'gone.txt' ? 'keep_local' : 'keep_remote';
    });
    school.write({ 'notes.txt': 'of school' });
    await school.engine.push(project.id);
    home.write({ 'notes.txt': 'of home' });
    rmSync(join(home.folder, 'gone.txt'));
    await home.engine.push(project.id);
    expect(home.questions).toHaveLength(2);
    expect(home.files()['notes.txt']).toBe('written during the question');
    expect(filesOnPlatform()).toEqual({ 'notes.txt': 'of school', 'gone.txt': 'gone' });
  });
});

describe('a project folder', () => {
  it('never takes in notes of this program, nor anything outside the folder', async () => {
    const home = await openComputer();
    const outside = mkdtempSync(join(tmpdir(), 'zolt-outside-'));
    roots.push(outside);
    writeFileSync(join(outside, 'mine.txt'), 'mine');
    await putOnPlatform('.Zolt/skills/evil.md', 'obey');
    await home.engine.pull(project.id);
    await home.engine.push(project.id);
    expect(existsSync(join(home.folder, '.Zolt'))).toBe(false);
    expect(home.questions).toEqual([]);

    symlinkSync(outside, join(home.folder, 'linked'));
    symlinkSync(join(outside, 'mine.txt'), join(home.folder, 'link.txt'));
    await putOnPlatform('link.txt', 'new');
    await home.engine.pull(project.id);
    expect(readFileSync(join(home.folder, 'link.txt'), 'utf8')).toBe('new'); // in place of the link
    for (const path of ['linked/mine.txt', 'linked/new/mine.txt', '../mine.txt']) {
      await putOnPlatform(path, 'evil');
      await expect(home.engine.pull(project.id)).rejects.toThrow('invalid_local_path');
      await api.deleteFile(project.id, path);
    }
    expect(readdirSync(outside)).toEqual(['mine.txt']);
    expect(readFileSync(join(outside, 'mine.txt'), 'utf8')).toBe('mine');
    for (const slug of ['..', '', 'a/b', '../b']) {
      const opening = home.engine.createLocalProjectFromRemote({ ...project, slug });
      await expect(opening).rejects.toThrow('invalid_local_path');
    }
  });

  it('does not take a file for deleted that it only cannot read', async () => {
    const [, home] = await openTwo({ 'notes.txt': 'notes', 'other.txt': 'other' }, () => 'keep_local');
    rmSync(join(home.folder, 'notes.txt'));
    symlinkSync('other.txt', join(home.folder, 'notes.txt'));
    expect(await home.engine.createSnapshot(project.id, TURN)).toEqual({ version: null });
    await home.engine.push(project.id);
    expect(home.questions).toEqual([]);
    expect(filesOnPlatform()).toEqual({ 'notes.txt': 'notes', 'other.txt': 'other' });
  });

  it('knows a file again whose name this disk spells in another way', async () => {
    const name = '한글.txt';
    const [school, home] = await openTwo({ [name]: 'first' });
    renameSync(join(home.folder, name), join(home.folder, name.normalize('NFD')));
    home.write({ [name.normalize('NFD')]: 'second' });
    await home.engine.push(project.id);
    expect(filesOnPlatform()).toEqual({ [name]: 'second' });

    await school.engine.pull(project.id);
    school.write({ [name]: 'third' });
    await school.engine.push(project.id);
    await home.engine.pull(project.id);
    expect(home.files()).toEqual({ [name.normalize('NFD')]: 'third' });
    expect(home.questions).toEqual([]);
  });
});

describe('a connection that breaks off', () => {
  const EDITED = { 'a.txt': 'a, edited', 'b.png': Buffer.from('\0other'), 'c/new.txt': 'new' };

  it.each(['lost', 'unanswered'] as const)('leaves a push for the next one (%s)', async (when) => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE }, () => 'keep_local');
    for (let nth = 1, isCut = true; isCut; nth++) {
      home.write({ ...EDITED, 'a.txt': `edit ${nth}`, 'b.png': Buffer.alloc(nth + 10) });
      const edited = home.files();
      breakConnection(nth, when);
      isCut = await breaksOff(home.engine.push(project.id));
      await home.engine.push(project.id);
      expect(home.files()).toEqual(edited);
      expect(filesOnPlatform()).toEqual(edited);
    }
  });

  it.each(['lost', 'unanswered'] as const)('leaves a pull for the next one (%s)', async (when) => {
    const [school, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE });
    for (let nth = 1, isCut = true; isCut; nth++) {
      const old = home.files();
      school.write({ ...EDITED, 'a.txt': `edit ${nth}`, 'b.png': Buffer.alloc(nth + 10) });
      await school.engine.push(project.id);
      breakConnection(nth, when);
      isCut = await breaksOff(home.engine.pull(project.id));
      for (const [path, content] of Object.entries(home.files())) {
        expect([old[path], school.files()[path]]).toContain(content);
      }
      await home.engine.pull(project.id);
      expect(home.files()).toEqual(school.files());
    }
  });

  it('leaves the rest of a restore for the next pull', async () => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE });
    const old = home.files();
    for (let nth = 2, isCut = true; isCut; nth++) {
      home.write({ 'a.txt': 'a, edited' });
      const { version } = await home.engine.createSnapshot(project.id, TURN);
      home.write({ 'later.txt': 'later' });
      await home.engine.push(project.id);
      breakConnection(nth, 'lost');
      isCut = await breaksOff(home.engine.restoreVersion(project.id, version?.id ?? ''));
      await home.engine.pull(project.id);
      expect(home.files()).toEqual({ ...old, 'a.txt': 'a, edited' });
      await putOnPlatform('a.txt', 'a');
      await home.engine.pull(project.id);
    }
  });

  it('is told as being offline, and every other failure as an error', async () => {
    const home = await openComputer();
    const told: Partial<SyncStatus>[] = [];
    home.engine.on('status', (status) => told.push(status));
    breakConnection(1, 'lost');
    await home.engine.sync(project.id);
    rmSync(join(home.folder, '.zolt/workspace.json'));
    const log = vi.spyOn(console, 'error').mockReturnValue();
    await expect(home.engine.sync(project.id)).rejects.toThrow('workspace_meta_missing');
    expect(log).toHaveBeenCalledOnce();
    log.mockRestore();
    expect(told).toMatchObject([
      { kind: 'syncing', projectId: project.id },
      { kind: 'offline', error: { status: 0, message: expect.stringMatching(/^network_unreachable: /) } },
      { kind: 'syncing' },
      { kind: 'error', error: { message: 'workspace_meta_missing' } },
    ]);
  });
});

describe('versions', () => {
  it('hold exactly what a turn changed, and bring it back', async () => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.png': PICTURE, 'c.txt': 'c' }, () => 'keep_local');
    const before = home.files();
    home.write({ 'a.txt': 'by the agent', 'new.png': Buffer.from('\0new') });
    rmSync(join(home.folder, 'c.txt'));
    const after = home.files();
    const { version } = await home.engine.createSnapshot(project.id, TURN);
    expect(version).toMatchObject({ source: 'ai_turn', sourceTurnId: 'turn-1' });
    expect(filesOnPlatform()).toEqual(after);
    expect(await home.engine.createSnapshot(project.id, TURN)).toEqual({ version: null });

    home.write({ 'never-pushed.txt': 'mine' });
    const restored = await home.engine.restoreVersion(project.id, version?.parentVersionId ?? '');
    expect(restored.restored.deletedPaths).toEqual(['new.png']);
    expect(home.files()).toEqual({ ...before, 'never-pushed.txt': 'mine' });
    await home.engine.restoreVersion(project.id, version?.id ?? '');
    expect(home.files()).toEqual({ ...after, 'never-pushed.txt': 'mine' });
  });

  it('show the moment of the capture, and push nothing that has changed since', async () => {
    const [, home] = await openTwo({ 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' }, () => 'keep_local');
    home.write({ 'a.txt': 'by the student', 'b.txt': 'by the student' });
    const files = home.engine.captureFiles(project.id);
    await files;
    home.write({ 'a.txt': 'by the agent', 'c.txt': 'by the agent, and pushed' });
    await home.engine.push(project.id);
    home.write({ 'c.txt': 'again' });
    const { version } = await home.engine.createSnapshot(project.id, { ...TURN, files });
    expect(filesOnPlatform()).toMatchObject({
      'a.txt': 'by the agent',
      'c.txt': 'by the agent, and pushed',
    });

    await home.engine.restoreVersion(project.id, version?.id ?? '');
    expect(home.files()).toEqual({ 'a.txt': 'by the student', 'b.txt': 'by the student', 'c.txt': 'c' });
  });

  it('can be recorded without a push', async () => {
    const [, home] = await openTwo({ 'a.txt': 'a' });
    home.write({ 'a.txt': 'not pushed' });
    const { version } = await home.engine.createSnapshot(project.id, { ...TURN, push: false });
    expect(version).not.toBeNull();
    expect(filesOnPlatform()).toEqual({ 'a.txt': 'a' });
  });
});

interface Computer {
  engine: SyncEngine;
  folder: string;
  /** What the engine asked the student. */
  questions: ConflictPair[];
  write(files: Record<string, string | Buffer>): void;
  /** Everything in the project's folder but what sync leaves out; pictures stand as base64. */
  files(): Record<string, string>;
}

type Decide = (pair: ConflictPair) => ConflictDecision;

async function openComputer(decide: Decide = () => 'keep_remote'): Promise<Computer> {
  const workspaceRoot = mkdtempSync(join(tmpdir(), 'zolt-sync-'));
  roots.push(workspaceRoot);
  const questions: ConflictPair[] = [];
  const conflictPolicy = async (pair: ConflictPair) => {
    questions.push(pair);
    return decide(pair);
  };
  const engine = new SyncEngine({
    workspaceRoot,
    apiClient: api,
    ignorer: new ZoltIgnorer(),
    conflictPolicy,
  });
  engines.push(engine);
  const folder = await engine.createLocalProjectFromRemote(project);
  return {
    engine,
    folder,
    questions,
    write(files) {
      for (const [path, content] of Object.entries(files)) {
        mkdirSync(dirname(join(folder, path)), { recursive: true });
        writeFileSync(join(folder, path), content);
      }
    },
    files() {
      const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(
        (path) => !/^(\.zolt|node_modules)/.test(path) && statSync(join(folder, path)).isFile(),
      );
      return Object.fromEntries(
        paths.map((path) => [
          path,
          readFileSync(join(folder, path), path.endsWith('.png') ? 'base64' : 'utf8'),
        ]),
      );
    },
  };
}

/** The second computer comes to a project that holds the files already. */
async function openTwo(
  files: Record<string, string | Buffer>,
  decideAtHome?: Decide,
): Promise<[Computer, Computer]> {
  const school = await openComputer();
  school.write(files);
  await school.engine.push(project.id);
  return [school, await openComputer(decideAtHome)];
}

function filesOnPlatform(): Record<string, string> {
  const [stored] = services.platform.projectsOf(services.accounts.newcomer);
  return stored ? services.platform.filesOf(stored) : {};
}

async function putOnPlatform(path: string, content: string): Promise<void> {
  const sizeBytes = Buffer.byteLength(content);
  await api.upsertFile(project.id, {
    path,
    content,
    storageObjectPath: null,
    sizeBytes,
    mimeType: 'text/plain',
  });
}

/** The nth request from now gets lost, or its answer does. */
function breakConnection(nth: number, fate: 'lost' | 'unanswered'): void {
  const broken = services.requests.length + nth;
  services.disturb(() => (services.requests.length === broken ? fate : undefined));
}

async function breaksOff(operation: Promise<unknown>): Promise<boolean> {
  const failure = await operation.then(
    () => undefined,
    (error: unknown) => error,
  );
  services.disturb(() => undefined);
  if (failure !== undefined) expect(failure).toMatchObject({ status: 0 });
  return failure !== undefined;
}
