import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type {
  ContentBlock,
  Conversation,
  ImageBlock,
  MessageAttachment,
  UnsentMessage,
} from '@zolt/agent-protocol/conversation';
import { copyJson } from '../copy-json';
import { flushFile, replaceFile } from '../storage/replace-file';

/** A conversation whose pictures may be in the media folder instead of the messages. */
export interface StoredConversation
  extends Omit<Conversation, 'messages' | 'earlierMessages' | 'unsentMessage'> {
  messages: StoredMessage[];
  earlierMessages?: StoredMessage[];
  unsentMessage?: Omit<UnsentMessage, 'attachments'> & {
    attachments?: (MessageAttachment | InMediaFolder<MessageAttachment>)[];
  };
}

export interface StoredMessage {
  role?: unknown;
  messageId?: unknown;
  content: (ContentBlock | StoredImage)[];
}

export type StoredImage = InMediaFolder<ImageBlock>;

type InMediaFolder<T> = Omit<T, 'data'> & {
  /** Names the file that holds the data. */
  mediaId: string;
};

export const MEDIA_DIRNAME = 'zolt-media';
const MEDIA_ID = /^[0-9a-f]{64}$/;
const NAMED_MEDIA = /"mediaId"\s*:\s*"([0-9a-f]{64})"/g;

/**
 * Pictures that could not be read, by their placeholder text. When the conversation is saved, the picture replaces the
 * text again.
 */
const unreadPictures = new Map<string, StoredImage>();

/** Saves a picture in the media folder and returns its media id. */
export function putBlob(userDataDir: string, base64: string): string {
  const folder = join(userDataDir, MEDIA_DIRNAME);
  mkdirSync(folder, { recursive: true });
  const mediaId = mediaIdOf(base64);
  const path = join(folder, mediaId);
  const bytes = Buffer.from(base64, 'base64');
  if (statSync(path, { throwIfNoEntry: false })?.size !== bytes.length) {
    replaceFile(path, bytes, { isFlushedLater: true });
    flushFile(path).catch(() => {}); // not fatal: the system writes the file later, unless the power fails
  }
  return mediaId;
}

/** Returns the name of a picture's file in the media folder: the hash of the base64 text. */
export function mediaIdOf(base64: string): string {
  return createHash('sha256').update(base64).digest('hex');
}

/** Returns a picture as base64, or null if it is lost, damaged or cannot be read. */
export function getBlob(userDataDir: string, mediaId: string): string | null {
  try {
    return readBlob(userDataDir, mediaId);
  } catch {
    return null;
  }
}

/** Returns null if the picture is lost or damaged. Throws if the file cannot be read, which may be temporary. */
function readBlob(userDataDir: string, mediaId: string): string | null {
  if (!MEDIA_ID.test(mediaId)) return null; // any other id could name a file outside the folder
  let base64: string;
  try {
    base64 = readFileSync(join(userDataDir, MEDIA_DIRNAME, mediaId), 'base64');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
  // The id may be the hash of a base64 text without the "=" at its end.
  const isWhole = [base64, base64.replace(/=+$/, '')].some((text) => mediaIdOf(text) === mediaId);
  return isWhole ? base64 : null;
}

/** Removes every picture that is not named in the JSON texts of these conversations. */
export function removeOtherBlobs(userDataDir: string, conversations: readonly Buffer[]): void {
  const folder = join(userDataDir, MEDIA_DIRNAME);
  if (!existsSync(folder)) return;
  const named = new Set(
    conversations.flatMap((json) => [...json.toString('latin1').matchAll(NAMED_MEDIA)].map(([, id]) => id)),
  );
  for (const name of readdirSync(folder)) if (!named.has(name)) rmSync(join(folder, name), { force: true });
}

/** Returns a copy of the conversation whose pictures are in the media folder. */
export function dehydrateConversation(
  conversation: StoredConversation,
  userDataDir: string,
): StoredConversation {
  const stored = copyJson(conversation);
  for (const message of [...stored.messages, ...(stored.earlierMessages ?? [])]) {
    message.content = message.content.map((block) => {
      if (block.type === 'text') return unreadPictures.get(block.text) ?? block;
      return block.type === 'image' && 'data' in block ? moveToMediaFolder(block, userDataDir) : block;
    });
  }
  const { unsentMessage } = stored;
  if (unsentMessage?.attachments) {
    unsentMessage.attachments = unsentMessage.attachments.map((file) =>
      'data' in file ? moveToMediaFolder(file, userDataDir) : file,
    );
  }
  return stored;
}

function moveToMediaFolder<T extends { data: string }>(file: T, userDataDir: string): T | InMediaFolder<T> {
  const { data, ...facts } = file;
  return data ? { ...facts, mediaId: putBlob(userDataDir, data) } : file;
}

/** Returns a copy of the conversation with the pictures put back. In messages, a text replaces a missing picture. */
export function rehydrateConversation(stored: StoredConversation, userDataDir: string): Conversation {
  const conversation = copyJson(stored);
  for (const message of [...conversation.messages, ...(conversation.earlierMessages ?? [])]) {
    message.content = message.content.map((block) => {
      if (block.type !== 'image' || !('mediaId' in block)) return block;
      try {
        return withData(block, readBlob(userDataDir, block.mediaId)) ?? lostPicture(block.mediaType);
      } catch {
        return unreadPicture(block);
      }
    });
  }
  const { unsentMessage } = conversation;
  if (unsentMessage?.attachments) {
    unsentMessage.attachments = unsentMessage.attachments.flatMap((file) =>
      'mediaId' in file ? (withData(file, getBlob(userDataDir, file.mediaId)) ?? []) : file,
    );
  }
  return conversation as Conversation;
}

function withData<T extends { mediaId: string }>(
  { mediaId, ...facts }: T,
  data: string | null,
): (Omit<T, 'mediaId'> & { data: string }) | undefined {
  return data === null ? undefined : { ...facts, data };
}

function unreadPicture(image: StoredImage): ContentBlock {
  const text = `[이미지 (${image.mediaType}, ${image.mediaId.slice(0, 12)}) — 지금은 읽을 수 없습니다]`;
  unreadPictures.set(text, image);
  return { type: 'text', text };
}

function lostPicture(mediaType = 'image'): ContentBlock {
  return { type: 'text', text: `[이미지 (${mediaType}) — 원본을 찾을 수 없습니다]` };
}
