import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type {
  ContentBlock,
  Conversation,
  ImageBlock,
  MessageAttachment,
  UnsentMessage,
} from '@zolt/agent-protocol/conversation';
import { copyJson } from '../copy-json';
import { replaceFile } from '../storage/replace-file';

/** A conversation whose pictures may lie in the media folder. */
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

/** Keeps a picture in a file named by the hash of its base64 text, and gives that name. */
export function putBlob(userDataDir: string, base64: string): string {
  const folder = join(userDataDir, MEDIA_DIRNAME);
  mkdirSync(folder, { recursive: true });
  const mediaId = mediaIdOf(base64);
  const path = join(folder, mediaId);
  const bytes = Buffer.from(base64, 'base64');
  if (statSync(path, { throwIfNoEntry: false })?.size !== bytes.length) replaceFile(path, bytes);
  return mediaId;
}

/** The name that a picture has in the media folder. */
export function mediaIdOf(base64: string): string {
  return createHash('sha256').update(base64).digest('hex');
}

export function getBlob(userDataDir: string, mediaId: string): string | null {
  if (!/^[0-9a-f]{64}$/.test(mediaId)) return null; // anything else could name a file outside the folder
  try {
    return readFileSync(join(userDataDir, MEDIA_DIRNAME, mediaId), 'base64');
  } catch {
    return null; // the conversation shows that the picture is gone
  }
}

/** Moves the pictures of a copy into the media folder. */
export function dehydrateConversation(
  conversation: StoredConversation,
  userDataDir: string,
): StoredConversation {
  const stored = copyJson(conversation);
  for (const message of [...stored.messages, ...(stored.earlierMessages ?? [])]) {
    message.content = message.content.map((block) =>
      block.type === 'image' && 'data' in block ? putDataAway(block, userDataDir) : block,
    );
  }
  const { unsentMessage } = stored;
  if (unsentMessage?.attachments) {
    unsentMessage.attachments = unsentMessage.attachments.map((file) =>
      'data' in file ? putDataAway(file, userDataDir) : file,
    );
  }
  return stored;
}

function putDataAway<T extends { data: string }>(file: T, userDataDir: string): T | InMediaFolder<T> {
  const { data, ...facts } = file;
  return data ? { ...facts, mediaId: putBlob(userDataDir, data) } : file;
}

/** Puts the pictures back into a copy; a text stands where one is lost. */
export function rehydrateConversation(stored: StoredConversation, userDataDir: string): Conversation {
  const conversation = copyJson(stored);
  for (const message of [...conversation.messages, ...(conversation.earlierMessages ?? [])]) {
    message.content = message.content.map((block) => {
      if (block.type !== 'image' || !('mediaId' in block)) return block;
      return takeDataBack(block, userDataDir) ?? lostPicture(block.mediaType);
    });
  }
  const { unsentMessage } = conversation;
  if (unsentMessage?.attachments) {
    unsentMessage.attachments = unsentMessage.attachments.flatMap((file) =>
      'mediaId' in file ? (takeDataBack(file, userDataDir) ?? []) : file,
    );
  }
  return conversation as Conversation;
}

function takeDataBack<T extends { mediaId: string }>(
  { mediaId, ...facts }: T,
  userDataDir: string,
): (Omit<T, 'mediaId'> & { data: string }) | undefined {
  const data = getBlob(userDataDir, mediaId);
  return data === null ? undefined : { ...facts, data };
}

function lostPicture(mediaType = 'image'): ContentBlock {
  return { type: 'text', text: `[이미지 (${mediaType}) — 원본을 찾을 수 없습니다]` };
}
