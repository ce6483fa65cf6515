import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type AccountStore, initAccountStore, sha256 } from '@zolt/agent-runtime/accounts/account-store';
import { accountDirSegment } from '@zolt/agent-runtime/accounts/projects-base';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { migrateLegacyTokenFolders } from './legacy-migration';

const OWN = accountDirSegment('token');
const OTHER = accountDirSegment('somebody else');
let root: string;
let accounts: AccountStore;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'zolt-legacy-'));
  accounts = initAccountStore(join(root, 'data'));
  accounts.rememberAccountId('token', 'ann');
});
afterEach(() => rmSync(root, { recursive: true }));

function write(path: string, content = ''): void {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), content);
}
const project = (folder: string, projectId: string) =>
  write(`${folder}/.zolt/workspace.json`, JSON.stringify({ projectId, slug: 'x' }));
const migrate = (rekey?: (moves: ReadonlyMap<string, string>) => void) =>
  migrateLegacyTokenFolders({
    accountId: 'ann',
    tokenHashes: [sha256('token')],
    ownedSet: new Set(['p1', 'p2']),
    accounts,
    root,
    ...(rekey && { rekey }),
  });

test('moves the account’s projects, and leaves those of other accounts where they are', async () => {
  project(`${OWN}/game`, 'p1');
  write(`${OWN}/default/notes.txt`);
  write(`${OWN}/.DS_Store`);
  write(`${OWN}/.gitignore`, 'diary.txt\n!mine.txt');
  project(`${OTHER}/.dotfiles`, 'p2');
  project(`${OTHER}/.theirs`, 'p3');
  write(`${OTHER}/default/theirs.txt`);
  project('acct-ann/game', 'p4');
  write('acct-ann/.gitignore', 'mine.txt');

  const rekey = vi.fn();
  expect(await migrate(rekey)).toMatchObject({ adopted: 3, segmentsRemoved: [OWN] });
  const moves = [
    [`${OWN}/default`, 'acct-ann/default'],
    [`${OWN}/game`, 'acct-ann/game-2'],
    [`${OTHER}/.dotfiles`, 'acct-ann/.dotfiles'],
  ].map((pair) => pair.map((path) => join(root, path)));
  expect(new Set(rekey.mock.lastCall?.[0])).toEqual(new Set(moves));
  expect(moves.every(([from = '', to = '']) => !existsSync(from) && existsSync(to))).toBe(true);
  expect(readdirSync(join(root, OTHER)).sort()).toEqual(['.theirs', 'default']);
  expect(readFileSync(join(root, 'acct-ann/.zoltignore'), 'utf8')).toBe('mine.txt\ndiary.txt');

  project(`${OTHER}/late`, 'p1');
  expect(await migrate(rekey)).toMatchObject({ adopted: 0 });
  expect(rekey).toHaveBeenLastCalledWith(new Map());
});

test('reports every move, even after a run that was interrupted', async () => {
  project(`${OWN}/a`, 'p1');
  project(`${OWN}/b`, 'p2');
  const breakOff = () => {
    throw new Error('broken off');
  };
  await expect(migrate(breakOff)).rejects.toThrow('broken off');
  const rekey = vi.fn();
  expect(await migrate(rekey)).toMatchObject({ adopted: 0 });
  expect([...(rekey.mock.lastCall?.[0].values() ?? [])].sort()).toEqual(
    ['a', 'b'].map((name) => join(root, 'acct-ann', name)),
  );
});
