/*
 * Submits a message to the current host and follows its decision. A queued or refused message
 * returns at once with an empty `turnId`; otherwise the turn runs to its end, and its outcome is
 * returned only if session, host and folder are still the same.
 */
import { randomUUID } from 'node:crypto';
import type { SendMessageRequest, SendMessageResult } from '@zolt/agent-runtime/protocol';
import { joinNotes, localeDriftNote } from './locale-drift';
import { captureReadySession, isReadySessionCurrent, type SessionState } from './session-state';

/** Hands a message to the agent on screen, and answers when its turn has ended or the message waits. */
export async function handleSendMessage(
  state: SessionState,
  { text, reasoningEffort, planMode }: SendMessageRequest,
): Promise<SendMessageResult> {
  const session = captureReadySession(state);
  const { agentHost: host, currentWorkspaceRoot } = state;
  if (!host) throw new Error('Sign in first.');
  // Text of only spaces is rejected too, but accepted text is passed on untrimmed.
  if (!text.trim()) throw new Error('메시지 또는 첨부 파일이 필요합니다.');

  const contextNote = joinNotes(localeDriftNote());
  const options = {
    ...(reasoningEffort && { reasoningEffort }),
    ...(planMode && { planMode }),
    ...(contextNote && { contextNote }),
  };
  const id = `q_${randomUUID()}`;
  const conversationId = host.getConversationId();
  // This only decides: unless the message is queued or refused, `runUserTurn` below must start the
  // turn.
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
  // All three may change during the await, so they are compared with the values captured at the
  // start.
  const isStillOnScreen =
    isReadySessionCurrent(state, session) &&
    state.agentHost === host &&
    state.currentWorkspaceRoot === currentWorkspaceRoot;
  if (!isStillOnScreen) throw new Error('conversation_switched');
  return { conversationId, turnId, stopReason, ...(errorMessage !== undefined && { errorMessage }) };
}
