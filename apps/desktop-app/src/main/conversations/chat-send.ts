import { randomUUID } from 'node:crypto';
import type { SendMessageRequest, SendMessageResult } from '@zolt/agent-runtime/protocol';
import type { SessionState } from '../accounts/session-state';
import type { HostManager } from '../hosts/host-manager';
import { joinNotes, localeDriftNote } from '../hosts/locale-drift';

/** Hands a message to the agent on screen, and answers when its turn has ended or the message waits. */
export async function handleSendMessage(
  session: SessionState,
  hosts: HostManager,
  { text, reasoningEffort, planMode }: SendMessageRequest,
): Promise<SendMessageResult> {
  const account = session.captureReadySession();
  const { front } = hosts;
  if (!front) throw new Error('Sign in first.');
  if (!text.trim()) throw new Error('메시지 또는 첨부 파일이 필요합니다.');

  const contextNote = joinNotes(localeDriftNote());
  const options = {
    ...(reasoningEffort && { reasoningEffort }),
    ...(planMode && { planMode }),
    ...(contextNote && { contextNote }),
  };
  const { host } = front;
  const id = `q_${randomUUID()}`;
  const conversationId = host.getConversationId();
  const decision = host.submitUserMessage({ id, text, options });
  if (decision.status === 'queued')
    return { conversationId, turnId: '', stopReason: 'queued', queued: { id } };
  if (decision.status === 'queue_full') {
    return { conversationId, turnId: '', stopReason: 'queued', queueFull: true };
  }

  const { turnId, stopReason, errorMessage } = await host.runUserTurn(text, {
    ...options,
    clientAwaiting: true,
  });
  if (!session.isReadySessionCurrent(account) || hosts.front !== front) {
    throw new Error('conversation_switched');
  }
  return { conversationId, turnId, stopReason, ...(errorMessage !== undefined && { errorMessage }) };
}
