import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { type JsonFile, openJsonFile } from '../json-store';
import type { ActiveConversationPointer } from './local-conversations';

interface MissionFolderClaim {
  packId: string;
  /** When the claim was made, as an ISO-8601 text. */
  at: string;
}

interface ConversationScopeStore {
  /** By conversation id, the folder in which the conversation was started, or `FREE_SCOPE`. */
  byConversation: Map<string, string>;
  /** By folder, the learning pack that the folder was made for. */
  missionFolders: Map<string, MissionFolderClaim>;
}

let file: JsonFile<ConversationScopeStore> | undefined;
let cached: ConversationScopeStore | undefined;

/** Until this is called, changes live in memory only. */
export function initConversationScopes(userDataDir: string): void {
  file = openJsonFile(join(userDataDir, 'zolt-conversation-scopes.json'), acceptStore);
  cached = undefined;
}

/** A conversation stays where it was started: only its first scope is kept. */
export function stampScopeIfAbsent(conversationId: string, scope: string): void {
  const { byConversation } = load();
  if (conversationId === '' || scope === '' || byConversation.has(conversationId)) return;
  byConversation.set(conversationId, scope);
  save();
}

export function getScope(conversationId: string): string | undefined {
  return load().byConversation.get(conversationId);
}

export function forgetConversation(conversationId: string): void {
  if (load().byConversation.delete(conversationId)) save();
}

/** Gives conversations without a scope the folder in which they were open last; answers how many got one. */
export function backfillScopesFromPointers(pointers: readonly ActiveConversationPointer[]): number {
  const { byConversation } = load();
  const before = byConversation.size;
  for (const { conversationId, workspaceRoot } of pointers) {
    if (!byConversation.has(conversationId)) byConversation.set(conversationId, workspaceRoot);
  }
  const filled = byConversation.size - before;
  if (filled > 0) save();
  return filled;
}

/** Follows folders that were moved, given the new path of each. */
export function rewriteScopePaths(pathRewrites: ReadonlyMap<string, string>): void {
  if (pathRewrites.size === 0) return;
  const { byConversation, missionFolders } = load();
  for (const [id, scope] of byConversation) byConversation.set(id, pathRewrites.get(scope) ?? scope);
  for (const [folder, claim] of [...missionFolders]) {
    const moved = pathRewrites.get(folder);
    if (moved === undefined || moved === folder) continue;
    missionFolders.delete(folder);
    missionFolders.set(moved, claim);
  }
  save();
}

/** Records the pack of a folder, also in place of another pack; answers whether that was news. */
export function reconcileMissionFolder(folder: string, packId: string): boolean {
  if (folder === '' || packId === '' || missionPackFor(folder) === packId) return false;
  load().missionFolders.set(folder, { packId, at: new Date().toISOString() });
  save();
  return true;
}

/** Claims a folder that no pack has claimed yet. */
export function markMissionFolder(folder: string, packId: string): void {
  if (missionPackFor(folder) === null) reconcileMissionFolder(folder, packId);
}

export function missionFolderClaims(): { scope: string; packId: string }[] {
  return [...load().missionFolders].map(([scope, { packId }]) => ({ scope, packId }));
}

export function missionFolders(): ReadonlySet<string> {
  return new Set(load().missionFolders.keys());
}

export function missionPackFor(folder: string): string | null {
  return load().missionFolders.get(folder)?.packId ?? null;
}

function load(): ConversationScopeStore {
  cached ??= file?.read() ?? { byConversation: new Map(), missionFolders: new Map() };
  return cached;
}

function save(): void {
  const { byConversation, missionFolders } = load();
  const content = {
    version: 1,
    byConversation: Object.fromEntries(byConversation),
    missionFolders: Object.fromEntries(missionFolders),
  };
  try {
    file?.write(JSON.stringify(content));
  } catch (error) {
    console.warn('[ZOLT] conversation scope persist failed:', error);
  }
}

function acceptStore(content: unknown): ConversationScopeStore | undefined {
  if (!isRecord(content) || content.version !== 1) return undefined;
  const { byConversation = {}, missionFolders = {} } = content;
  if (!isRecord(byConversation) || !isRecord(missionFolders)) return undefined;
  const scopes = Object.entries(byConversation).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1] !== '',
  );
  return {
    byConversation: new Map(scopes),
    missionFolders: new Map(Object.entries(missionFolders).flatMap(acceptClaim)),
  };
}

function acceptClaim([folder, claim]: [string, unknown]): [string, MissionFolderClaim][] {
  if (!isRecord(claim) || typeof claim.packId !== 'string' || claim.packId === '') return [];
  return [[folder, { packId: claim.packId, at: typeof claim.at === 'string' ? claim.at : '' }]];
}
