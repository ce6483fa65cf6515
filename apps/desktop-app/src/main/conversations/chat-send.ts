import { randomUUID } from 'node:crypto';
import { failureError } from '@zolt/agent-protocol/failures';
import type { SendMessageRequest, SendMessageResult } from '@zolt/agent-runtime/protocol/chat';
import type { TurnResult } from '@zolt/runner-core/engine-types';
import type { SessionState } from '../accounts/session-state';
import type { Stores } from '../accounts/stores';
import type { BuiltAgentHost, HostManager } from '../hosts/host-manager';
import type { HostTransitions } from '../hosts/host-transitions';
import { joinNotes, localeDriftNote } from '../hosts/locale-drift';
import { type TakenAttachments, takeAttachments } from './message-attachments';

export interface ChatSendServices {
  state: SessionState;
  hosts: HostManager;
  transitions: HostTransitions;
  stores: Pick<Stores, 'conversations'>;
}

/**
 * Sends a message to the agent on screen and waits until the turn has ended. If the agent is busy, returns earlier: the
 * message is queued, or the queue is full.
 */
export async function handleSendMessage(
  { state, hosts, transitions, stores }: ChatSendServices,
  request: SendMessageRequest,
): Promise<SendMessageResult> {
  const account = state.captureReadySession();
  const conversationId = hosts.currentConversationId;
  if (conversationId === undefined) throw failureError('Sign in first.', 'projectsLoading');
  const assertStillOnScreen = () => {
    const isOnScreen = !account.signal.aborted && hosts.isInFront(conversationId);
    if (!isOnScreen) throw failureError('conversation_switched', 'chatLeft');
  };

  // Waits for pending host changes, because the conversation may be getting a new host. Later changes wait for the
  // message, so that it stays in this conversation even if the student opens another one.
  const { decision, turn } = await transitions.enqueueHostTransition(async () => {
    assertStillOnScreen();
    const attachments = await takeAttachments(hosts.currentWorkspaceRoot, request.attachments);
    assertStillOnScreen(); // signing out does not wait for queued tasks
    return submit(hosts.front as BuiltAgentHost, request, attachments);
  });
  if (!turn) return { conversationId, turnId: '', stopReason: 'queued', ...decision };
  const { turnId, stopReason, errorMessage, failure } = await turn;
  await transitions.waitForHostStateSettled();
  assertStillOnScreen();
  return {
    conversationId,
    turnId,
    stopReason,
    ...(errorMessage !== undefined && { errorMessage, failure }),
    ...(stores.conversations.isUnsaved && { isUnsaved: true }),
  };
}

interface Submission {
  /** Set if the message has not started a turn. */
  decision?: Pick<SendMessageResult, 'queued' | 'queueFull'>;
  turn?: Promise<TurnResult>;
}

function submit(
  { host, promptFacts }: BuiltAgentHost,
  { text, reasoningEffort, planMode, attachments }: SendMessageRequest,
  { images, fileAttachments, note }: TakenAttachments,
): Submission {
  if (!text.trim() && images.length === 0 && fileAttachments.length === 0) {
    throw new Error('메시지 또는 첨부 파일이 필요합니다.');
  }
  const contextNote = joinNotes(note, localeDriftNote(promptFacts.locale));
  const options = {
    images,
    fileAttachments,
    ...(reasoningEffort && { reasoningEffort }),
    ...(planMode && { planMode }),
    ...(contextNote && { contextNote }),
  };
  const id = `q_${randomUUID()}`;
  const { status } = host.submitUserMessage({ id, text, options, ...(attachments && { attachments }) });
  if (status === 'queued') return { decision: { queued: { id } } };
  if (status === 'queue_full') return { decision: { queueFull: true } };
  return { turn: host.runUserTurn(text, { ...options, clientAwaiting: true }) };
}
