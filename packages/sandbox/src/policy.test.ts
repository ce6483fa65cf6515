/*
 * Checks which paths `buildSandboxPolicy` protects from writing and reading, and how it cleans its
 * lists.
 */
import { expect, test } from 'vitest';
import { buildSandboxPolicy } from './policy';

test('protects `.zolt` and git settings, even if the project path ends with a slash', () => {
  expect(buildSandboxPolicy({ workspaceRoot: '/home/kim/game/' }).denyWrite).toEqual([
    '/home/kim/game/.zolt',
    '/home/kim/game/.git/hooks',
    '/home/kim/game/.git/config',
  ]);
});

test('denies reading the app’s data and credentials, without empty or repeated entries', () => {
  const policy = buildSandboxPolicy({
    workspaceRoot: '/game',
    userDataDir: '/data',
    extraDenyRead: ['', '~/.ssh', '/data', '/more'],
  });
  // The repeated `~/.ssh` keeps its earlier place among the credentials, so `/data` and `/more`
  // come last.
  expect(policy.denyRead.slice(-2)).toEqual(['/data', '/more']);
  expect(policy.denyRead.filter((path) => path === '~/.ssh')).toHaveLength(1);
  // Without `userDataDir`, an empty default must be filtered out.
  expect(buildSandboxPolicy({ workspaceRoot: '/game' }).denyRead).not.toContain('');
});
