import { existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { sha256 } from '@zolt/agent-runtime/accounts/account-store';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { gcStrandedCaches, reconcileLocalCaches } from './local-cache-gc';

const OLD = '2026-01-01T00:00:00.000Z';
const NEW = '2026-02-01T00:00:00.000Z';
let base: string;
beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'zolt-copies-'));
});
afterEach(() => rmSync(base, { recursive: true }));

interface Copy {
  lastPushedAt?: string;
  lastPulledAt?: string;
  /** Maps file names to contents. `pushed` holds the files as they were at the last push. */
  files?: Record<string, string>;
  pushed?: Record<string, string>;
  editedAt?: string;
}

function copyOf(projectId: string, name: string, { files = {}, pushed = files, ...copy }: Copy): void {
  const { editedAt = OLD, ...meta } = copy;
  const write = (path: string, content: string) => {
    const place = join(base, name, path);
    mkdirSync(dirname(place), { recursive: true });
    writeFileSync(place, content);
    utimesSync(place, new Date(editedAt), new Date(editedAt));
  };
  const entries = Object.entries(pushed).map(([path, content]) => [path, { hash: sha256(content) }]);
  write('.zolt/workspace.json', JSON.stringify({ projectId, slug: name, ...meta }));
  write('.zolt/sync-manifest.json', JSON.stringify({ files: Object.fromEntries(entries) }));
  for (const [path, content] of Object.entries(files)) write(path, content);
}

async function cleanUp() {
  const report = await reconcileLocalCaches({ base, ownedSet: new Set(['p']) });
  const { removed } = await gcStrandedCaches({ report });
  return { removed: removed.map((path) => basename(path)), held: report.unpushedHeld.length };
}

const file = { 'a.txt': 'A' };

test.each<[string, Copy, 'deleted' | 'held' | 'kept']>([
  ['was pushed as it is', { lastPushedAt: OLD, files: file }, 'deleted'],
  ['was pushed with other work', { lastPushedAt: OLD, files: { 'a.txt': 'B' } }, 'held'],
  ['has no files and was never pushed', { lastPulledAt: OLD, pushed: file }, 'deleted'],
  ['was only pulled', { lastPulledAt: OLD, files: file }, 'held'],
  ['was edited since', { lastPushedAt: OLD, files: file, editedAt: '2026-01-02' }, 'held'],
  ['differs without a later time', { lastPushedAt: OLD, files: file, pushed: { 'a.txt': 'B' } }, 'held'],
  ['lacks a file that was pushed', { lastPushedAt: OLD, pushed: file }, 'held'],
  [
    'holds a file that is never pushed',
    { lastPushedAt: OLD, files: { ...file, 'debug.log': '' }, pushed: file },
    'held',
  ],
  ...['skills', 'replaced-skills'].map((folder): [string, Copy, 'held'] => [
    `holds one of the ${folder}`,
    { lastPushedAt: OLD, files: { ...file, [`.zolt/${folder}/maze/SKILL.md`]: '' }, pushed: file },
    'held',
  ]),
  ['is as recent as the other', { lastPushedAt: NEW, files: file }, 'kept'],
])('an older copy that %s', async (_, copy, fate) => {
  copyOf('p', 'current', { lastPushedAt: NEW, files: file });
  copyOf('p', 'older', copy);
  expect(await cleanUp()).toEqual({
    removed: fate === 'deleted' ? ['older'] : [],
    held: fate === 'held' ? 1 : 0,
  });
  expect(existsSync(join(base, 'current', 'a.txt'))).toBe(true);
});

test('keeps copies of other people’s projects', async () => {
  copyOf('theirs', 'one', { lastPushedAt: NEW, files: file });
  copyOf('theirs', 'two', { lastPushedAt: OLD, files: file });
  expect(await cleanUp()).toEqual({ removed: [], held: 0 });
});
