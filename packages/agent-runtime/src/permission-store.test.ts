/*
 * Exercises the permission store against a real file in a temporary folder. The store keeps its
 * state in the module, so `beforeEach` points it at a new folder before each test, and `afterEach`
 * deletes that folder. Tests reach the file through `path` to inspect it, damage it or block it.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  addAllowRule,
  applyPermissionsRequest,
  getPermissions,
  initPermissionStore,
} from './permission-store';

let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-permissions-'));
  path = join(folder, 'zolt-permissions.json');
  initPermissionStore(folder);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('what the page sets is there after a restart, for this project only', () => {
  applyPermissionsRequest('/game', { action: 'setMode', mode: 'auto' });
  const allow = { action: 'allow', toolName: 'terminal_run', isShellTool: true };
  // The two spaces are deliberate: the stored rule has "npm test" with one.
  applyPermissionsRequest('/game', { ...allow, input: { command: 'npm  test' } });
  const state = {
    project: '/game',
    mode: 'auto',
    allowRules: [{ toolName: 'terminal_run', command: 'npm test' }],
  };
  // A chained command adds no rule, so the state stays as it was.
  expect(applyPermissionsRequest('/game', { ...allow, input: { command: 'ls && rm x' } })).toEqual(state);

  // Initialising again with the same folder stands for the restart.
  initPermissionStore(folder);
  expect({ project: '/game', ...getPermissions('/game') }).toEqual(state);
  expect(getPermissions('/other')).toEqual({ mode: 'ask', allowRules: [] });
  applyPermissionsRequest('/game', { action: 'clear' });
  // Clearing removes the project's entry instead of leaving an empty one.
  expect(readFileSync(path, 'utf8')).toBe('{"version":1,"byProject":{}}');
});

test('a rule that is already there writes nothing', () => {
  addAllowRule('/game', { toolName: 'workspace_edit' });
  const { ino } = statSync(path); // every write brings a new file
  addAllowRule('/game', { toolName: 'workspace_edit' });
  expect(statSync(path).ino).toBe(ino);
  expect(getPermissions('/game').allowRules).toHaveLength(1);
});

test('damaged entries and rules are dropped one by one', () => {
  // The first rule survives without its extra field; the other two are dropped.
  const allowRules = [
    { toolName: 'workspace_edit', extra: 1 },
    { toolName: 'terminal_run', command: 1 },
    null,
  ];
  // An unknown mode falls back to "ask" without costing "/a" its valid rule, and "/c" keeps its
  // mode although it has no rules.
  const byProject = { '/a': { mode: 'always', allowRules }, '/b': 'auto', '/c': { mode: 'auto' } };
  // Written after `initPermissionStore`, so the test relies on the store not reading the file
  // before `getPermissions` is called.
  writeFileSync(path, JSON.stringify({ version: 1, byProject }));
  expect(getPermissions('/a')).toEqual({ mode: 'ask', allowRules: [{ toolName: 'workspace_edit' }] });
  expect(getPermissions('/b')).toEqual({ mode: 'ask', allowRules: [] });
  expect(getPermissions('/c')).toEqual({ mode: 'auto', allowRules: [] });
});

test('without a project nothing is kept', () => {
  const state = { project: '', mode: 'ask', allowRules: [] };
  expect(applyPermissionsRequest('', { action: 'setMode', mode: 'auto' })).toEqual(state);
});

test('a change that cannot be written is logged and counts until the next start', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // A folder in the file's place makes the write fail.
  mkdirSync(path);
  addAllowRule('/game', { toolName: 'workspace_edit' });
  expect(warn).toHaveBeenCalledWith('[ZOLT] permission persist failed:', expect.any(Error));
  expect(getPermissions('/game').allowRules).toHaveLength(1);
  warn.mockRestore();
});

// Each request fails a different check: its shape, the mode, the tool name, the action.
test.each([
  [null, 'Invalid permissions request.'],
  [{ action: 'setMode', mode: 'always' }, 'Unknown permission mode.'],
  [{ action: 'allow', toolName: '' }, 'Invalid tool name.'],
  [{ action: 'reset' }, 'Unknown permissions action.'],
])('refuses %j', (request, message) => {
  expect(() => applyPermissionsRequest('/game', request)).toThrow(new TypeError(message));
});
