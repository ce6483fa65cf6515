import { buildHydratedHistoryPayload } from '@zolt/agent-runtime/conversations/hydrate-history';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { HydratedHistoryPayload } from '@zolt/agent-runtime/protocol';
import type { CardBrokers } from './card-brokers';

/** A host's conversation as the page redraws it, with everything that belongs to this very moment. */
export function hydratedHistoryOf(host: AgentHost, brokers: CardBrokers): HydratedHistoryPayload {
  return buildHydratedHistoryPayload(
    host.snapshotConversation(),
    host.isTurnInFlight(),
    host.getHydratedThroughSequence(),
    host.getStreamId(),
    host.getLastTerminalEvent(),
    brokers.livePendingCards(),
  );
}
