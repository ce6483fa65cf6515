import { isOneOf } from './records';
import type { WorkflowState } from './workflow-types';

/** What a chat is called until it has a name of its own; those who show it say it in their reader's language. */
export const UNNAMED_CONVERSATION_TITLE = '새 대화';
/** The same for a chat whose first words nobody knows. */
export const PREVIOUS_CONVERSATION_TITLE = '이전 대화';

/** Begins the line that tells the agent which element of the preview a message is about. */
export const PICKED_ELEMENT_MARK = '[미리보기에서 선택한 요소]';

/** One chat: owned by its agent host while it lives, and stored as plain JSON. */
export interface Conversation {
  id: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  messages: ConversationMessage[];
  /** What was said before a summary took its place for the model, as far as the student can see it. */
  earlierMessages?: ConversationMessage[];
  /** Waits for its turn, or has waited in vain. */
  unsentMessage?: UnsentMessage;
  /** By the id of a note that holds a mission's guidance: where in its text that begins. */
  guidanceStarts?: Readonly<Record<string, number>>;
  workflow?: WorkflowState;
}

/** A message that the agent has not got yet, as the student wrote it. */
export interface UnsentMessage {
  id: string;
  text: string;
  attachments?: MessageAttachment[];
}

export interface MessageAttachment {
  kind: 'image' | 'file';
  mediaType: string;
  /** Standard base64. */
  data: string;
  fileName?: string;
}

export type ConversationMessage = UserMessage | AssistantMessage | ToolResultMessage;

export interface UserMessage {
  role: 'user';
  messageId?: string;
  /** The system wrote this message for the model; the student never sees it. */
  isMeta?: true;
  content: ContentBlock[];
}

export interface AssistantMessage {
  role: 'assistant';
  messageId?: string;
  content: ContentBlock[];
}

export interface ToolResultMessage {
  role: 'tool_result';
  /** The tool call that this message answers. */
  toolUseId: string;
  messageId?: string;
  isMeta?: true;
  content: ToolContentItem[];
}

export type ContentBlock = ToolContentItem | AttachmentBlock | ToolUseBlock;

export type ToolContentItem = TextBlock | ErrorBlock | ImageBlock | JsonBlock;

export interface TextBlock {
  type: 'text';
  text: string;
}

export interface ImageBlock {
  type: 'image';
  mediaType: string;
  /** Standard base64 without a "data:" prefix. */
  data: string;
  detail?: string;
}

export interface AttachmentBlock {
  type: 'attachment';
  ref: AttachmentRef;
}

export interface ToolUseBlock {
  type: 'tool_use';
  toolUseId: string;
  name: string;
  input: unknown;
}

export interface ErrorBlock {
  type: 'error';
  message: string;
}

export interface JsonBlock {
  type: 'json';
  data: unknown;
}

export interface LineRange {
  startLine: number;
  endLine: number;
}

/** What an attachment block stands for; it becomes text for the model at every call. */
export type AttachmentRef =
  | { kind: 'file'; path: string; range?: LineRange }
  | { kind: 'editor'; path: string }
  | { kind: 'selection'; path: string; range: LineRange; contentHash?: string }
  | { kind: 'folder'; path: string; depth?: number }
  | { kind: 'symbol'; name: string; preferredPath?: string }
  | { kind: 'docs'; url: string }
  | { kind: 'git'; mode: string };

export const SUPPORTED_IMAGE_MEDIA_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'] as const;

export function isSupportedImageMediaType(value: unknown): boolean {
  return isOneOf(SUPPORTED_IMAGE_MEDIA_TYPES, value);
}
