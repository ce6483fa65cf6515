import { execFileSync, spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { setRunnerPlatform } from '@zolt/runner-core/platform/index';
import { installNodeRunnerPlatform, nodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { bundleScript } from '../../testing/bundle-script';
import {
  executeWorkspaceApplyPatch,
  executeWorkspaceEdit,
  executeWorkspaceWrite,
  MAX_WRITE_BYTES,
} from './workspace-write-tools';

let base: string;
let root: string;

beforeEach(async () => {
  installNodeRunnerPlatform();
  base = await mkdtemp(join(tmpdir(), 'workspace-write-'));
  root = join(base, 'project');
  await mkdir(root);
});
afterEach(() => rm(base, { recursive: true }));

const put = (name: string, data: string | Uint8Array) => writeFile(join(root, name), data);
const read = (name: string) => readFile(join(root, name), 'utf8');
const write = (file_path: string, content: string) => executeWorkspaceWrite({ file_path, content }, root);
const edit = (old_string: string, new_string: string, replace_all?: boolean) =>
  executeWorkspaceEdit({ file_path: 'f.txt', old_string, new_string, replace_all }, root);
const patch = (...operations: object[]) => executeWorkspaceApplyPatch('call_1', { operations }, root);
const text = (value: string) => [{ type: 'text', text: value }];
const error = (message: unknown) => [{ type: 'error', message }];

const LEADS_OUT = 'path resolves outside the workspace through a symbolic link.';
const denied = (path: string) =>
  `path '${path}' is blocked by the workspace policy (denied file or directory).`;

test('writes nothing to a denied path, or through a link to one or out of the project', async () => {
  await mkdir(join(root, '.zolt'));
  await put('.env', 'KEY=1');
  await put('a.txt', 'a');
  await symlink(base, join(root, 'outside'));
  await symlink('.zolt', join(root, 'settings'));
  await symlink('.env', join(root, 'notes.txt'));
  const cases = [
    ['.env', denied('.env'), ''],
    ['outside/x.txt', LEADS_OUT, 'outside/x.txt: '],
    ['settings/x.txt', denied('.zolt/x.txt'), 'settings/x.txt: '],
    ['notes.txt', denied('.env'), 'notes.txt: '],
  ] as const;
  for (const [path, reason, prefix] of cases) {
    expect(await write(path, 'x')).toEqual(error(reason));
    const call = { file_path: path, old_string: 'KEY', new_string: 'x' };
    expect(await executeWorkspaceEdit(call, root)).toEqual(error(reason));
    expect(await patch({ type: 'delete', path: 'a.txt' }, { type: 'create', path, content: 'x' })).toEqual(
      error(prefix + reason),
    );
  }
  expect([await read('.env'), await read('a.txt')]).toEqual(['KEY=1', 'a']);
  expect([...(await readdir(base)), ...(await readdir(join(root, '.zolt')))]).toEqual(['project']);
});

test('writes no file that could make git start a program', async () => {
  await mkdir(join(root, 'parts/hooks'), { recursive: true });
  await put('parts/HEAD', 'ref: refs/heads/main');
  await symlink('parts/hooks', join(root, 'notes'));
  for (const path of ['Head', 'parts/config', 'parts/HOOKS/pre-commit', 'notes/pre-commit']) {
    const refusal = error(expect.stringMatching(`^path '${path}' is blocked: git takes a folder with`));
    expect(await write(path, 'x')).toEqual(refusal);
    expect(await patch({ type: 'create', path, content: 'x' })).toEqual(refusal);
  }
  for (const path of ['cat/head/eyes.js', 'src/hooks/use-game.js', 'config']) {
    expect(await write(path, 'x'), path).toMatchObject([{ type: 'text' }]);
  }
});

test('refuses a named pipe instead of waiting for it', async () => {
  execFileSync('mkfifo', [join(root, 'f.txt')]);
  expect(await edit('a', 'b')).toEqual(error("Failed to read 'f.txt': it is not a regular file"));
  const hunks = [{ oldStartLine: 1, oldLineCount: 1, newLines: ['b'] }];
  expect(await patch({ type: 'patch_hunks', path: 'f.txt', hunks })).toMatchObject([{ type: 'error' }]);
  expect(await write('f.txt', 'b')).toMatchObject([{ type: 'error' }]);
});

test.skipIf(process.platform === 'win32')(
  'keeps the old file when the disk is full in the middle of a write',
  async () => {
    const script = join(base, 'tool.mjs');
    const contents = `
      import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
      import * as tools from './workspace-write-tools';
      installNodeRunnerPlatform();
      const [root, name, input] = process.argv.slice(2);
      const call = [JSON.parse(input), root];
      if (name === 'executeWorkspaceApplyPatch') call.unshift('call_1');
      console.log(JSON.stringify(await tools[name](...call)));`;
    await bundleScript(contents, import.meta.dirname, script);

    const long = 'x'.repeat(110_000);
    const calls = [
      ['executeWorkspaceWrite', { file_path: 'f.txt', content: long }],
      ['executeWorkspaceEdit', { file_path: 'f.txt', old_string: 'old', new_string: long }],
      ['executeWorkspaceApplyPatch', { operations: [{ type: 'replace', path: 'f.txt', content: long }] }],
    ] as const;
    await put('f.txt', 'old');
    for (const [name, input] of calls) {
      // `ulimit` allows files of at most 100 blocks, so each write fails halfway.
      const limited = ['-c', 'ulimit -f 100; exec "$@"', 'sh', process.execPath, script];
      const args = [...limited, root, name, JSON.stringify(input)];
      const { stdout } = spawnSync('sh', args, { encoding: 'utf8' });
      expect(JSON.parse(stdout), name).toEqual(error(expect.stringContaining('EFBIG')));
      expect(await read('f.txt'), name).toBe('old');
    }
    expect(await readdir(root)).toEqual(['f.txt']);
  },
);

describe('writing', () => {
  test('makes missing folders and replaces the whole file', async () => {
    expect(await write('a/b.txt', '안녕\r\n')).toEqual(text("Wrote 8 bytes (2 lines) to 'a/b.txt'."));
    expect(await read('a/b.txt')).toBe('안녕\r\n');
    expect(await write('./a/b.txt', '')).toEqual(text("Wrote 0 bytes (1 lines) to 'a/b.txt'."));
    expect(await read('a/b.txt')).toBe('');
    expect(await write('a/b.txt/c.txt', '')).toEqual(
      error(expect.stringMatching("^Failed to write 'a/b.txt/c.txt': E")),
    );
  });

  test('limits the size in bytes, not in characters', async () => {
    expect(await write('most.txt', 'x'.repeat(MAX_WRITE_BYTES))).toMatchObject([{ type: 'text' }]);
    expect(await write('more.txt', '가'.repeat(200_000))).toEqual(
      error('Refusing write: content is 600000 bytes, max 524288.'),
    );
    expect(await readdir(root)).toEqual(['most.txt']);
  });
});

describe('editing', () => {
  const several =
    "old_string matches multiple locations in 'f.txt'. Either widen old_string to a unique match or pass replace_all: true.";
  const missing =
    "old_string was not found in 'f.txt'. Re-read the file with workspace_read_file and try again with the exact text.";

  test.each<[string, Parameters<typeof edit>, string, object[]]>([
    ['\uFEFFa\r\nb', ['a', '$&'], '\uFEFF$&\r\nb', text("Applied 1 replacement in 'f.txt'.")],
    ['a\r\nb\r\nc', ['a\nb', 'x\ny\nz'], 'x\r\ny\r\nz\r\nc', text("Applied 1 replacement in 'f.txt'.")],
    ['a\r\nb', ['\nb', '\nc'], 'a\r\nc', text("Applied 1 replacement in 'f.txt'.")],
    ['aaaa', ['aa', 'b', true], 'bb', text("Applied 2 replacements in 'f.txt'.")],
    ['aaa', ['aa', 'b'], 'aaa', error(several)],
    ['a', ['b', 'c', true], 'a', error(missing)],
    ['a', ['b', 'b'], 'a', error('old_string and new_string are identical; nothing to do.')],
  ])('the text %j, edited with %j, becomes %j', async (before, change, after, result) => {
    await put('f.txt', before);
    expect(await edit(...change)).toEqual(result);
    expect(await read('f.txt')).toBe(after);
  });

  test('leaves a file in another encoding as it is', async () => {
    const failure = error(expect.stringMatching("^Failed to read 'f.txt': ."));
    expect(await edit('a', 'a')).toEqual(failure);
    const bytes = Buffer.from([0xbe, 0xc8, 0x61]); // Korean in EUC-KR
    await put('f.txt', bytes);
    expect(await edit('a', 'b')).toEqual(failure);
    expect(await readFile(join(root, 'f.txt'))).toEqual(bytes);
  });
});

describe('patching', () => {
  const hunk = (oldStartLine: number, ...newLines: string[]) => ({ oldStartLine, oldLineCount: 1, newLines });

  test('applies operations on whole files before changes of line ranges', async () => {
    expect(
      await patch(
        { type: 'patch_hunks', path: 'new.txt', hunks: [hunk(2, 'two')] },
        { type: 'create', path: 'new.txt', content: '1\n2\n' },
        { type: 'delete', path: 'never-there.txt' },
      ),
    ).toEqual(text('Applied 2 operation(s) to: new.txt, never-there.txt\nnew.txt: applied 1/1 hunk(s)'));
    expect(await read('new.txt')).toBe('1\ntwo\n');
  });

  test('finds a file whose Korean name is stored decomposed, as on macOS', async () => {
    const names = ['고양이.txt', '강아지.txt'] as const;
    for (const name of names) await put(name.normalize('NFD'), '1\n');
    await patch({ type: 'delete', path: names[0] }, { type: 'replace', path: names[1], content: '2\n' });
    await patch({ type: 'patch_hunks', path: names[1], hunks: [hunk(1, 'two')] });
    expect(await readdir(root)).toEqual([names[1].normalize('NFD')]);
    expect(await read(names[1].normalize('NFD'))).toBe('two\n');
  });

  test('keeps a file when only the letter case of its name changes', async () => {
    const { fs } = nodeRunnerPlatform;
    /** Finds a file in any letter case, as most file systems of Windows and macOS do. */
    const find = (path: string) => {
      const isMeant = (name: string) => name.toLowerCase() === basename(path).toLowerCase();
      return join(dirname(path), readdirSync(dirname(path)).find(isMeant) ?? basename(path));
    };
    const filesOf: typeof fs.filesOf = (...folder) => {
      const files = fs.filesOf(...folder);
      return { ...files, replace: (path, data) => files.replace(find(path), data) };
    };
    const realpath = (path: string) => fs.realpath(find(path));
    setRunnerPlatform({ ...nodeRunnerPlatform, fs: { ...fs, filesOf, realpath } });

    await put('Game.js', 'old');
    await patch({ type: 'create', path: 'game.js', content: 'new' }, { type: 'delete', path: 'Game.js' });
    expect(await read('game.js')).toBe('new');
  });

  test('reports each failure, and applies the other operations', async () => {
    await put('f.txt', '1\n2\n');
    await put('g.txt', '1\n');
    const result = await patch(
      { type: 'create', path: 'first.txt', content: '' },
      { type: 'create', path: 'f.txt/x.txt', content: '' },
      { type: 'patch_hunks', path: 'f.txt', hunks: [hunk(1, 'one'), hunk(9, 'nine')] },
      { type: 'patch_hunks', path: 'g.txt', hunks: [hunk(1, 'one')], baseHash: 'old' },
      { type: 'patch_hunks', path: 'g.txt' },
    );
    expect(result).toEqual(error(expect.stringMatching(/^Patch apply failed: E.+\n/)));
    expect(result[0]?.type === 'error' && result[0].message.split('\n').slice(1)).toEqual([
      'f.txt: applied 1/2 hunk(s) (1 conflicted)',
      'g.txt: applied 0/1 hunk(s) (1 conflicted, baseHash mismatch — re-read the file and retry)',
      'Hunk patch failed for g.txt: Patch operation has no hunks: g.txt',
    ]);
    expect([await read('first.txt'), await read('f.txt'), await read('g.txt')]).toEqual([
      '',
      'one\n2\n',
      '1\n',
    ]);
  });
});
