/*
 * Runs the permission store on a real file in a temporary folder that is new for each test. The
 * tests change permissions through the store, then look at the returned state, at the file, or at
 * a second store on the same folder, which plays the restarted app.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { initPermissionStore, type PermissionStore } from './permission-store';

let folder: string;
let path: string;
let store: PermissionStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-permissions-'));
  // Must be the file name that the store itself uses, since tests read, prepare or block the file
  // through this path.
  path = join(folder, 'zolt-permissions.json');
  store = initPermissionStore(folder);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('keeps permissions after a restart, for their own project only', () => {
  store.applyPermissionsRequest('/game', { action: 'setMode', mode: 'auto' });
  const allow = { action: 'allow', toolName: 'terminal_run', isShellTool: true };
  // The two spaces shrink to one in the stored rule, as `state` shows.
  store.applyPermissionsRequest('/game', { ...allow, input: { command: 'npm  test' } });
  const state = {
    project: '/game',
    mode: 'auto',
    allowRules: [{ toolName: 'terminal_run', command: 'npm test' }],
  };
  // A command with `&&` cannot be remembered. The request is still valid and returns the unchanged
  // state instead of throwing.
  expect(store.applyPermissionsRequest('/game', { ...allow, input: { command: 'ls && rm x' } })).toEqual(
    state,
  );

  // The new store has nothing in memory, so its answers come from the file.
  store = initPermissionStore(folder);
  expect({ project: '/game', ...store.getPermissions('/game') }).toEqual(state);
  expect(store.getPermissions('/other')).toEqual({ mode: 'ask', allowRules: [] });
  store.applyPermissionsRequest('/game', { action: 'clear' });
  // Clearing removes the project's key altogether and leaves no entry with default values.
  expect(readFileSync(path, 'utf8')).toBe('{"version":1,"byProject":{}}');
});

test('does not write the file for a rule that it already has', () => {
  store.addAllowRule('/game', { toolName: 'workspace_edit' });
  const { ino } = statSync(path); // each write creates a new file with another inode
  store.addAllowRule('/game', { toolName: 'workspace_edit' });
  expect(statSync(path).ino).toBe(ino);
  expect(store.getPermissions('/game').allowRules).toHaveLength(1);
});

test('drops only the damaged entries and rules', () => {
  // The first rule survives without its unknown field. The second is dropped, because ignoring its
  // invalid command would widen it to the whole tool.
  const allowRules = [
    { toolName: 'workspace_edit', extra: 1 },
    { toolName: 'terminal_run', command: 1 },
    null,
  ];
  // `/a` has an unknown mode but a usable rule, `/b` is no record at all, and `/c` lacks its
  // rules.
  const byProject = { '/a': { mode: 'always', allowRules }, '/b': 'auto', '/c': { mode: 'auto' } };
  // The store from `beforeEach` reads its file at the first access, so it still sees what is
  // written here.
  writeFileSync(path, JSON.stringify({ version: 1, byProject }));
  expect(store.getPermissions('/a')).toEqual({ mode: 'ask', allowRules: [{ toolName: 'workspace_edit' }] });
  expect(store.getPermissions('/b')).toEqual({ mode: 'ask', allowRules: [] });
  expect(store.getPermissions('/c')).toEqual({ mode: 'auto', allowRules: [] });
});

test('stores nothing without a project', () => {
  const state = { project: '', mode: 'ask', allowRules: [] };
  expect(store.applyPermissionsRequest('', { action: 'setMode', mode: 'auto' })).toEqual(state);
});

test('logs a change that cannot be saved, and applies it until the next start', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // A folder at the path of the file makes writing fail.
  mkdirSync(path);
  store.addAllowRule('/game', { toolName: 'workspace_edit' });
  expect(warn).toHaveBeenCalledWith('[ZOLT] permission persist failed:', expect.any(Error));
  expect(store.getPermissions('/game').allowRules).toHaveLength(1);
  warn.mockRestore();
});

// Each row fails a different check. The third has a known action but an empty tool name.
test.each([
  [null, 'Invalid permissions request.'],
  [{ action: 'setMode', mode: 'always' }, 'Unknown permission mode.'],
  [{ action: 'allow', toolName: '' }, 'Invalid tool name.'],
  [{ action: 'reset' }, 'Unknown permissions action.'],
])('refuses %j', (request, message) => {
  expect(() => store.applyPermissionsRequest('/game', request)).toThrow(new TypeError(message));
});
