import { mkdir, mkdtemp, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  executeWorkspaceGlob,
  executeWorkspaceListFiles,
  executeWorkspaceReadFile,
  executeWorkspaceSearch,
  MAX_FILE_READ_BYTES,
} from './workspace-read-tools';

type Tool = (input: unknown, root: string) => Promise<ToolContentItem[]>;

let root: string;

beforeEach(async () => {
  installNodeRunnerPlatform();
  root = await mkdtemp(join(tmpdir(), 'zolt-read-'));
});

afterEach(() => rm(root, { recursive: true }));

async function fill(files: Record<string, string>): Promise<void> {
  const write = async ([path, text]: [string, string]) => {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  };
  await Promise.all(Object.entries(files).map(write));
}

async function run(tool: Tool, input: unknown): Promise<string> {
  const items = await tool(input, root);
  expect(items).toHaveLength(1);
  const [item] = items;
  if (item?.type === 'text') return item.text;
  return item?.type === 'error' ? `error: ${item.message}` : '';
}

describe('workspace_list_files', () => {
  it('lists folders before their contents, without denied files and links', async () => {
    await fill({ 'b.txt': '', 'B/x.ts': '', 'a/y.ts': '', '.env': '', 'node_modules/z.js': '', 'c.png': '' });
    await symlink('b.txt', join(root, 'link.txt'));
    expect(await run(executeWorkspaceListFiles, {})).toBe(
      '6 entries under workspace root\na/\na/y.ts\nB/\nB/x.ts\nb.txt\nc.png',
    );
  });

  it('lists an empty workspace, and stops at the depth limit', async () => {
    expect(await run(executeWorkspaceListFiles, {})).toBe('0 entries under workspace root\n');
    await fill({ '1/2/3/4/5/6/7/8.txt': '' });
    expect(await run(executeWorkspaceListFiles, {})).toMatch(/^7 entries .*\n1\/2\/3\/4\/5\/6\/7\/$/s);
  });

  it('notes that the list is cut only if entries are missing, and drops pictures first', async () => {
    await fill({ 'a.txt': '', 'b.txt': '' });
    expect(await run(executeWorkspaceListFiles, { maxResults: 2 })).toMatch(/b\.txt$/);
    expect(await run(executeWorkspaceListFiles, { maxResults: 1 })).toMatch(
      /a\.txt\n\[\.\.\.truncated at 1 entries\]$/,
    );
    await fill({ '1.png': '', '2.png': '' });
    expect(await run(executeWorkspaceListFiles, { maxResults: 3 })).toMatch(
      /\n1\.png\na\.txt\nb\.txt\n\[\.\.\.truncated at 3 entries\]$/,
    );
  });
});

describe('workspace_glob', () => {
  it('lists matching files by time, the newest first', async () => {
    await fill({ 'src/a.js': '', 'src/b.js': '', 'src/lib/c.js': '', 'd.js': '' });
    await utimes(join(root, 'src/a.js'), 100, 100);
    await utimes(join(root, 'src/b.js'), 200, 200);
    expect(await run(executeWorkspaceGlob, { pattern: ' *.js ', path: 'src' })).toBe(
      '2 files matching *.js\nsrc/b.js\nsrc/a.js',
    );
    expect(await run(executeWorkspaceGlob, { pattern: '**/c.*' })).toBe(
      '1 file matching **/c.*\nsrc/lib/c.js',
    );
  });

  it('cuts the list at 1000 matches, and drops pictures first', async () => {
    await fill(Object.fromEntries(Array.from({ length: 1001 }, (_, n) => [`${n + 1000}.txt`, ''])));
    await fill({ '1.png': '' });
    const text = await run(executeWorkspaceGlob, { pattern: '*' });
    expect(text).toMatch(/^1000 files .*\n\[\.\.\.truncated; narrow the pattern to see more\]$/s);
    expect(text).not.toMatch(/2000\.txt|1\.png/);
  });

  it.each([
    [{ pattern: '  ' }, 'error: pattern is required'],
    [{ pattern: '*', path: '../x' }, "error: path '../x' resolves outside the workspace"],
  ])('refuses %j', async (input, message) => {
    expect(await run(executeWorkspaceGlob, input)).toBe(message);
  });
});

describe('workspace_read_file', () => {
  it.each([
    [{}, 'a.txt (lines 1-3 of 3)\n   1: one\n   2: two\n   3: '],
    [{ startLine: 2, endLine: 2 }, 'a.txt (lines 2-2 of 3)\n   2: two'],
    [{ startLine: 50 }, 'a.txt (lines 50-3 of 3)\n'],
  ])('returns numbered lines for the range %j', async (range, text) => {
    await fill({ 'a.txt': 'one\r\ntwo\n' });
    expect(await run(executeWorkspaceReadFile, { path: 'a.txt', ...range })).toBe(text);
  });

  it('cuts a long text', async () => {
    await fill({ 'a.txt': 'x'.repeat(70_000) });
    const text = await run(executeWorkspaceReadFile, { path: 'a.txt' });
    const [header, body, note] = text.split('\n');
    expect([header, body?.length, note]).toEqual([
      'a.txt (lines 1-1 of 1) [truncated]',
      60_000,
      '[...truncated at 60000 chars]',
    ]);
  });

  it('refuses denied, large, binary and missing files, and folders', async () => {
    const big = 'x'.repeat(MAX_FILE_READ_BYTES + 1);
    await fill({ '.env': 'KEY=1', 'src/a.ts': '', 'big.txt': big, 'report.docx': 'PK\0' });
    await symlink('.env', join(root, 'notes.txt'));
    const read = (path: string) => run(executeWorkspaceReadFile, { path });
    expect(await read('notes.txt')).toMatch(/^error: path '\.env' is blocked by the workspace policy/);
    expect(await read('src')).toBe("error: 'src' is not a regular file.");
    expect(await read('big.txt')).toBe("error: 'big.txt' is 262145 bytes; max 262144.");
    expect(await read('report.docx')).toBe("error: 'report.docx' is a binary file.");
    expect(await read('gone.txt')).toMatch(/^error: Cannot read 'gone\.txt': ENOENT/);
  });

  it("recognises a picture's format by its content, and refuses other files with a picture's name", async () => {
    await fill({
      'cat.png': 'GIF89a',
      '404.png': '<h1>Not found</h1>',
      'empty.png': '',
      '.git/cat.png': 'GIF89a',
    });
    expect(await executeWorkspaceReadFile({ path: 'cat.png' }, root)).toEqual([
      { type: 'image', mediaType: 'image/gif', data: btoa('GIF89a'), detail: 'high' },
    ]);
    for (const path of ['404.png', 'empty.png', '.git/cat.png'])
      expect(await run(executeWorkspaceReadFile, { path })).toMatch(/^error: /);
  });
});

describe('workspace_search', () => {
  const search = (input: object) => run(executeWorkspaceSearch, input);

  it.each<[string, object, number[]]>([
    ['a literal', { query: 'A.B' }, [1]],
    ['a literal with its letter case', { query: 'A.B', caseSensitive: true }, []],
    ['an expression', { query: 'a.b', regex: true }, [1, 2]],
    ['a whole word', { query: 'foo', wholeWord: true }, [4]],
    ['whole words of an expression', { query: 'fo|foo', regex: true, wholeWord: true }, [4]],
    ['line ends', { query: 'b$', regex: true }, [1, 2]],
    ['line ends of the whole text', { query: 'b$', regex: true, multiline: true }, [1, 2]],
    ['an expression over lines', { query: '^axb\\nfoobar', regex: true, multiline: true }, [2]],
    ['a literal over lines', { query: 'AXB\nfoo', multiline: true }, [2]],
    ['a literal over lines, line by line', { query: 'axb\nfoo' }, []],
    ['carriage returns', { query: 'b\\r\\n', regex: true, multiline: true }, [1, 2]],
    ['letters of other scripts in either case', { query: 'ΟΔΟΣ' }, [5]],
    ['a Korean word as a whole', { query: '점수', wholeWord: true }, [6]],
    ['a Korean word between boundaries', { query: '\\b점수\\b', regex: true, wholeWord: true }, [6]],
  ])('finds %s', async (_name, input, lines) => {
    await fill({ 'a.txt': 'a.b\r\naxb\r\nfoobar\r\na foo\r\nοδος\n내 점수는' });
    const text = await search(input);
    expect([...text.matchAll(/^a\.txt:(\d+)/gm)].map(([, line]) => Number(line))).toEqual(lines);
  });

  it('shows lines with their context', async () => {
    await fill({ 'src/a.ts': 'one\nhit 1\nhit 2\nfour\nfive', 'b.md': `hit ${'x'.repeat(300)}` });
    expect(
      await search({ query: 'hit', lines_context: 1, lines_before: 0, type: 'TS', globs: ['src/*'] }),
    ).toBe(
      [
        '2 matches across 1 file for /hit/ (globs src/* type TS)',
        'src/a.ts:2: hit 1',
        'src/a.ts-3: hit 2',
        'src/a.ts-4: four',
      ].join('\n'),
    );
    expect(await search({ query: 'hit', type: 'md' })).toBe(
      `1 match across 1 file for /hit/ (type md)\nb.md:1: hit ${'x'.repeat(196)}`,
    );
  });

  it('counts matches or lists files, and skips hidden, unknown and large ones', async () => {
    await fill({
      'a.ts': 'hit\nhit hit\n',
      'b.vue': 'hit',
      '.env': 'hit',
      'dist/c.ts': 'hit',
      'large.txt': `hit${' '.repeat(1024 * 1024)}`,
      Dockerfile: 'hit',
    });
    const count = await search({ query: 'hit', output_mode: 'count' });
    expect(count.split('\n').sort()).toEqual([
      '2 files for /hit/',
      'Dockerfile:1',
      '[not searched, larger than 1 MiB: large.txt]',
      'a.ts:2',
    ]);
    expect(await search({ query: 'hit', output_mode: 'files_with_matches', head_limit: 1 })).toMatch(
      /^1 file for \/hit\/\n(a\.ts|Dockerfile)\n\[not/,
    );
    expect(await search({ query: 'hit', globs: ['!**/*.ts'], output_mode: 'files_with_matches' })).toMatch(
      /^1 file for \/hit\/ \(globs !\*\*\/\*\.ts\)\nDockerfile\n/,
    );
  });

  it('searches tables after all other files, and names the files that are too large', async () => {
    const rows = Object.fromEntries(
      Array.from({ length: 6 }, (_, n) => [`data/${n}.csv`, ' '.repeat(1024 * 1024 + 1)]),
    );
    await fill({ ...rows, 'a.csv': 'hit', 'z/page.md': 'hit' });
    const [, first, second, note] = (await search({ query: 'hit' })).split('\n');
    expect([first, second]).toEqual(['z/page.md:1: hit', 'a.csv:1: hit']);
    expect(note).toMatch(
      /^\[not searched, larger than 1 MiB: (data\/\d\.csv, ){4}data\/\d\.csv and 1 more\]$/,
    );
  });

  it('cuts a long answer', async () => {
    await fill({ 'a.txt': `hit${`\n${'x'.repeat(180)}`.repeat(21)}\n`.repeat(200) });
    const text = await search({ query: 'hit', lines_context: 10 });
    expect(text.length).toBeLessThan(61_000);
    expect(text).toMatch(/\n\[\.\.\.truncated; raise specificity to see more\]$/);
  });

  it('stops at the limit of matches, and notes that the answer is cut', async () => {
    const note = '\n[...truncated; raise specificity to see more]';
    await fill({ 'a.txt': 'hit\n'.repeat(500) });
    expect(await search({ query: 'hit', output_mode: 'count' })).toBe('1 file for /hit/\na.txt:500');
    const text = await search({ query: 'hit', maxResults: 500 });
    expect(text).toMatch(/^200 matches across 1 file /);
    expect(text.endsWith(`a.txt:200: hit${note}`)).toBe(true);
    expect(await search({ query: 'hit', maxResults: 3, head_limit: 1 })).toBe(
      `3 matches across 1 file for /hit/\na.txt:1: hit${note}`,
    );
  });

  it('reports an empty query and an invalid expression', async () => {
    expect(await search({ query: '' })).toBe('error: query is required');
    expect(await search({ query: '(a', regex: true })).toMatch(/^error: Invalid regex: .*missing closing \)/);
  });

  it('stays fast with an expression that causes endless backtracking in other engines', {
    timeout: 10_000,
  }, async () => {
    await fill({ 'a.txt': `${'a'.repeat(60)}!` });
    expect(await search({ query: '(a+)+$', regex: true })).toMatch(/^0 matches /);
  });

  it('skips texts on which the expression would block the app, and fails if there are no others', {
    timeout: 10_000,
  }, async () => {
    await fill({ 'a.txt': 'a'.repeat(1_000_000) });
    for (const multiline of [false, true]) {
      const query = { query: '(x|.){1,1000}\\b\\d', regex: true, multiline };
      expect(await search(query)).toMatch(/^error: The search failed: the expression is too costly /);
    }
    await fill({ 'b.txt': 'x1' });
    expect(await search({ query: '(x|.){1,1000}\\d', regex: true })).toMatch(
      /\nb\.txt:1: x1\n\[\.\.\.truncated/,
    );
  });

  it('stops after the time limit', async () => {
    await fill({ 'a.txt': 'hit\nhit' });
    let now = 0;
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 20_000));
    expect(await search({ query: 'hit' })).toMatch(/\n\[\.\.\.truncated; raise specificity to see more\]$/);
    clock.mockRestore();
  });
});
