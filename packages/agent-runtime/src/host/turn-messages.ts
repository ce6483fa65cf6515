import { randomUUID } from 'node:crypto';
import type { AssistantMessage, ContentBlock, UserMessage } from '@zolt/agent-protocol/conversation';
import { mt } from '../i18n/main-texts';
import type { NumberedEvent } from './turn-events';
import type { RunTurnOptions } from './types';

type NewUserMessage = UserMessage & { messageId: string };

export type OpeningMessages = [NewUserMessage, ...NewUserMessage[]];

export interface TurnOpening {
  text: string;
  options: RunTurnOptions;
  /** Whether the host, not the student, wrote the message. */
  isMeta?: true;
  /** Tells the model which plan the student's message is about. */
  revisionNote?: string;
  missionGuidance?: string;
}

/** Returns the messages that open a turn: the student's message, then the notes for the model. */
export function openingMessages(opening: TurnOpening): OpeningMessages {
  const { text, options, isMeta, revisionNote, missionGuidance } = opening;
  const content = [...(options.images ?? []), ...(options.fileAttachments ?? []), ...textBlocks(text)];
  const contextNote = [options.contextNote?.trim(), missionGuidance?.trim()].filter(Boolean).join('\n\n');
  return [
    userMessage(content, isMeta),
    ...[revisionNote, contextNote].flatMap((note) => (note ? [userMessage(textBlocks(note), true)] : [])),
  ];
}

/** Returns the text of an unfinished answer as a message, or undefined if there is no text yet. */
export function interruptedAnswer(events: readonly NumberedEvent[]): AssistantMessage | undefined {
  const text = events.reduce(
    (said, { event }) => (event.type === 'assistant_text_delta' ? said + event.text : said),
    '',
  );
  if (text.trim() === '') return undefined;
  const content = textBlocks(`${text}\n\n${mt('turn.interrupted')}`);
  return { role: 'assistant', messageId: `msg_${randomUUID()}`, content };
}

function textBlocks(text: string): ContentBlock[] {
  return text ? [{ type: 'text', text }] : [];
}

function userMessage(content: ContentBlock[], isMeta?: true): NewUserMessage {
  return { role: 'user', messageId: `msg_${randomUUID()}`, ...(isMeta && { isMeta }), content };
}
