import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Conversation, UNNAMED_CONVERSATION_TITLE } from '@zolt/agent-protocol/conversation';
import { isRecord } from '@zolt/agent-protocol/records';
import { WORKFLOW_STATE_SCHEMA_VERSION } from '@zolt/runner-core/workflow/workflow-state';
import { copyJson } from '../copy-json';
import { splitJsonObject } from '../storage/json-members';
import { acceptTexts, openJsonFile } from '../storage/json-store';
import {
  dehydrateConversation,
  rehydrateConversation,
  removeOtherBlobs,
  type StoredConversation,
} from './media-store';
import { createSaver } from './saver';
import { sentPicturesIn } from './sent-pictures';
import { acceptConversation } from './stored-conversation';

export interface ActiveConversationPointer {
  workspaceRoot: string;
  conversationId: string;
}

export interface DeleteConversationResult {
  deleted: boolean;
  /** Folders where the account had the deleted conversation open last. */
  wasActiveIn: string[];
}

export interface AccountRekeying {
  oldAccountKey: string;
  newAccountKey: string;
  /** Maps the old path of each moved project folder to its new path. */
  pathRewrites: ReadonlyMap<string, string>;
}

interface LocalConversationStore {
  /** The account key by conversation id. */
  ownerByConversation: Map<string, string>;
  /** Per account key, the id of the conversation last open in each project folder. */
  activeByAccountWorkspace: Map<string, Map<string, string>>;
  /**
   * Conversations by id. An object becomes a JSON text at the next save, which also moves its pictures into the media
   * folder. Texts are parsed only when needed, so that the app starts and saves quickly.
   */
  conversations: Map<string, StoredConversation | Buffer>;
  /**
   * Workflow records that a newer app has written, by conversation id. This app cannot use them, and must write them
   * back unchanged. Undefined for a conversation without such a record.
   */
  newerWorkflows: Map<string, unknown>;
  /** Media ids of the pictures that the student sent in deleted conversations. The project may still contain them. */
  picturesOfDeleted: Set<string>;
}

const FORMAT_VERSION = 2;

/** The conversations on this computer, by account. */
export interface LocalConversations {
  /** Whether the last save failed. The app repeats a failed save until it succeeds. */
  readonly isUnsaved: boolean;
  /** Call this when the app exits: saves all changes before it returns. The next program may then open the file. */
  saveUnsaved(): void;
  /** The conversation that the account had open last in a folder. */
  getActiveConversation(accountKey: string, folder: string): Conversation | null;
  getActiveConversationId(accountKey: string, folder: string): string | undefined;
  /** Whether the account has a readable conversation with this id. */
  hasConversation(accountKey: string, id: string): boolean;
  getConversationById(accountKey: string, id: string): Conversation | null;
  /** The account's conversations that have messages, most recent first. */
  listLocalConversations(accountKey: string): StoredConversation[];
  /**
   * Conversations that may be missing from the cloud's list, which was requested at `askedAt`: those without an answer,
   * and those saved after the request. Most recent first.
   */
  listPossiblyMissingFromCloud(accountKey: string, askedAt: string): StoredConversation[];
  hasConversationHistory(accountKey: string): boolean;
  /** Media ids of all pictures that the student sent, also in deleted conversations. */
  sentPictures(accountKey: string): ReadonlySet<string>;
  /** The folder that the account had open last. */
  getLastFolder(accountKey: string): string | undefined;
  activeConversationPointers(): ActiveConversationPointer[];
  /** Saves a conversation, and makes it the active one of the folder unless `folder` is "". */
  saveConversation(accountKey: string, folder: string, conversation: Conversation): void;
  createConversation(accountKey: string, folder: string): Conversation;
  deleteConversation(accountKey: string, id: string): DeleteConversationResult;
  /** Deletes the stored pictures of deleted conversations, unless they may still be needed. */
  removeStrayPictures(): void;
  /**
   * Moves the conversations of one account key to another. If both keys have an active conversation in the same
   * folder, the one of the new key stays active.
   */
  rekeyAccount(rekeying: AccountRekeying): void;
  /**
   * Updates the paths of moved folders, given a map from old to new paths. If a new path already has an active
   * conversation, that one stays active.
   */
  followFolders(pathRewrites: ReadonlyMap<string, string>): void;
}

export function initLocalConversations(userDataDir: string): LocalConversations {
  const file = openJsonFile(join(userDataDir, 'zolt-conversations.json'), acceptStore, parseStore);
  let cached: LocalConversationStore | undefined;
  const saver = createSaver(file, () => serialize(load(), userDataDir));
  /** The `updatedAt` of each conversation saved since the app started, by id. */
  const changedAt = new Map<string, string>();

  function load(): LocalConversationStore {
    cached ??= file.read() ?? {
      ownerByConversation: new Map(),
      activeByAccountWorkspace: new Map(),
      conversations: new Map(),
      newerWorkflows: new Map(),
      picturesOfDeleted: new Set(),
    };
    return cached;
  }

  function readOwn(accountKey: string, id: string): StoredConversation | undefined {
    const store = load();
    return store.ownerByConversation.get(id) === accountKey ? read(store, id) : undefined;
  }

  function list(accountKey: string, isWanted: (id: string) => boolean): StoredConversation[] {
    const store = load();
    return [...store.ownerByConversation]
      .filter(([id, owner]) => owner === accountKey && isWanted(id))
      .flatMap(([id]) => read(store, id) ?? [])
      .filter(({ messages }) => messages.length > 0)
      .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt));
  }

  const local: LocalConversations = {
    get isUnsaved() {
      return saver.hasFailed;
    },
    saveUnsaved: saver.finish,
    getActiveConversationId: (accountKey, folder) =>
      load().activeByAccountWorkspace.get(accountKey)?.get(folder),
    getActiveConversation(accountKey, folder) {
      const id = local.getActiveConversationId(accountKey, folder);
      return id === undefined ? null : local.getConversationById(accountKey, id);
    },
    hasConversation: (accountKey, id) => readOwn(accountKey, id) !== undefined,
    getConversationById(accountKey, id) {
      const conversation = readOwn(accountKey, id);
      return conversation ? rehydrateConversation(conversation, userDataDir) : null;
    },
    listLocalConversations: (accountKey) => list(accountKey, () => true),
    listPossiblyMissingFromCloud: (accountKey, askedAt) =>
      list(accountKey, (id) => !hasAnswer(load(), id) || (changedAt.get(id) ?? '') > askedAt),
    hasConversationHistory(accountKey) {
      const store = load();
      return [...store.ownerByConversation].some(
        ([id, owner]) => owner === accountKey && (read(store, id)?.messages.length ?? 0) > 0,
      );
    },
    sentPictures: (accountKey) =>
      new Set([...load().picturesOfDeleted, ...list(accountKey, () => true).flatMap(sentPicturesIn)]),
    getLastFolder: (accountKey) =>
      [...(load().activeByAccountWorkspace.get(accountKey)?.keys() ?? [])].at(-1),
    activeConversationPointers: () =>
      [...load().activeByAccountWorkspace.values()]
        .flatMap((folders) => [...folders])
        .filter(([workspaceRoot, conversationId]) => workspaceRoot !== '' && conversationId !== '')
        .map(([workspaceRoot, conversationId]) => ({ workspaceRoot, conversationId })),
    saveConversation(accountKey, folder, conversation) {
      const store = load();
      const { id } = conversation;
      const copy = copyJson(conversation);
      const newerWorkflow = newerWorkflowOf(store, id);
      if (newerWorkflow) Object.assign(copy, { workflow: newerWorkflow });
      store.conversations.set(id, copy);
      store.ownerByConversation.set(id, accountKey);
      changedAt.set(id, copy.updatedAt);
      if (folder !== '') {
        const folders = activeIn(store, accountKey);
        folders.delete(folder); // moves the folder to the end, where `getLastFolder` looks
        folders.set(folder, id);
      }
      saver.save();
    },
    createConversation(accountKey, folder) {
      const now = new Date().toISOString();
      const conversation: Conversation = {
        id: `conv_${randomUUID()}`,
        title: UNNAMED_CONVERSATION_TITLE,
        createdAt: now,
        updatedAt: now,
        messages: [],
      };
      local.saveConversation(accountKey, folder, conversation);
      return conversation;
    },
    deleteConversation(accountKey, id) {
      const store = load();
      if (!store.conversations.has(id) || store.ownerByConversation.get(id) !== accountKey) {
        return { deleted: false, wasActiveIn: [] };
      }
      const deleted = read(store, id);
      for (const picture of deleted ? sentPicturesIn(deleted) : []) store.picturesOfDeleted.add(picture);
      store.conversations.delete(id);
      store.ownerByConversation.delete(id);
      store.newerWorkflows.delete(id);
      const folders = store.activeByAccountWorkspace.get(accountKey);
      const wasActiveIn = [...(folders ?? [])]
        .filter(([, active]) => active === id)
        .map(([folder]) => folder);
      for (const folder of wasActiveIn) folders?.delete(folder);
      saver.save();
      return { deleted: true, wasActiveIn };
    },
    removeStrayPictures() {
      const stored = [...load().conversations.values()];
      const texts = stored.filter((conversation) => Buffer.isBuffer(conversation));
      // An empty store may mean that the file could not be read. The first save then keeps a copy of the file, and the
      // pictures of that copy must stay.
      const isComplete = texts.length > 0 && texts.length === stored.length && saver.isDone;
      if (isComplete && !file.hasCopyAside()) removeOtherBlobs(userDataDir, texts);
    },
    rekeyAccount({ oldAccountKey, newAccountKey, pathRewrites }) {
      if (oldAccountKey === newAccountKey) return;
      const store = load();
      const moved = [...store.ownerByConversation].filter(([, owner]) => owner === oldAccountKey);
      for (const [id] of moved) store.ownerByConversation.set(id, newAccountKey);

      const oldFolders = store.activeByAccountWorkspace.get(oldAccountKey);
      if (oldFolders) {
        const folders = activeIn(store, newAccountKey);
        for (const [oldFolder, id] of oldFolders) {
          const rewritten = pathRewrites.get(oldFolder);
          const folder = rewritten ?? oldFolder;
          const isTaken = folders.has(folder);
          if (!isTaken && (rewritten !== undefined || existsSync(folder))) folders.set(folder, id);
        }
        store.activeByAccountWorkspace.delete(oldAccountKey);
      }
      if (moved.length > 0 || oldFolders) saver.save();
    },
    followFolders(pathRewrites) {
      const store = load();
      let hasMoved = false;
      for (const [accountKey, folders] of store.activeByAccountWorkspace) {
        const followed = new Map<string, string>(); // keeps the order, which `getLastFolder` needs
        for (const [folder, id] of folders) {
          const moved = pathRewrites.get(folder);
          hasMoved ||= moved !== undefined;
          if (moved === undefined || !folders.has(moved)) followed.set(moved ?? folder, id);
        }
        store.activeByAccountWorkspace.set(accountKey, followed);
      }
      if (hasMoved) saver.save();
    },
  };
  return local;
}

function read({ conversations }: LocalConversationStore, id: string): StoredConversation | undefined {
  const stored = conversations.get(id);
  if (!Buffer.isBuffer(stored)) return stored;
  try {
    return acceptConversation(id, JSON.parse(stored.toString()));
  } catch {
    return undefined; // damaged JSON, which stays in the file as it is
  }
}

/** Searches a JSON text without parsing it: parsing every conversation for the list would take too long. */
function hasAnswer({ conversations }: LocalConversationStore, id: string): boolean {
  const stored = conversations.get(id);
  if (Buffer.isBuffer(stored)) return stored.includes('"role":"assistant"');
  return stored?.messages.some(({ role }) => role === 'assistant') ?? false;
}

function newerWorkflowOf(store: LocalConversationStore, id: string): unknown {
  if (!store.newerWorkflows.has(id)) {
    const workflow = read(store, id)?.workflow;
    store.newerWorkflows.set(id, isFromNewerApp(workflow) ? workflow : undefined);
  }
  return store.newerWorkflows.get(id);
}

function activeIn(store: LocalConversationStore, accountKey: string): Map<string, string> {
  const folders = store.activeByAccountWorkspace.get(accountKey) ?? new Map<string, string>();
  store.activeByAccountWorkspace.set(accountKey, folders);
  return folders;
}

/** Returns the JSON text of the file in parts. Also replaces changed conversations in the store with their texts. */
function serialize(
  { conversations, picturesOfDeleted, ...store }: LocalConversationStore,
  userDataDir: string,
): Buffer[] {
  for (const [id, stored] of conversations) {
    if (Buffer.isBuffer(stored)) continue;
    const json = JSON.stringify(dehydrateConversation(stored, userDataDir));
    conversations.set(id, Buffer.from(json));
  }
  const head = JSON.stringify({
    version: FORMAT_VERSION,
    ownerByConversation: Object.fromEntries(store.ownerByConversation),
    activeByAccountWorkspace: Object.fromEntries(
      [...store.activeByAccountWorkspace].map(([key, folders]) => [key, Object.fromEntries(folders)]),
    ),
    ...(picturesOfDeleted.size > 0 && { picturesOfDeleted: [...picturesOfDeleted] }),
  });
  const members = [...conversations].flatMap(([id, stored], index) => [
    Buffer.from(`${index > 0 ? ',' : ''}${JSON.stringify(id)}:`),
    stored as Buffer,
  ]);
  return [Buffer.from(`${head.slice(0, -1)},"conversations":{`), ...members, Buffer.from('}}')];
}

/** Parses the file, but leaves each conversation as JSON text: most of them are not opened before the app exits. */
function parseStore(json: Buffer): unknown {
  const { conversations = Buffer.from('{}'), ...rest } = Object.fromEntries(splitJsonObject(json));
  const members = Object.entries(rest).map(([name, value]) => [name, JSON.parse(value.toString())]);
  return { ...Object.fromEntries(members), conversations: splitJsonObject(conversations) };
}

function acceptStore(content: unknown): LocalConversationStore | undefined {
  // Version 1 had neither owners nor folders.
  if (!isRecord(content) || (content.version !== 1 && content.version !== FORMAT_VERSION)) return undefined;
  const {
    ownerByConversation = {},
    activeByAccountWorkspace = {},
    conversations,
    picturesOfDeleted,
  } = content;
  if (!isRecord(ownerByConversation) || !isRecord(activeByAccountWorkspace)) return undefined;
  const store: LocalConversationStore = {
    ownerByConversation: acceptTexts(ownerByConversation),
    activeByAccountWorkspace: new Map(
      Object.entries(activeByAccountWorkspace).map(([key, folders]) => [key, acceptTexts(folders)]),
    ),
    conversations: conversations as Map<string, Buffer>,
    newerWorkflows: new Map(),
    picturesOfDeleted: new Set(Array.isArray(picturesOfDeleted) ? picturesOfDeleted : []),
  };
  if (content.version === 1) {
    // Parses the conversations, so that the next save moves their pictures into the media folder.
    for (const id of store.conversations.keys()) {
      const conversation = read(store, id);
      if (conversation) store.conversations.set(id, conversation);
    }
  }
  return store;
}

function isFromNewerApp(workflow: unknown): boolean {
  return isRecord(workflow) && Number(workflow.schemaVersion) > WORKFLOW_STATE_SCHEMA_VERSION;
}
