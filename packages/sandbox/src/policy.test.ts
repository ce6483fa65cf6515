import { expect, test } from 'vitest';
import { buildSandboxPolicy } from './policy';

test('protects the control folders of a project named with a final slash', () => {
  expect(buildSandboxPolicy({ workspaceRoot: '/home/kim/game/' }).denyWrite).toEqual([
    '/home/kim/game/.zolt',
    '/home/kim/game/.git/hooks',
    '/home/kim/game/.git/config',
  ]);
});

test('hides the user data beside the credentials and drops empty and repeated entries', () => {
  const policy = buildSandboxPolicy({
    workspaceRoot: '/game',
    userDataDir: '/data',
    extraDenyRead: ['', '~/.ssh', '/data', '/more'],
  });
  expect(policy.denyRead.slice(-2)).toEqual(['/data', '/more']);
  expect(policy.denyRead.filter((path) => path === '~/.ssh')).toHaveLength(1);
  expect(buildSandboxPolicy({ workspaceRoot: '/game' }).denyRead).not.toContain('');
});
