import { failureError } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import type { Session } from './accounts/session';
import type { SessionState } from './accounts/session-state';
import type { Stores } from './accounts/stores';
import type { CardBrokers } from './cards/card-brokers';
import { decidePlan } from './cards/plan-decision';
import { handleSendMessage } from './conversations/chat-send';
import type { ConversationNavigation } from './conversations/conversation-navigation';
import type { ConversationNews } from './conversations/conversation-news';
import type { HostManager } from './hosts/host-manager';
import type { HostReplacement } from './hosts/host-replacement';
import type { HostTransitions } from './hosts/host-transitions';

export interface ChatServices {
  state: SessionState;
  session: Session;
  hosts: HostManager;
  transitions: HostTransitions;
  replacement: HostReplacement;
  navigation: ConversationNavigation;
  news: ConversationNews;
  brokers: CardBrokers;
  stores: Stores;
}

/** Handles the page's requests about the sign-in, the conversation and its turns. */
export function chatHandlers(services: ChatServices) {
  const { state, session, hosts, transitions, replacement, navigation, news, brokers } = services;
  const { permissions } = services.stores;

  async function signedInHost(): Promise<AgentHost> {
    await transitions.waitForHostStateSettled(); // the conversation may be moving to a new host
    const host = state.getAuthState().signedIn ? hosts.front?.host : undefined;
    if (!host) throw failureError('Sign in first.', 'projectsLoading');
    return host;
  }

  return {
    async GET_AUTH_STATE() {
      await state.settled(); // otherwise the page would show the wrong screen during a sign-in
      return state.getAuthState();
    },
    START_SIGN_IN: () => void session.runSignInFlow(),
    SIGN_OUT: () => session.deactivateAgent(),
    SEND_MESSAGE: (request) => handleSendMessage(services, request),
    CANCEL_TURN(request) {
      const conversationId = isRecord(request) ? request.conversationId : undefined;
      const cancel = () => {
        const host = hosts.front?.host;
        if (!conversationId || conversationId === host?.getConversationId()) host?.cancelTurn();
      };
      if (hosts.front?.host.isBusy()) cancel();
      else void transitions.enqueueHostTransition(async () => cancel()); // a message may not have reached the host yet
    },
    UNSENT_TAKEN_BACK: (id) => hosts.front?.host.forgetUnsentMessage(id),
    QUEUE_WITHDRAW() {
      const message = replacement.withdrawQueuedTurn();
      if (!message) return null;
      const { id, text, attachments } = message;
      return { id, text, ...(attachments && { attachments }) };
    },
    APPROVAL_DECISION: brokers.decideApproval,
    ASK_CHOICE_DECISION: brokers.decideAskChoice,
    FILL_BLANKS_DECISION: brokers.decideFillBlanks,
    PLAN_DECISION: async (request) => decidePlan(await signedInHost(), request),
    UPDATE_PLAN_DRAFT: async (request) => (await signedInHost()).updatePlanDraft(request),
    PERMISSIONS_GET() {
      const project = hosts.currentWorkspaceRoot;
      return { project, ...permissions.getPermissions(project) };
    },
    PERMISSIONS_SET: (request) => permissions.applyPermissionsRequest(hosts.currentWorkspaceRoot, request),
    GET_HYDRATED_HISTORY: navigation.getHydratedHistory,
    FOLLOW_CONVERSATION: news.fetchForOpen,
    LIST_CONVERSATIONS: navigation.listConversationsForUi,
    CONVERSATION_SCOPE_INFO: navigation.conversationScopeInfo,
    SWITCH_CONVERSATION: ({ clientId }) => navigation.switchConversationTo(clientId),
    NEW_CONVERSATION: navigation.startNewConversation,
    DELETE_CONVERSATION: ({ clientId }) => navigation.deleteConversationById(clientId),
  } satisfies Partial<ChannelHandlers>;
}
