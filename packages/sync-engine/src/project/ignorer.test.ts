import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { ZoltIgnorer } from './ignorer';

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
  { lines: ['a[bc]?.txt', '# *', ' '], ignored: ['a[bc]1.txt'], kept: ['ab1.txt', 'x'] },
])('$lines ignores $ignored and keeps $kept', ({ lines, ignored, kept = [] }) => {
  const ignorer = new ZoltIgnorer(lines);
  expect(ignored.filter((path) => !ignorer.isIgnored(path))).toEqual([]);
  expect(kept.filter((path) => ignorer.isIgnored(path))).toEqual([]);
});

it('knows folders by their flag, and reads the first ignore file that there is', async () => {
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
