import { execFileSync } from 'node:child_process';
import { closeSync, mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { readIgnoreLines, ZoltIgnorer } from './ignorer';

it.each([
  {
    lines: [],
    ignored: ['src/build/a.txt', '.git/config', 'src/dist', 'config/.env', '.env.local', 'id_rsa.pub'],
  },
  {
    lines: [],
    ignored: ['./a.log', 'a\\b.log', '.DS_Store'],
    kept: ['dist', 'env.txt', 'Keys.txt', '.ds_store'],
  },
  { lines: ['**/foo'], ignored: ['a/foo', 'a/b/foo/c'], kept: ['foo', '', '.'] },
  { lines: ['a/**/b'], ignored: ['a/x/b', 'a/x/y/b'], kept: ['a/b'] },
  { lines: ['src/gen'], ignored: ['src/gen/x.txt', 'lib/src/gen/x.txt'], kept: ['src/general'] },
  { lines: ['/src/gen'], ignored: ['src/gen/x.txt'], kept: ['lib/src/gen/x.txt'] },
  {
    lines: ['*.md', '!README.md', 'old/README.md'],
    ignored: ['docs/a.md', 'old/README.md'],
    kept: ['README.md'],
  },
  { lines: ['!dist/'], ignored: ['build/a'], kept: ['dist/app.txt'] },
  { lines: ['*a*b*.md'], ignored: ['ab.md', 'x/cabab.md.md'], kept: ['ba.md', 'a/b.md'] },
  { lines: ['a/**b*c/**/d'], ignored: ['a/b/xbc/e/d', 'a/bcc/bc/e/d'], kept: ['a/b/c/x/d', 'a/bc/d'] },
  { lines: ['a[bc]?.txt', '# *', ' '], ignored: ['a[bc]1.txt'], kept: ['ab1.txt', 'x'] },
])('$lines ignores $ignored and keeps $kept', ({ lines, ignored, kept = [] }) => {
  const ignorer = new ZoltIgnorer(lines);
  expect(ignored.filter((path) => !ignorer.isIgnored(path))).toEqual([]);
  expect(kept.filter((path) => ignorer.isIgnored(path))).toEqual([]);
});

it('matches a pattern with many stars quickly', () => {
  const start = process.cpuUsage(); // CPU time, because a busy machine takes longer for the same work
  expect(new ZoltIgnorer(['*a*a*a*a*a*b']).isIgnored('a'.repeat(100))).toBe(false);
  expect(process.cpuUsage(start).user).toBeLessThan(1_000_000);
});

it('distinguishes folders from files, and prefers ".zoltignore" to ".gitignore"', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zolt-ignore-'));
  writeFileSync(join(folder, '.gitignore'), 'secret\r\n  !dist/ \r\n');
  const withGit = await ZoltIgnorer.fromWorkspace(folder);
  writeFileSync(join(folder, '.zoltignore'), '# nothing');
  const withOwn = await ZoltIgnorer.fromWorkspace(folder);
  rmSync(folder, { recursive: true });
  expect([withGit.isIgnored('secret'), withGit.isIgnored('dist', true), withGit.hasNegation]).toEqual([
    true,
    false,
    true,
  ]);
  expect([withOwn.isIgnored('secret'), withOwn.isIgnored('dist', true), withOwn.hasNegation]).toEqual([
    false,
    true,
    false,
  ]);
});

it.skipIf(process.platform === 'win32')('does not wait for a pipe in place of an ignore file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zolt-ignore-'));
  const pipe = join(folder, '.gitignore');
  execFileSync('mkfifo', [pipe]);
  setTimeout(closeSync, 200, openSync(pipe, 'r+')); // ends a read that waits for the pipe, so that the test can fail
  expect(await readIgnoreLines(folder)).toEqual([]);
  rmSync(folder, { recursive: true });
});
