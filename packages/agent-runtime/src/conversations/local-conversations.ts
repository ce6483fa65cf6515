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
  /** The folders in which the account had the conversation open last. */
  wasActiveIn: string[];
}

export interface AccountRekeying {
  oldAccountKey: string;
  newAccountKey: string;
  /** The new path of every project folder that was moved. */
  pathRewrites: ReadonlyMap<string, string>;
}

interface LocalConversationStore {
  /** The account key by conversation id. */
  ownerByConversation: Map<string, string>;
  /** Per account key, the id of the conversation last open in each project folder. */
  activeByAccountWorkspace: Map<string, Map<string, string>>;
  /**
   * By id, the conversation, or its JSON text once its pictures are stored too: opening the app and saving then
   * work only on the conversations that are used.
   */
  conversations: Map<string, StoredConversation | Buffer>;
  /**
   * By id of each conversation that was saved: the workflow record of a newer app, if it had one. This app can
   * only answer it with a block, and must leave it to the newer one.
   */
  newerWorkflows: Map<string, unknown>;
  /** Media ids of what was sent in conversations that are deleted: the project still has those pictures. */
  picturesOfDeleted: Set<string>;
}

const FORMAT_VERSION = 2;

/** What was said on this computer, by the account that said it. */
export interface LocalConversations {
  /** The last save has failed; it is tried again until it succeeds. */
  readonly isUnsaved: boolean;
  /** For the end of the app: all that was said is stored afterwards, and the next program may open it. */
  saveUnsaved(): void;
  /** The conversation that the account had open last in a folder. */
  getActiveConversation(accountKey: string, folder: string): Conversation | null;
  getActiveConversationId(accountKey: string, folder: string): string | undefined;
  /** One that can be read. */
  hasConversation(accountKey: string, id: string): boolean;
  getConversationById(accountKey: string, id: string): Conversation | null;
  /** What the account has talked about, the most recent first. */
  listLocalConversations(accountKey: string): StoredConversation[];
  /**
   * Those of which a list of the cloud cannot tell that was asked for at the given time: nobody has answered in them
   * yet, or something was said since. In the same order.
   */
  listConversationsUnheard(accountKey: string, askedAt: string): StoredConversation[];
  hasConversationHistory(accountKey: string): boolean;
  /** Media ids of the pictures that came with the student's messages, also where these are deleted by now. */
  sentPictures(accountKey: string): ReadonlySet<string>;
  /** The folder that the account had on screen last. */
  getLastFolder(accountKey: string): string | undefined;
  activeConversationPointers(): ActiveConversationPointer[];
  /** Also makes it the folder's active conversation; a folder "" stands for none. */
  saveConversation(accountKey: string, folder: string, conversation: Conversation): void;
  createConversation(accountKey: string, folder: string): Conversation;
  deleteConversation(accountKey: string, id: string): DeleteConversationResult;
  /** Removes the pictures of deleted conversations from this computer, if nothing can need them any more. */
  removeStrayPictures(): void;
  /** Hands everything that one account key owns to another; what the new key already points to stays. */
  rekeyAccount(rekeying: AccountRekeying): void;
  /** Follows folders that were moved, given the new path of each. What is open there already stays. */
  followFolders(pathRewrites: ReadonlyMap<string, string>): void;
}

export function initLocalConversations(userDataDir: string): LocalConversations {
  const file = openJsonFile(join(userDataDir, 'zolt-conversations.json'), acceptStore, parseStore);
  let cached: LocalConversationStore | undefined;
  const saver = createSaver(file, () => serialize(load(), userDataDir));
  /** Of each conversation that was saved since the start. */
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
    listConversationsUnheard: (accountKey, askedAt) =>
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
        folders.delete(folder); // the one set last stands last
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
      // A file that could not be read is copied aside before the first save; until then there is no conversation.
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
        const followed = new Map<string, string>(); // in the same order: the one set last stands last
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
    return undefined; // damaged: it stays in the file as it is
  }
}

/** A text is only searched: reading every conversation for the list would take too long. */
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

/** Gives the file's text in parts. */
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

/** Leaves the conversations as texts: most of them nobody opens this time. */
function parseStore(json: Buffer): unknown {
  const { conversations = Buffer.from('{}'), ...rest } = Object.fromEntries(splitJsonObject(json));
  const members = Object.entries(rest).map(([name, value]) => [name, JSON.parse(value.toString())]);
  return { ...Object.fromEntries(members), conversations: splitJsonObject(conversations) };
}

function acceptStore(content: unknown): LocalConversationStore | undefined {
  // Version 1 knew neither owners nor folders.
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
    // Its pictures still have to move into the media folder.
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
