import { isOneOf } from './records';
import type { WorkflowState } from './workflow-types';

/** Stored title of a chat that has no name yet. The page shows a text in its own language instead. */
export const UNNAMED_CONVERSATION_TITLE = '새 대화';
/** Stored title of a chat whose name and first words are unknown. The page translates this title, too. */
export const PREVIOUS_CONVERSATION_TITLE = '이전 대화';

/** Begins the line that tells the agent which element of the preview a message is about. */
export const PICKED_ELEMENT_MARK = '[미리보기에서 선택한 요소]';

/** One chat, as its agent host holds it in memory. Must be plain data, because it is stored as JSON. */
export interface Conversation {
  id: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  messages: ConversationMessage[];
  /** Older messages that the model reads only as a summary. Reduced to what the student can see. */
  earlierMessages?: ConversationMessage[];
  /** A queued message that has not started a turn yet. If it never does, the page puts it back into the composer. */
  unsentMessage?: UnsentMessage;
  /**
   * Where the guidance begins in notes that end with a mission's guidance, so that later turns can omit this part.
   * Keyed by message id.
   */
  guidanceStarts?: Readonly<Record<string, number>>;
  workflow?: WorkflowState;
}

/** A message as the student wrote it, before the agent receives it. */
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
  /** The app wrote this message for the model; the student never sees it. */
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

/** Something that the student attached. Converted to text again for each model request. */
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
