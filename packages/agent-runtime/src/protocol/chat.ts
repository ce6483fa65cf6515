import type { MessageAttachment, UnsentMessage } from '@zolt/agent-protocol/conversation';
import type { FailureReport } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import type { WorkflowDecisionKind, WorkflowPhase } from '@zolt/agent-protocol/workflow-types';
import type { LifecycleEvent } from '@zolt/runner-core/engine-types';
import type {
  ApprovalRequestPayload,
  AskChoiceRequest,
  FillBlanksRequest,
  PlanReadyPayload,
  WorkflowBlockPayload,
} from './cards';
import { event, message, request } from './channel';

/** Sending, turns and conversations. */
export const chatChannels = {
  SEND_MESSAGE: request<[SendMessageRequest], SendMessageResult>(isSendMessageRequest, 'Invalid message.'),
  CANCEL_TURN: request<[CancelTurnRequest]>(),
  /** The page has put a message that waited in vain where it can be sent once more. */
  UNSENT_TAKEN_BACK: message<[id: string]>(),
  QUEUE_WITHDRAW: request<[], UnsentMessage | null>(),
  GET_HYDRATED_HISTORY: request<[], HydratedHistoryPayload | null>(),
  /** Brings what was said in the open conversation on another computer; answers whether there was anything. */
  FOLLOW_CONVERSATION: request<[], boolean>(),
  LIST_CONVERSATIONS: request<[], ConversationRow[]>(),
  CONVERSATION_SCOPE_INFO: request<[], ConversationScopeInfo>(),
  SWITCH_CONVERSATION: request<[ConversationChoice], HydratedHistoryPayload>(
    isConversationChoice,
    'Invalid conversation request.',
  ),
  NEW_CONVERSATION: request<[], HydratedHistoryPayload>(),
  DELETE_CONVERSATION: request<[ConversationChoice], DeleteConversationResult>(
    isConversationChoice,
    'Invalid conversation request.',
  ),

  QUEUE_EVENT: event<QueueEventPayload>(),
  STREAM_EVENT: event<StreamEventPayload>(),
  WEB_PROMPT: event<WebPromptPayload>(),
};

export interface CancelTurnRequest {
  conversationId: string;
}

export interface ConversationChoice {
  clientId: string;
}

export interface DeleteConversationResult {
  status: 'cancelled' | 'deleted';
  /** Of the new conversation that took the place of the deleted one on screen. */
  history?: HydratedHistoryPayload;
}

export interface SendMessageRequest {
  text: string;
  reasoningEffort?: string;
  planMode?: boolean;
  attachments?: MessageAttachment[];
}

export interface SendMessageResult extends Partial<FailureReport> {
  conversationId: string;
  /** Empty when the message was queued or refused. */
  turnId: string;
  stopReason: string;
  queued?: { id: string };
  queueFull?: true;
  /** What was said could not be saved on this computer yet, for want of room most of the time. */
  isUnsaved?: true;
}

/** The message that starts when the running turn has ended. */
export interface HydratedWaitingMessage {
  id: string;
  text: string;
  attachments?: HydratedAttachment[];
}

/** The host's own step beside the engine's: a turn waits for the project folder. */
export interface WorkspaceWaitEvent {
  type: 'workspace_wait';
  turnId: string;
  status: 'started' | 'ended';
}

export type HostLifecycleEvent = LifecycleEvent | WorkspaceWaitEvent;

export interface StreamEventPayload {
  conversationId: string;
  /** One per agent host. */
  streamId: string;
  /** Counts the host's events from 1. */
  sequence: number;
  event: HostLifecycleEvent;
  /** Present only while the page's own send waits for this turn. */
  clientAwaiting?: true;
}

export interface QueueEventPayload {
  conversationId: string;
  id: string;
  kind: 'started' | 'dropped';
  reason?: 'host_retired' | 'start_failed';
  /** The message, when it has not come into the conversation. */
  unsentMessage?: UnsentMessage;
}

/** A message from a paired web page, with the place of the event that will start its turn. */
export interface WebPromptPayload
  extends Pick<StreamEventPayload, 'conversationId' | 'streamId' | 'sequence'> {
  text: string;
}

export interface HydratedToolCall {
  name: string;
  toolUseId: string;
  status: 'ok' | 'running';
  /** Why a call that is over has not done its work; empty when the turn ended before it. */
  failure?: string;
}

export type HydratedAttachment =
  | { kind: 'image'; previewUrl: string; mediaType: string }
  | { kind: 'file'; fileName: string; relativePath: string };

export interface HydratedMessage {
  role: 'user' | 'assistant';
  text: string;
  toolCalls: HydratedToolCall[];
  attachments?: HydratedAttachment[];
  /** The turn was stopped here; the text only says so to the model. */
  stopReason?: 'repair_cap';
}

export interface PlanHistoryEntry {
  conversationId: string;
  planId: string;
  revision: number;
  planText: string;
  status: 'accepted' | 'cancelled';
}

export interface DecisionHistoryEntry {
  decisionId: string;
  requestId: string;
  requirementId?: string;
  kind: WorkflowDecisionKind;
  selected: string[];
  question?: string;
  header?: string;
  response?: string;
}

export interface HydratedWorkflowView {
  phase: WorkflowPhase;
  pendingPlan?: PlanReadyPayload;
  block?: WorkflowBlockPayload;
  pendingQuestion?: AskChoiceRequest;
  planHistory?: PlanHistoryEntry[];
  decisionHistory?: DecisionHistoryEntry[];
}

/** A conversation as the page redraws it, with a cursor into its host's live event stream. */
export interface HydratedHistoryPayload {
  conversationId: string;
  title: string;
  messages: HydratedMessage[];
  streamId?: string;
  /** The last event whose effect the messages already hold. */
  streamSequence?: number;
  /** What the host has told since then. */
  laterEvents?: StreamEventPayload[];
  terminalEvent?: LifecycleEvent;
  turnInFlight?: true;
  waitingMessage?: HydratedWaitingMessage;
  /** Has waited in vain, and can be sent once more. */
  unsentMessage?: UnsentMessage;
  pendingApprovals?: ApprovalRequestPayload[];
  pendingFillBlanks?: FillBlanksRequest;
  workflow?: HydratedWorkflowView;
}

export interface ConversationRow {
  serverId: string;
  clientId: string;
  title: string;
  lastSeenAt: string;
  scope?: string;
  running?: true;
  awaiting?: true;
}

export interface ConversationScopeInfo {
  scope: string;
  kind: 'mission' | 'free';
  packId: string | null;
  freeRoot: string;
}

function isSendMessageRequest(value: unknown): value is SendMessageRequest {
  return isRecord(value) && typeof value.text === 'string'; // attachments are looked at one by one later
}

function isConversationChoice(value: unknown): value is ConversationChoice {
  return isRecord(value) && typeof value.clientId === 'string';
}
