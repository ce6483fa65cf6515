/*
 * Checks how a daemon start is planned and attempted, and how the last project folder is
 * remembered, using a temporary folder on the real disk. Each handoff test takes a complete set of
 * options and changes only what it is about.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { handOffToDaemon, planHandoff, readLastWorkspace, rememberWorkspace } from './daemon-handoff';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-handoff-'));
  writeFileSync(join(folder, 'daemon.js'), '');
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * A function, because `folder` has no value until `beforeAll` has run.
 */
const options = () => ({
  execPath: process.execPath,
  daemonScript: join(folder, 'daemon.js'),
  skillsDir: folder,
  userDataDir: folder,
  workspaceRoot: folder,
  token: 't',
  appVersion: '1',
  keepRunning: true,
});

test.each([
  [{ keepRunning: false, token: null }, 'not_wanted'],
  [{ token: null }, 'no_session'],
  [{ workspaceRoot: null, daemonScript: '/gone.js' }, 'no_session'],
  [{ daemonScript: '/gone.js' }, 'missing_daemon'],
])('starts no daemon with %j', (change, reason) => {
  // The rows also fix the order of the checks: without a workspace and without a script, the
  // reason is `no_session`.
  expect(planHandoff({ ...options(), ...change })).toEqual({ started: false, reason });
});

test('reports a program that cannot be started', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const result = handOffToDaemon({ ...options(), execPath: join(folder, 'no-program') });
  expect(result).toEqual({ started: false, reason: 'missing_daemon' });
  // `spawn` reports a missing program in a later `error` event, so the result arrives before the
  // warning.
  await vi.waitFor(() => expect(warn).toHaveBeenCalled());
  warn.mockRestore();
});

test('remembers the last project folder while it exists', () => {
  const project = mkdtempSync(join(folder, 'project-'));
  rememberWorkspace(folder, project);
  expect(readLastWorkspace(folder)).toBe(project);
  rmSync(project, { recursive: true });
  expect(readLastWorkspace(folder)).toBeNull();
  rememberWorkspace(folder, null);
  expect(readLastWorkspace(folder)).toBeNull();
});
