import { expect, it } from 'vitest';
import { minimatchLite } from './patterns';

it.each([
  ['*.js', ['a.js', './a.js', '.a.js'], ['lib/a.js', 'a.JS', 'a.jsx']],
  ['**/*.ts', ['a.ts', 'src/deep/a.ts'], ['a.tsx']],
  ['src/**/*.ts', ['src/a.ts', 'src/x/y/a.ts'], ['a.ts', 'lib/src/a.ts']],
  ['src/**', ['src/a', 'src/x/y'], ['src']],
  ['src/*.{js, ts}', ['src/a.js', 'src/a.ts'], ['src/a.css', 'src/x/a.js']],
  ['{src,test}/{*.ts,Makefile}', ['src/a.ts', 'test/Makefile'], ['lib/a.ts']],
  ['page?.[hc]*', ['page1.html', 'page한.css'], ['page.html', 'page1.js', 'page/.html']],
  ['a+(b)|$1.txt', ['a+(b)|$1.txt'], ['aab', 'aa(b)']],
  ['a\\*', ['a*'], ['ab']],
  ['고양이.*', ['고양이.png'.normalize('NFD')], ['고양.png']],
  ['!**/*.test.ts', [], ['a.test.ts', 'a.ts']],
])('%s matches %j but not %j', (pattern, matching, others) => {
  expect([...matching, ...others].filter((path) => minimatchLite(path, pattern))).toEqual(matching);
});

it('throws for an invalid pattern', () => {
  expect(() => minimatchLite('a', '[a*')).toThrow('missing closing ]');
});

it('stays fast with a pattern that causes endless backtracking in other engines', { timeout: 10_000 }, () => {
  expect(minimatchLite('a'.repeat(60), `${'*a'.repeat(12)}b`)).toBe(false);
});
