import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FREE_SCOPE } from './conversation-scope';
import {
  backfillScopesFromPointers,
  forgetConversation,
  getScope,
  initConversationScopes,
  markMissionFolder,
  missionFolderClaims,
  missionFolders,
  missionPackFor,
  reconcileMissionFolder,
  rewriteScopePaths,
  stampScopeIfAbsent,
} from './conversation-scope-store';

let folder: string;
beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2025-01-01T00:00:00.000Z') });
  folder = mkdtempSync(join(tmpdir(), 'zolt-scopes-'));
  initConversationScopes(folder);
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

const stored = () => JSON.parse(readFileSync(join(folder, 'zolt-conversation-scopes.json'), 'utf8'));

test('a conversation keeps the scope in which it was started, also after a restart', () => {
  stampScopeIfAbsent('conv_1', FREE_SCOPE);
  stampScopeIfAbsent('conv_1', '/game');
  stampScopeIfAbsent('', '/game');
  const pointers = ['conv_1', 'conv_2', 'conv_2'].map((conversationId, index) => ({
    conversationId,
    workspaceRoot: `/folder-${index}`,
  }));
  expect(backfillScopesFromPointers(pointers)).toBe(1);

  initConversationScopes(folder);
  expect(['conv_1', 'conv_2'].map(getScope)).toEqual([FREE_SCOPE, '/folder-1']);
  forgetConversation('conv_1');
  expect(stored()).toEqual({ version: 1, byConversation: { conv_2: '/folder-1' }, missionFolders: {} });
});

test('a folder belongs to the pack that claimed it first, until it turns out to be of another', () => {
  markMissionFolder('/a', 'pack-1');
  markMissionFolder('/a', 'pack-2');
  expect([...missionFolders()].map(missionPackFor)).toEqual(['pack-1']);
  expect([reconcileMissionFolder('/a', 'pack-1'), reconcileMissionFolder('/a', 'pack-2')]).toEqual([
    false,
    true,
  ]);
  expect(stored().missionFolders).toEqual({ '/a': { packId: 'pack-2', at: '2025-01-01T00:00:00.000Z' } });
});

test('scopes and claims follow folders that move', () => {
  stampScopeIfAbsent('conv_1', '/old');
  stampScopeIfAbsent('conv_2', '/other');
  markMissionFolder('/new', 'pack-1');
  markMissionFolder('/old', 'pack-2');
  rewriteScopePaths(new Map([['/old', '/new']]));
  initConversationScopes(folder);
  expect(['conv_1', 'conv_2'].map(getScope)).toEqual(['/new', '/other']);
  expect(missionFolderClaims()).toEqual([{ scope: '/new', packId: 'pack-2' }]);
});
