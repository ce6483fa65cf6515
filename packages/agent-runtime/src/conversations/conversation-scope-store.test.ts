/*
 * Checks the scope store through a real file in a temporary folder that is made and removed around
 * each test. Opening the store again on the same folder stands for a restart: the new store has an
 * empty cache and must read what the old one saved.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FREE_SCOPE } from './conversation-scope';
import { type ConversationScopes, initConversationScopes } from './conversation-scope-store';

let folder: string;
let scopes: ConversationScopes;
beforeEach(() => {
  // Fixes the clock, so that the time saved with a claim can be compared exactly.
  vi.useFakeTimers({ now: new Date('2025-01-01T00:00:00.000Z') });
  folder = mkdtempSync(join(tmpdir(), 'zolt-scopes-'));
  scopes = initConversationScopes(folder);
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

const stored = () => JSON.parse(readFileSync(join(folder, 'zolt-conversation-scopes.json'), 'utf8'));

test('a conversation keeps the scope in which it was started, also after a restart', () => {
  scopes.stampScopeIfAbsent('conv_1', FREE_SCOPE);
  scopes.stampScopeIfAbsent('conv_1', '/game');
  scopes.stampScopeIfAbsent('', '/game');
  // Only the middle pointer counts: conv_1 already has a scope, and the second conv_2 finds the
  // one set by the first, '/folder-1'.
  const pointers = ['conv_1', 'conv_2', 'conv_2'].map((conversationId, index) => ({
    conversationId,
    workspaceRoot: `/folder-${index}`,
  }));
  expect(scopes.backfillScopesFromPointers(pointers)).toBe(1);

  scopes = initConversationScopes(folder);
  expect(['conv_1', 'conv_2'].map(scopes.getScope)).toEqual([FREE_SCOPE, '/folder-1']);
  scopes.forgetConversation('conv_1');
  expect(stored()).toEqual({ version: 1, byConversation: { conv_2: '/folder-1' }, missionFolders: {} });
});

test('a folder belongs to the first pack that claimed it, until it is reconciled with another', () => {
  scopes.markMissionFolder('/a', 'pack-1');
  scopes.markMissionFolder('/a', 'pack-2');
  expect([...scopes.missionFolders()].map(scopes.missionPackFor)).toEqual(['pack-1']);
  // The order matters: the same pack changes nothing, then pack-2 replaces it.
  expect([
    scopes.reconcileMissionFolder('/a', 'pack-1'),
    scopes.reconcileMissionFolder('/a', 'pack-2'),
  ]).toEqual([false, true]);
  expect(stored().missionFolders).toEqual({ '/a': { packId: 'pack-2', at: '2025-01-01T00:00:00.000Z' } });
});

test('scopes and claims follow folders that move', () => {
  scopes.stampScopeIfAbsent('conv_1', '/old');
  scopes.stampScopeIfAbsent('conv_2', '/other');
  scopes.markMissionFolder('/new', 'pack-1');
  scopes.markMissionFolder('/old', 'pack-2');
  // The moved claim of '/old' overwrites the one that '/new' already had, so pack-2 remains.
  // '/other' is not in the map and keeps its path.
  scopes.rewriteScopePaths(new Map([['/old', '/new']]));
  scopes = initConversationScopes(folder);
  expect(['conv_1', 'conv_2'].map(scopes.getScope)).toEqual(['/new', '/other']);
  expect(scopes.missionFolderClaims()).toEqual([{ scope: '/new', packId: 'pack-2' }]);
});
