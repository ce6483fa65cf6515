/*
 * Checks by example which variable names `scrubEnv` keeps and drops.
 */
import { expect, test } from 'vitest';
import { scrubEnv } from './env';

test('commands inherit all environment variables except secrets', () => {
  // `KEYBOARD_LAYOUT` and `MONKEY_PATCH` contain KEY, but not as the last word of the name.
  const kept = ['PATH', 'HOME', 'KEYBOARD_LAYOUT', 'MONKEY_PATCH', 'NODE_ENV'];
  const secret = [
    'GITHUB_TOKEN',
    'MY_API_KEY',
    'apikey',
    'DB_PASSWORD',
    'my_secret',
    'SIGNING_KEYS',
    'KEY',
    'SSH_AUTH_SOCK',
  ];
  const source = Object.fromEntries([...kept, ...secret].map((name) => [name, 'value']));
  expect(Object.keys(scrubEnv({ ...source, ABSENT: undefined }))).toEqual(kept);
});
