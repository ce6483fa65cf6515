import {
  buildHydratedHistoryPayload,
  hydratedAttachmentOf,
} from '@zolt/agent-runtime/conversations/hydrate-history';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { QueuedTurn } from '@zolt/agent-runtime/host/types';
import type { HydratedHistoryPayload, HydratedWaitingMessage } from '@zolt/agent-runtime/protocol/chat';
import type { CardBrokers } from '../cards/card-brokers';
import { streamEvent } from './host-notices';

/** Returns a host's conversation for the page to render, including open cards and the queued message. */
export function hydratedHistoryOf(host: AgentHost, brokers: CardBrokers): HydratedHistoryPayload {
  const history = buildHydratedHistoryPayload(
    host.snapshotConversation(),
    host.isTurnInFlight(),
    host.getHydratedThroughSequence(),
    host.getStreamId(),
    host.getLastTerminalEvent(),
    brokers.livePendingCards(),
  );
  const waiting = host.peekQueuedTurn();
  const unsentMessage = host.getUnsentMessage();
  return {
    ...history,
    // Included here, because a page that is still loading would get separate events too late.
    laterEvents: host
      .getEventsSinceSnapshot()
      .map(({ event, sequence }) => streamEvent(host, event, sequence)),
    ...(waiting && { waitingMessage: waitingMessageOf(waiting) }),
    ...(unsentMessage && { unsentMessage }),
  };
}

function waitingMessageOf({ id, text, options }: QueuedTurn): HydratedWaitingMessage {
  const { images = [], fileAttachments = [] } = options;
  return { id, text, attachments: [...images, ...fileAttachments].flatMap(hydratedAttachmentOf) };
}
