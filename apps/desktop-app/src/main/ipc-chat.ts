import { isRecord } from '@zolt/agent-protocol/records';
import { applyPermissionsRequest, getPermissions } from '@zolt/agent-runtime/permission-store';
import type { HydratedHistoryPayload, SendMessageRequest } from '@zolt/agent-runtime/protocol';
import type { CardBrokers } from './card-brokers';
import { handleSendMessage } from './chat-send';
import { hydratedHistoryOf } from './host-history';
import type { RequestHandlers } from './ipc-handlers';
import type { Session } from './session';
import { getAuthState, type SessionState, waitForHostStateSettled } from './session-state';

export interface ChatServices {
  state: SessionState;
  session: Session;
  brokers: CardBrokers;
}

/** What the page asks about the sign-in, the conversation and its turns. */
export function chatRequests({ state, session, brokers }: ChatServices): RequestHandlers {
  async function getHydratedHistory(): Promise<HydratedHistoryPayload | null> {
    await waitForHostStateSettled(state);
    const host = state.sessionReady ? state.agentHost : undefined;
    return host ? hydratedHistoryOf(host, brokers) : null;
  }

  return {
    async GET_AUTH_STATE() {
      await state.sessionChain.idle(); // a page that asks while somebody signs in would show the wrong screen
      return getAuthState(state);
    },
    START_SIGN_IN: () => void session.runSignInFlow(),
    SIGN_OUT: () => session.deactivateAgent(),
    SEND_MESSAGE: (request) => handleSendMessage(state, request as SendMessageRequest),
    CANCEL_TURN(request) {
      const conversationId = isRecord(request) ? request.conversationId : undefined;
      const host = state.agentHost;
      if (!conversationId || conversationId === host?.getConversationId()) host?.cancelTurn();
    },
    QUEUE_WITHDRAW() {
      const message = state.agentHost?.withdrawQueuedTurn();
      return message ? { id: message.id, text: message.text } : null;
    },
    APPROVAL_DECISION: brokers.decideApproval,
    ASK_CHOICE_DECISION: brokers.decideAskChoice,
    FILL_BLANKS_DECISION: brokers.decideFillBlanks,
    PERMISSIONS_GET() {
      const project = state.currentWorkspaceRoot;
      return { project, ...getPermissions(project) };
    },
    PERMISSIONS_SET: (request) => applyPermissionsRequest(state.currentWorkspaceRoot, request),
    GET_HYDRATED_HISTORY: getHydratedHistory,
    LIST_CONVERSATIONS: () => [],
  };
}
