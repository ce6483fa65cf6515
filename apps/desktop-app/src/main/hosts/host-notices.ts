/*
 * Reports what happens in agent hosts to the page. A set of host callbacks forwards approvals,
 * plan changes and the fate of queued messages. Stream events are wrapped separately, with their
 * conversation, stream and sequence number, and the hydrated history wraps the events since its
 * snapshot in the same way.
 */
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { AgentHostOptions, QueuedTurn } from '@zolt/agent-runtime/host/types';
import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
import type {
  HostLifecycleEvent,
  QueueEventPayload,
  StreamEventPayload,
} from '@zolt/agent-runtime/protocol/chat';
import type { HostManager } from './host-manager';

type HostNotices = Pick<
  AgentHostOptions,
  | 'onAutoApproved'
  | 'onPlanReady'
  | 'onPlanStatusChanged'
  | 'onQueuedTurnStarting'
  | 'onQueuedTurnDropped'
  | 'onQueuedTurnFailed'
>;

/** Returns callbacks that report a host's events to the page. */
export function hostNotices(hosts: HostManager, sendToRenderer: SendToRenderer): HostNotices {
  const sendQueueEvent = ({ id }: QueuedTurn, fate: Omit<QueueEventPayload, 'conversationId' | 'id'>) => {
    const conversationId = hosts.front?.host.getConversationId() ?? '';
    sendToRenderer('QUEUE_EVENT', { conversationId, id, ...fate } satisfies QueueEventPayload);
  };
  return {
    onAutoApproved: (payload) => sendToRenderer('AUTO_APPROVED', payload),
    onPlanReady: (plan) => sendToRenderer('PLAN_READY', plan),
    onPlanStatusChanged: (status) => sendToRenderer('PLAN_STATUS_CHANGED', status),
    onQueuedTurnStarting: (message) => sendQueueEvent(message, { kind: 'started' }),
    onQueuedTurnDropped: (message) => sendQueueEvent(message, { kind: 'dropped', reason: 'host_retired' }),
    // To the page, this is a drop with another reason. The error itself goes only to the log.
    onQueuedTurnFailed(message, error, unsentMessage) {
      console.error('[ZOLT] queued turn failed to start:', error);
      sendQueueEvent(message, {
        kind: 'dropped',
        reason: 'start_failed',
        ...(unsentMessage && { unsentMessage }),
      });
    },
  };
}

export function streamEvent(
  host: AgentHost,
  event: HostLifecycleEvent,
  sequence: number,
): StreamEventPayload {
  // Reads the ids and the waiting state from the host at the time of the call, not at the time of
  // the event. `clientAwaiting` is left out instead of being sent as false.
  return {
    conversationId: host.getConversationId(),
    streamId: host.getStreamId(),
    sequence,
    event,
    ...(host.isActiveTurnClientAwaiting() && { clientAwaiting: true }),
  };
}
