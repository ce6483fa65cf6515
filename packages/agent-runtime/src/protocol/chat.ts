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

/** Messages, turns and conversations. */
export const chatChannels = {
  SEND_MESSAGE: request<[SendMessageRequest], SendMessageResult>(isSendMessageRequest, 'Invalid message.'),
  CANCEL_TURN: request<[CancelTurnRequest]>(),
  /** Sent when the page has put an unsent message back into the composer. */
  UNSENT_TAKEN_BACK: message<[id: string]>(),
  QUEUE_WITHDRAW: request<[], UnsentMessage | null>(),
  GET_HYDRATED_HISTORY: request<[], HydratedHistoryPayload | null>(),
  /** Fetches new messages of the open conversation from other computers. Returns whether there were any. */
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
  /** The new conversation that replaces the deleted one on screen. */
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
  /** The conversation could not be saved on this computer yet, for example because the disk is full. */
  isUnsaved?: true;
}

/** A queued message, which is sent when the running turn has ended. */
export interface HydratedWaitingMessage {
  id: string;
  text: string;
  attachments?: HydratedAttachment[];
}

/** Sent by the agent host, not the engine, while a turn waits for the project folder. */
export interface WorkspaceWaitEvent {
  type: 'workspace_wait';
  turnId: string;
  status: 'started' | 'ended';
}

export type HostLifecycleEvent = LifecycleEvent | WorkspaceWaitEvent;

export interface StreamEventPayload {
  conversationId: string;
  /** Identifies the agent host. */
  streamId: string;
  /** Counts the host's events from 1. */
  sequence: number;
  event: HostLifecycleEvent;
  /** Set while the page waits for the answer to the `SEND_MESSAGE` that started this turn. */
  clientAwaiting?: true;
}

export interface QueueEventPayload {
  conversationId: string;
  id: string;
  kind: 'started' | 'dropped';
  reason?: 'host_retired' | 'start_failed';
  /** Set if the message never reached the conversation. */
  unsentMessage?: UnsentMessage;
}

/** A message from a paired web page. `streamId` and `sequence` are those of the event that will start its turn. */
export interface WebPromptPayload
  extends Pick<StreamEventPayload, 'conversationId' | 'streamId' | 'sequence'> {
  text: string;
}

export interface HydratedToolCall {
  name: string;
  toolUseId: string;
  status: 'ok' | 'running';
  /** Why the call failed. Empty if the turn ended before the call did. */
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
  /** Set if the app stopped the turn after too many failed commands. `text` then holds a note for the model only. */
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

/** A conversation as the page renders it, with its position in the host's event stream. */
export interface HydratedHistoryPayload {
  conversationId: string;
  title: string;
  messages: HydratedMessage[];
  streamId?: string;
  /** The last event that `messages` already include. */
  streamSequence?: number;
  /** The host's events after `streamSequence`. */
  laterEvents?: StreamEventPayload[];
  terminalEvent?: LifecycleEvent;
  turnInFlight?: true;
  waitingMessage?: HydratedWaitingMessage;
  /** A queued message that never reached the conversation. The page puts it back into the composer. */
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
  return isRecord(value) && typeof value.text === 'string'; // attachments are checked later, one by one
}

function isConversationChoice(value: unknown): value is ConversationChoice {
  return isRecord(value) && typeof value.clientId === 'string';
}
