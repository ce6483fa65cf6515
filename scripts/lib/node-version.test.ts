import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { findVersionProblem } from './node-version.mjs';

test.each([
  [
    'linux',
    ['20.19.0', '20.20.2', '22.12.0', '23.4.0', '24.0.0'],
    ['18.20.8', '20.18.3', '21.7.3', '22.11.0'],
  ],
  ['win32', ['20.19.0', '22.24.0', '24.15.0', '26.0.0'], ['20.18.3', '22.11.0', '23.4.0', '24.14.1']],
])('on %s, accepts only the supported versions of Node', (platform, good, bad) => {
  const isGood = (version: string) => !findVersionProblem(version, platform, '^20.19 || >=22.12');
  expect([...good, ...bad].filter(isGood)).toEqual(good);
});

test('the README names the same minimum version of Node as the error message', () => {
  const read = (file: string) => readFileSync(new URL(`../../${file}`, import.meta.url), 'utf8');
  const { engines } = JSON.parse(read('package.json'));
  for (const platform of ['linux', 'win32']) {
    const [needed] = /Node .* or newer/.exec(findVersionProblem('0.0.0', platform, engines.node) ?? '') ?? [];
    expect(read('README.md')).toContain(needed);
  }
});
