import type {
  ApprovalClosedPayload,
  ApprovalRequestPayload,
  AuthState,
  AutoApprovedPayload,
  HydratedAttachment,
  HydratedHistoryPayload,
  QueueEventPayload,
  StreamEventPayload,
  UpdateStatus,
  WebPromptPayload,
} from '@zolt/agent-runtime/protocol';
import type { Bridge } from '../../window-bridge/bridge';
import type { PageElements } from './elements';
import type { WorkGroup } from './work-group';

/** Everything that the chat's modules ask of each other; each record belongs to one file. */
export interface Verbs {
  session: SessionVerbs;
  turn: TurnVerbs;
  tools: ToolVerbs;
  history: HistoryVerbs;
  header: HeaderVerbs;
  userMenu: UserMenuVerbs;
  composer: ComposerVerbs;
  approvals: ApprovalVerbs;
}

export interface Page extends Verbs {
  readonly zolt: Bridge;
  readonly t: Translate;
  readonly el: PageElements;
}

export type Translate = (key: string, params?: Readonly<Record<string, string | number>>) => string;

/**
 * Builds one module of the chat. Building may read elements and page storage; calls to other modules,
 * listeners and first paints belong in `start`, which runs once every module is there.
 */
export type Make<K extends keyof Verbs> = (page: Page) => { verbs: Verbs[K]; start?: () => void };

/** Who is signed in, which conversation is open, whether its turn runs, and which events wait for its history. */
export interface SessionVerbs {
  readonly inflight: boolean;
  /** The open conversation. */
  readonly activeClientId: string | undefined;
  /** The agent host whose events are drawn. */
  readonly activeStreamId: string | undefined;
  /** Counts sign-in changes; an answer that an older one was waiting for is dropped. */
  readonly authGeneration: number;
  /** Counts navigations between conversations and projects, likewise. */
  readonly viewGeneration: number;
  /** Whether the open conversation's history has been drawn; until then nothing can be sent. */
  readonly initialHydrationReady: boolean;
  setActiveConversation(id: string | undefined): void;
  followStream(streamId: string | undefined): void;
  setInflight(on: boolean): void;
  updateSendState(): void;
  /** Runs the action now, or once the open conversation's history has been drawn. */
  dispatchUiEvent(action: () => void): void;
  /** Draws the open conversation anew; false when something newer has overtaken the request. */
  loadHydratedHistory(request?: HistoryRequest): Promise<boolean>;
  /** Every move to another conversation or folder starts with this; it holds sending and events back. */
  beginConversationNavigation(): Generations;
  /** Shows what is open in the folder that the agent has moved to. */
  rehydrateAfterWorkspaceSwap(viewGeneration: number): Promise<boolean>;
  /** Brings the open conversation back after a navigation that led nowhere. */
  recoverHydrationAfterNavigationFailure(generations: Generations): Promise<void>;
  /** Shows the screen that fits the sign-in state, and the conversation that is open. */
  main(): Promise<void>;
  handleAuthStateChange(state: AuthState): void;
  /** Draws the event now, or once the open conversation's history has been drawn. */
  receiveStreamEvent(payload: StreamEventPayload): void;
  handleWebPrompt(payload: WebPromptPayload): void;
  handleQueueEvent(payload: QueueEventPayload): void;
}

export interface Generations {
  viewGeneration: number;
  authGeneration: number;
}

export interface HistoryRequest {
  viewGeneration?: number;
  clearWhenEmpty?: boolean;
  fallbackTitle?: string;
}

/** The conversation column and what a running turn puts into it. */
export interface TurnVerbs {
  /** The turn being drawn. */
  readonly currentTurnId: string | undefined;
  handleStreamEvent(payload: StreamEventPayload): void;
  /** A turn will start that this page did not send itself; its host may be a new one. */
  expectTurn(): void;
  readonly column: HTMLElement | undefined;
  ensureConversationColumn(): HTMLElement;
  /** Adds to the column, always above the message that waits for its turn. */
  placeInColumn(column: HTMLElement, element: HTMLElement): void;
  appendUserMessage(text: string, attachments?: readonly BubbleAttachment[]): HTMLElement;
  /** One error line; a turn that is named gets only its first. */
  appendErrorMessage(text: string, turnId?: string): void;
  appendTruncationNotice(stopReason: string): void;
  scrollToBottom(): void;
  closeAssistantSegment(): void;
  finalizeReasoning(): void;
  showTurnStatus(): void;
  hideTurnStatus(): void;
  setTurnStatusLabel(label: string): void;
  /** The running clock of the activity line, and its words. */
  readonly elapsedText: string;
  readonly statusLabel: string;
  /** Shows the activity line's Details button while there is a group to open. */
  setRevealable(on: boolean): void;
  /** Removes the column and forgets the turn that was drawn in it. */
  clearColumn(): void;
}

export type BubbleAttachment = HydratedAttachment | NewAttachment;

export interface NewAttachment {
  kind: 'image' | 'file';
  fileName: string;
  mediaType: string;
  sizeBytes: number;
  previewUrl?: string;
}

/** The rows of a turn's tool calls, gathered in one group per turn. */
export interface ToolVerbs {
  upsertToolCall(call: ToolCallView): void;
  ensureWorkGroup(): WorkGroup;
  settleWorkGroup(options?: { remember?: boolean }): void;
  /** The running group, if any. */
  readonly activeWorkGroup: WorkGroup | undefined;
  /** Marks the call's row as run without asking, now or once it is drawn; the reason is for the student. */
  markAutoApproved(toolUseId: string, reason: string): void;
  /** Draws restored rows: a group made meanwhile has no clock and no turn. */
  whileRestoring(draw: () => void): void;
  /** Forgets the rows of a turn that has ended; their elements stay. */
  forgetRows(): void;
  /** Forgets rows and groups, for a column that goes away. */
  reset(): void;
}

export type ToolState = 'running' | 'ok' | 'error' | 'denied' | 'stopped';

export interface ToolCallView {
  toolUseId: string;
  toolName: string;
  state: ToolState;
  input?: unknown;
  note?: string;
  resultPreview?: string;
  count?: number;
}

/** Redraws a stored conversation. */
export interface HistoryVerbs {
  renderHistoryPayload(payload: HydratedHistoryPayload | undefined): void;
  clearConversationColumn(): void;
  showEmptyState(): void;
  attachEmptyStateIfBlank(): void;
  updateFirstScreen(): void;
}

export interface HeaderVerbs {
  setTitle(title: string): void;
  /** Gives a conversation without a title the one that its first message suggests. */
  adoptFirstMessage(text: string): void;
  showUpdateStatus(status: UpdateStatus): void;
}

export interface UserMenuVerbs {
  setUserPopover(open: boolean): void;
}

export interface ComposerVerbs {
  /** The message that waits for its turn. */
  readonly queuedMessageId: string | undefined;
  readonly queuedBubble: HTMLElement | undefined;
  /** Whether there is something to send and nothing that forbids it. */
  readonly isReadyToSend: boolean;
  send(): Promise<void>;
  /** Shows a message again that has been waiting since before the page was loaded. */
  restoreWaitingMessage(message: { id: string; text: string }): void;
  fillComposer(text: string): void;
  showToast(text: string): void;
  clearQueuedBubble(remove?: boolean): void;
  resetComposerForContextChange(): void;
  /** Takes the focus unless the student is writing or choosing somewhere else. */
  focus(): void;
}

/** Cards that ask whether a tool may run, and notes on those that ran without asking. */
export interface ApprovalVerbs {
  renderApprovalCard(request: ApprovalRequestPayload): void;
  closeApprovalCard(closed: ApprovalClosedPayload): void;
  renderAutoApprovedNotice(notice: AutoApprovedPayload): void;
  /** Forgets the cards of a column that goes away. */
  forgetCards(): void;
}
