import { randomUUID } from 'node:crypto';
import type { SendMessageRequest, SendMessageResult } from '@zolt/agent-runtime/protocol/chat';
import type { SessionState } from '../accounts/session-state';
import type { HostManager } from '../hosts/host-manager';
import { joinNotes, localeDriftNote } from '../hosts/locale-drift';
import { takeAttachments } from './message-attachments';

/** Hands a message to the agent on screen, and answers when its turn has ended or the message waits. */
export async function handleSendMessage(
  session: SessionState,
  hosts: HostManager,
  { text, reasoningEffort, planMode, attachments }: SendMessageRequest,
): Promise<SendMessageResult> {
  const account = session.captureReadySession();
  const { front } = hosts;
  if (!front) throw new Error('Sign in first.');
  const assertStillOnScreen = () => {
    const isOnScreen = session.isReadySessionCurrent(account) && hosts.front === front;
    if (!isOnScreen) throw new Error('conversation_switched');
  };

  const { images, fileAttachments, note } = await takeAttachments(front.workspaceRoot, attachments);
  if (!text.trim() && images.length === 0 && fileAttachments.length === 0) {
    throw new Error('메시지 또는 첨부 파일이 필요합니다.');
  }
  assertStillOnScreen();

  const contextNote = joinNotes(note, localeDriftNote(front.promptFacts.locale));
  const options = {
    images,
    fileAttachments,
    ...(reasoningEffort && { reasoningEffort }),
    ...(planMode && { planMode }),
    ...(contextNote && { contextNote }),
  };
  const { host } = front;
  const id = `q_${randomUUID()}`;
  const conversationId = host.getConversationId();
  const { status } = host.submitUserMessage({ id, text, options });
  if (status === 'queued') return { conversationId, turnId: '', stopReason: 'queued', queued: { id } };
  if (status === 'queue_full') return { conversationId, turnId: '', stopReason: 'queued', queueFull: true };

  const turn = { ...options, clientAwaiting: true };
  const { turnId, stopReason, errorMessage } = await host.runUserTurn(text, turn);
  assertStillOnScreen();
  return { conversationId, turnId, stopReason, ...(errorMessage !== undefined && { errorMessage }) };
}
