import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { openJsonFile } from '../storage/json-store';
import type { ActiveConversationPointer } from './local-conversations';

interface MissionFolderClaim {
  packId: string;
  /** When the claim was made, as an ISO-8601 text. */
  at: string;
}

interface ConversationScopeStore {
  /** Maps each conversation id to the folder where the conversation was started, or to `FREE_SCOPE`. */
  byConversation: Map<string, string>;
  /** Maps each mission folder to the learning pack that it was made for. */
  missionFolders: Map<string, MissionFolderClaim>;
}

export interface ConversationScopes {
  /** Keeps an existing scope: a conversation belongs to the folder where it was started. */
  stampScopeIfAbsent(conversationId: string, scope: string): void;
  getScope(conversationId: string): string | undefined;
  forgetConversation(conversationId: string): void;
  /** Sets the scope of conversations without one to the folder where they were last open. Returns their number. */
  backfillScopesFromPointers(pointers: readonly ActiveConversationPointer[]): number;
  /** Updates the paths of moved folders, given a map from old to new paths. */
  rewriteScopePaths(pathRewrites: ReadonlyMap<string, string>): void;
  /** Sets the pack of a folder, and replaces any other pack. Returns whether this changed anything. */
  reconcileMissionFolder(folder: string, packId: string): boolean;
  /** Claims a folder for a pack, unless a pack has already claimed it. */
  markMissionFolder(folder: string, packId: string): void;
  missionFolderClaims(): { scope: string; packId: string }[];
  missionFolders(): ReadonlySet<string>;
  missionPackFor(folder: string): string | null;
}

export function initConversationScopes(userDataDir: string): ConversationScopes {
  const file = openJsonFile(join(userDataDir, 'zolt-conversation-scopes.json'), acceptStore);
  let cached: ConversationScopeStore | undefined;

  function load(): ConversationScopeStore {
    cached ??= file.read() ?? { byConversation: new Map(), missionFolders: new Map() };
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
      file.write(JSON.stringify(content));
    } catch (error) {
      console.warn('[ZOLT] conversation scope persist failed:', error);
    }
  }

  const scopes: ConversationScopes = {
    stampScopeIfAbsent(conversationId, scope) {
      const { byConversation } = load();
      if (conversationId === '' || scope === '' || byConversation.has(conversationId)) return;
      byConversation.set(conversationId, scope);
      save();
    },
    getScope: (conversationId) => load().byConversation.get(conversationId),
    forgetConversation(conversationId) {
      if (load().byConversation.delete(conversationId)) save();
    },
    backfillScopesFromPointers(pointers) {
      const { byConversation } = load();
      const before = byConversation.size;
      for (const { conversationId, workspaceRoot } of pointers) {
        if (!byConversation.has(conversationId)) byConversation.set(conversationId, workspaceRoot);
      }
      const filled = byConversation.size - before;
      if (filled > 0) save();
      return filled;
    },
    rewriteScopePaths(pathRewrites) {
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
    },
    reconcileMissionFolder(folder, packId) {
      if (folder === '' || packId === '' || scopes.missionPackFor(folder) === packId) return false;
      load().missionFolders.set(folder, { packId, at: new Date().toISOString() });
      save();
      return true;
    },
    markMissionFolder(folder, packId) {
      if (scopes.missionPackFor(folder) === null) scopes.reconcileMissionFolder(folder, packId);
    },
    missionFolderClaims: () => [...load().missionFolders].map(([scope, { packId }]) => ({ scope, packId })),
    missionFolders: () => new Set(load().missionFolders.keys()),
    missionPackFor: (folder) => load().missionFolders.get(folder)?.packId ?? null,
  };
  return scopes;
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
