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
  /** The host itself wrote the message. */
  isMeta?: true;
  /** Tells the model which plan the student's message is about. */
  revisionNote?: string;
  missionGuidance?: string;
}

/** The messages that open a turn: what the student sent, then what the model must know beside it. */
export function openingMessages(opening: TurnOpening): OpeningMessages {
  const { text, options, isMeta, revisionNote, missionGuidance } = opening;
  const content = [...(options.images ?? []), ...(options.fileAttachments ?? []), ...textBlocks(text)];
  const contextNote = [options.contextNote?.trim(), missionGuidance?.trim()].filter(Boolean).join('\n\n');
  return [
    userMessage(content, isMeta),
    ...[revisionNote, contextNote].flatMap((note) => (note ? [userMessage(textBlocks(note), true)] : [])),
  ];
}

/** What the model had said of an answer that it could not end; nothing when it had not begun one. */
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
