import type {
  AskChoiceDecisionRequest,
  FillBlanksDecisionRequest,
} from '@zolt/agent-protocol/request-guards';
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import type {
  WorkflowDecisionKind,
  WorkflowPhase,
  WorkflowQuestion,
} from '@zolt/agent-protocol/workflow-types';
import type { LifecycleEvent } from '@zolt/runner-core/engine-types';

/** The messages between the page, the main process and the previewed page, by kind. */
const CHANNEL_KEYS = [
  // The page asks, the main process answers.
  'SEND_MESSAGE',
  'CANCEL_TURN',
  'APPROVAL_DECISION',
  'QUEUE_WITHDRAW',
  'PERMISSIONS_GET',
  'PERMISSIONS_SET',
  'PLAN_DECISION',
  'UPDATE_PLAN_DRAFT',
  'ASK_CHOICE_DECISION',
  'GET_AUTH_STATE',
  'START_SIGN_IN',
  'SIGN_OUT',
  'FILL_BLANKS_DECISION',
  'GET_HYDRATED_HISTORY',
  'LIST_CONVERSATIONS',
  'CONVERSATION_SCOPE_INFO',
  'SWITCH_CONVERSATION',
  'NEW_CONVERSATION',
  'DELETE_CONVERSATION',
  'SKILL_LIB_GET',
  'SKILL_LIB_INSTALL',
  'SKILL_LIB_UPDATE',
  'SKILL_LIB_REMOVE',
  'SKILL_LIB_IMPORT_FOLDER',
  'GET_MCP_STATUS',
  'LIST_BACKGROUND_SHELLS',
  'KILL_BACKGROUND_SHELL',
  'APP_INFO',
  'IMPORT_FOLDER',
  'POPUP_APP_MENU',
  'APPLY_UPDATE',
  'OPEN_EXTERNAL',
  'REVEAL_IN_FOLDER',
  'FEEDBACK_SUBMIT',
  'GET_OPEN_AT_LOGIN',
  'SET_OPEN_AT_LOGIN',
  'GET_OFFICE_STATUS',
  'PREVIEW_STATIC_ENSURE',
  'PREVIEW_STATIC_STOP',
  'PREVIEW_DEV_ENSURE',
  'PREVIEW_DEV_STOP',
  'WORKSPACE_LIST_DIR',
  'WORKSPACE_READ_FILE',
  'WORKSPACE_IMPORT_FILES',
  'GET_PROFILE',
  'GET_USAGE',
  'SYNC_LIST_LOCAL',
  'SYNC_LIST_REMOTE',
  'SYNC_NEW_PROJECT',
  'SYNC_OPEN_PROJECT',
  'SYNC_PUSH',
  'SYNC_PULL',
  'SYNC_GET_ACTIVE',
  'SYNC_SET_ACTIVE',
  'SYNC_PUBLISH',
  'SYNC_RESTORE_VERSION',
  'NOTES_GET',
  'NOTES_SAVE',
  'LEARNING_START_MISSION',
  'LEARNING_RUN_VALIDATORS',
  'LEARNING_COMPLETE_MISSION',
  'LEARNING_GET_STATE',
  'LEARNING_SET_SCAFFOLD',
  'LEARNING_HINT',
  'LEARNING_ABANDON_MISSION',
  'LEARNING_GET_ACTIVE',
  'LEARNING_PROVISION_TEMPLATE',
  'LEARNING_SAVE_ANSWER',
  'LEARNING_ARCHIVE',
  'LEARNING_FIND_PACK_FOLDER',
  'LEARNING_CLAIM_PACK_FOLDER',
  'LEARNING_WORLD_COVERS',
  'LEARNING_CONTENT_BUNDLE',
  // The page tells, nobody answers.
  'SET_THEME',
  'SET_LOCALE',
  'PREVIEW_VIEW_SHOW',
  'PREVIEW_VIEW_HIDE',
  'PREVIEW_VIEW_BOUNDS',
  'PREVIEW_VIEW_RELOAD',
  'PREVIEW_PICK_TOGGLE',
  'PREVIEW_NAV_BACK',
  'PREVIEW_NAV_FORWARD',
  // The main process tells the page.
  'QUEUE_EVENT',
  'STREAM_EVENT',
  'APPROVAL_REQUEST',
  'APPROVAL_CLOSED',
  'AUTO_APPROVED',
  'PLAN_READY',
  'PLAN_STATUS_CHANGED',
  'ASK_CHOICE_REQUEST',
  'ASK_CHOICE_CLOSED',
  'FILL_BLANKS_REQUEST',
  'FILL_BLANKS_CLOSED',
  'AUTH_STATE_CHANGED',
  'PREVIEW_OPEN',
  'BACKGROUND_SHELLS_CHANGED',
  'MENU_ACTION',
  'UPDATE_STATUS',
  'WORKSPACE_FILES_CHANGED',
  'WEB_PROMPT',
  'PREVIEW_VIEW_STATUS',
  'PREVIEW_ELEMENT_PICKED',
  'PREVIEW_NAV_STATE',
  'SYNC_STATUS_CHANGED',
  'SYNC_VERSION_CREATED',
  // Between the main process and the previewed page.
  'PREVIEW_PICK_MODE',
  'PREVIEW_PICKED',
] as const;

export type ChannelKey = (typeof CHANNEL_KEYS)[number];

export const IPC_CHANNELS = Object.freeze(
  Object.fromEntries(CHANNEL_KEYS.map((key) => [key, `zolt:${key.toLowerCase().replaceAll('_', '-')}`])),
) as Readonly<Record<ChannelKey, string>>;

// Sending and turns

export interface MessageAttachment {
  kind: 'image' | 'file';
  mediaType: string;
  data: string;
  fileName?: string;
}

export interface SendMessageRequest {
  text: string;
  reasoningEffort?: string;
  planMode?: boolean;
  attachments?: MessageAttachment[];
}

export interface SendMessageResult {
  conversationId: string;
  /** Empty when the message was queued or refused. */
  turnId: string;
  stopReason: string;
  errorMessage?: string;
  queued?: { id: string };
  queueFull?: true;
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
}

export interface WebPromptPayload {
  conversationId: string;
  text: string;
}

export interface AuthState {
  signedIn: boolean;
  source: 'none' | 'real' | 'dev';
}

// Approvals and permissions

export type SandboxSummary = { active: true } | { active: false; reason?: string };

export interface ApprovalDiffLine {
  kind: 'add' | 'remove' | 'context' | 'meta';
  text: string;
}

export interface ApprovalDiff {
  path: string;
  lines: ApprovalDiffLine[];
  added: number;
  removed: number;
  hiddenLines: number;
}

export interface ApprovalRequestPayload {
  conversationId: string;
  toolUseId: string;
  toolName: string;
  input: unknown;
  sandbox?: SandboxSummary;
  isShellTool?: boolean;
  rememberable?: boolean;
  definition: Pick<ToolDefinition, 'name' | 'description' | 'approvalPolicy'>;
  diff?: ApprovalDiff;
}

export interface ApprovalClosedPayload {
  conversationId: string;
  toolUseId: string;
}

export interface AutoApprovedPayload {
  conversationId: string;
  toolUseId: string;
  toolName: string;
  input: unknown;
  reason: string;
}

export type PermissionMode = 'ask' | 'acceptEdits' | 'auto';

export interface AllowRule {
  toolName: string;
  /** For shell tools: the one normalised command line that is allowed. */
  command?: string;
}

export interface PermissionsState {
  project: string;
  mode: PermissionMode;
  allowRules: AllowRule[];
}

export interface PermissionsSetRequest {
  action: 'setMode' | 'allow' | 'clear';
  mode?: PermissionMode;
  toolName?: string;
  input?: unknown;
  isShellTool?: boolean;
}

// Plans

export interface WorkflowBlockPayload {
  checkpoint: 'execution' | 'plan_ready' | 'compatibility';
  reason: string;
  requirementIds: string[];
}

export interface PlanReadyPayload {
  conversationId: string;
  planId: string;
  revision: number;
  planText: string;
  status: 'open';
  block?: WorkflowBlockPayload;
}

export interface PlanStatusPayload {
  conversationId: string;
  planId: string;
  revision: number;
  status: 'revising' | 'cancelled' | 'needs_input' | 'accepted' | 'error';
  planText?: string;
  errorMessage?: string;
  retryable?: boolean;
  block?: WorkflowBlockPayload;
}

// Questions and worksheets

export interface AskChoiceRequest {
  conversationId: string;
  requestId: string;
  questions: WorkflowQuestion[];
}

export interface FillBlank {
  id: string;
  type: 'text' | 'choice';
  placeholder?: string;
  suggestions?: string[];
  multiline?: true;
  options?: string[];
  allowOther?: true;
  optional?: true;
}

export interface FillBlanksRequest {
  conversationId: string;
  requestId: string;
  lines: { text: string }[];
  blanks: FillBlank[];
  title?: string;
  intro?: string;
  submitLabel?: string;
}

export interface CardClosedPayload {
  conversationId: string;
  requestId: string;
  reason: string;
  /** Only when the student's decision closed the card. */
  decision?: AskChoiceDecisionRequest | FillBlanksDecisionRequest;
}

// Conversations

export interface HydratedToolCall {
  name: string;
  toolUseId: string;
  status: 'ok' | 'running';
}

export type HydratedAttachment =
  | { kind: 'image'; previewUrl: string; mediaType: string }
  | { kind: 'file'; fileName: string; relativePath: string };

export interface HydratedMessage {
  role: 'user' | 'assistant';
  text: string;
  toolCalls: HydratedToolCall[];
  attachments?: HydratedAttachment[];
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
  /** The message that starts when the running turn has ended. */
  waitingMessage?: { id: string; text: string };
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

export interface DeleteConversationResult {
  status: 'cancelled' | 'deleted';
  /** Of the new conversation that took the place of the deleted one on screen. */
  history?: HydratedHistoryPayload;
}

export interface ConversationScopeInfo {
  scope: string;
  kind: 'mission' | 'free';
  packId: string | null;
  freeRoot: string;
}

// Work on the machine

export interface BackgroundShellSummary {
  id: string;
  command: string;
  pid?: number;
  status: 'running' | 'exited' | 'killed';
  previewUrl?: string;
  startedAt: number;
}

export interface PreviewOpenPayload {
  path?: string;
  url?: string;
}

// The app itself

export interface AppInfo {
  version: string;
  buildId: string;
  /** The operating system, such as "darwin", "win32" or "linux". */
  platform: string;
  workspaceRoot: string;
}

export type UpdateStatus =
  | { kind: 'idle' | 'checking' | 'error' }
  | { kind: 'downloading'; percent: number; version?: string }
  | { kind: 'ready'; version: string };
