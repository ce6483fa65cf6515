import { randomUUID } from 'node:crypto';
import type { SendMessageRequest, SendMessageResult } from '@zolt/agent-runtime/protocol/chat';
import type { SessionState } from '../accounts/session-state';
import type { HostManager } from '../hosts/host-manager';
import type { HostTransitions } from '../hosts/host-transitions';
import { joinNotes, localeDriftNote } from '../hosts/locale-drift';
import { takeAttachments } from './message-attachments';

export interface ChatSendServices {
  state: SessionState;
  hosts: HostManager;
  transitions: HostTransitions;
}

/** Hands a message to the agent on screen, and answers when its turn has ended or the message waits. */
export async function handleSendMessage(
  { state, hosts, transitions }: ChatSendServices,
  { text, reasoningEffort, planMode, attachments }: SendMessageRequest,
): Promise<SendMessageResult> {
  const account = state.captureReadySession();
  const conversationId = hosts.currentConversationId;
  if (conversationId === undefined) throw new Error('Sign in first.');
  const assertStillOnScreen = async () => {
    await transitions.waitForHostStateSettled(); // the conversation may just be getting a new host
    const isOnScreen = state.isReadySessionCurrent(account) && hosts.currentConversationId === conversationId;
    if (!isOnScreen) throw new Error('conversation_switched');
  };

  const { images, fileAttachments, note } = await takeAttachments(hosts.currentWorkspaceRoot, attachments);
  if (!text.trim() && images.length === 0 && fileAttachments.length === 0) {
    throw new Error('메시지 또는 첨부 파일이 필요합니다.');
  }
  await assertStillOnScreen();
  if (!hosts.front) throw new Error('Sign in first.');
  const { host, promptFacts } = hosts.front;

  const contextNote = joinNotes(note, localeDriftNote(promptFacts.locale));
  const options = {
    images,
    fileAttachments,
    ...(reasoningEffort && { reasoningEffort }),
    ...(planMode && { planMode }),
    ...(contextNote && { contextNote }),
  };
  const id = `q_${randomUUID()}`;
  const { status } = host.submitUserMessage({ id, text, options });
  if (status === 'queued') return { conversationId, turnId: '', stopReason: 'queued', queued: { id } };
  if (status === 'queue_full') return { conversationId, turnId: '', stopReason: 'queued', queueFull: true };

  const turn = { ...options, clientAwaiting: true };
  const { turnId, stopReason, errorMessage } = await host.runUserTurn(text, turn);
  await assertStillOnScreen();
  return { conversationId, turnId, stopReason, ...(errorMessage !== undefined && { errorMessage }) };
}
