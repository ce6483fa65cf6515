import { randomUUID } from 'node:crypto';
import type { Conversation, ConversationMessage, UnsentMessage } from '@zolt/agent-protocol/conversation';
import { failureError, reportOf } from '@zolt/agent-protocol/failures';
import type {
  AskChoiceDecisionRequest,
  PlanDecisionRequest,
  PlanDraftUpdateRequest,
} from '@zolt/agent-protocol/request-guards';
import type { WorkflowState } from '@zolt/agent-protocol/workflow-types';
import { runAgentLoop } from '@zolt/runner-core/agent-loop';
import type { ApprovalGateway, LifecycleEvent, TurnResult } from '@zolt/runner-core/engine-types';
import { buildPlanPromptAddendum, filterReadOnlyTools } from '@zolt/runner-core/workflow/plan-mode';
import { DEFAULT_WORKFLOW_POLICY, type TurnDirective } from '@zolt/runner-core/workflow/workflow-state';
import { createApprovalGateway } from '../approvals/approval-gateway';
import { messagesFromOtherComputers } from '../conversations/messages-from-other-computers';
import { copyJson } from '../copy-json';
import { failureOrLog } from '../failure-log';
import type { AskChoiceRequest, PlanDraftUpdateResult, PlanReadyPayload } from '../protocol/cards';
import { raceAbort } from '../race-abort';
import { createFolderGuard, type FolderGuard, mutatingToolNamesOf } from './folder-guard';
import { createLiveConversation, type LiveConversation } from './live-conversation';
import { rememberGuidance, withoutPassedNotes } from './passed-notes';
import { createReservation, type Reservation } from './reservation';
import { createTurnEvents, type NumberedEvent, type TurnEvents } from './turn-events';
import { interruptedAnswer, type OpeningMessages, openingMessages } from './turn-messages';
import { TurnQueue } from './turn-queue';
import type {
  AgentHostOptions,
  NewMessage,
  PlanDecisionResult,
  QueueDecision,
  QueuedTurn,
  RunTurnOptions,
} from './types';
import {
  buildRevisionMessage,
  type PlanTurnContext,
  recentUserMessageTexts,
  recoverInterruptedWorkflow,
} from './workflow/plan-ledger';
import { createPlanReview, type PlanReview } from './workflow/plan-review';
import { recordAnswer, recordQuestion } from './workflow/question-ledger';
import {
  applyTurnDirective,
  buildPolicyPromptAddendum,
  hasPolicyData,
} from './workflow/workflow-policy-gate';

export const MAX_ITERATIONS_PER_TURN = 50;
/** Limit for the total text of all attachments. Large enough for the ten files that one message can have. */
const MAX_ATTACHED_CHARS = 65_000;

const ALREADY_RUNNING = 'A turn is already running for this conversation.';

interface Turn {
  text: string;
  options: RunTurnOptions;
  /** Id of the queued message that starts this turn. */
  queuedId?: string;
  /** Whether the host, not the student, wrote the message that starts this turn. */
  isMeta?: true;
  mode?: 'plan' | 'direct';
  planContext?: PlanTurnContext;
  directive?: TurnDirective;
}

/** A running turn, with what it must release at its end. */
interface ActiveTurn extends Reservation {
  /** The engine's id of the turn, once it has started. */
  id?: string;
  readonly clientAwaiting: boolean;
  readonly folder: FolderGuard;
  mayHaveMutated: boolean;
}

/**
 * Runs the turns of one conversation: one at a time, with at most one more message waiting. All changes to the live
 * conversation go through its host.
 */
export class AgentHost {
  readonly #options: AgentHostOptions;
  readonly #streamId = `stream_${randomUUID()}`;
  readonly #mutatingToolNames: ReadonlySet<string>;
  readonly #events: TurnEvents;
  readonly #live: LiveConversation;
  readonly #plans: PlanReview;
  readonly #queue = new TurnQueue();
  #turn: ActiveTurn | undefined;
  #lastTurnMayHaveMutated = false;
  #lastTerminalEvent: LifecycleEvent | undefined;

  constructor(options: AgentHostOptions) {
    this.#options = options;
    this.#mutatingToolNames = mutatingToolNamesOf(options.tools);
    this.#events = createTurnEvents((event, sequence) => options.onLifecycleEvent(event, sequence));
    this.#live = createLiveConversation(options.initialConversation ?? createEmptyConversation(), {
      onChanged: () => this.#events.markSnapshot(),
      save: () => options.onConversationChanged?.(this.#live.record),
    });
    this.#plans = createPlanReview({
      ...options,
      live: this.#live,
      policy: this.#policy,
      isTurnInFlight: () => this.isTurnInFlight(),
      runTurn: (turn) => this.#runTurn({ ...turn, isMeta: true }),
      prepareTurn: async (userText, signal) => {
        const directive = await this.#askForDirective(userText, false, signal);
        this.applyTurnDirective(directive);
        return directive;
      },
      lastTurnMayHaveMutated: () => this.#lastTurnMayHaveMutated,
      onDecisionEnded: () => this.#scheduleQueueDrain(),
    });
    const { workflow } = this.#live;
    if (recoverInterruptedWorkflow(workflow, new Date().toISOString(), options.workflowScopeId)) {
      this.#live.workflowChanged();
    }
  }

  getConversationId(): string {
    return this.#live.record.id;
  }

  /** Identifies this host's events. Every host has its own id, even for the same conversation. */
  getStreamId(): string {
    return this.#streamId;
  }

  createSubAgentApprovalGateway(): ApprovalGateway {
    return createApprovalGateway(this.getConversationId(), 'helper', this.#options);
  }

  /**
   * Queues the message if the host is busy and no other message is queued. If the status is "start", the caller must
   * run the turn itself.
   */
  submitUserMessage(message: NewMessage): QueueDecision {
    const decision = this.#queue.submit({ ...message, queuedAt: new Date().toISOString() }, this.isBusy());
    if (decision.status === 'queued') this.#live.keepUnsent(message);
    return decision;
  }

  async runUserTurn(text: string, options: RunTurnOptions = {}): Promise<TurnResult> {
    if (this.isBusy()) throw failureError(ALREADY_RUNNING, 'stillWorking');
    return this.#runTurn({ text, options });
  }

  peekQueuedTurn(): QueuedTurn | undefined {
    return this.#queue.peek();
  }

  withdrawQueuedTurn(reason = 'withdrawn'): QueuedTurn | undefined {
    const message = this.#queue.drop(reason)?.message;
    if (message) this.#live.forgetUnsent(message.id);
    return message;
  }

  /** Returns a queued message that never reached the conversation, such as one left by an earlier host. */
  getUnsentMessage(): UnsentMessage | undefined {
    return this.isBusy() || this.#queue.peek() ? undefined : copyJson(this.#live.record.unsentMessage);
  }

  /** Call this once the message is back in the composer. */
  forgetUnsentMessage(id: unknown): void {
    if (this.#queue.peek()?.id !== id) this.#live.forgetUnsent(id);
  }

  /** Queues a message that was waiting at another host of this conversation. */
  takeOverQueuedTurn(message: QueuedTurn): void {
    this.#live.keepUnsent(message);
    this.#queue.submit(message, true);
    this.#scheduleQueueDrain();
  }

  /** Cancels the running turn and plan decision. A queued message stays. */
  cancelTurn(): void {
    this.#turn?.cancel();
    this.#plans.decision?.cancel();
  }

  /**
   * Retires the host: drops the queued message and queues no more, cancels the running turn and plan decision, and
   * waits for their end.
   */
  async cancelTurnAndWait(): Promise<void> {
    const dropped = this.#queue.seal();
    if (dropped) this.#options.onQueuedTurnDropped?.(dropped, 'host_retired');
    const running = [this.#turn?.released, this.#plans.decision?.released];
    this.cancelTurn();
    this.#live.catchUp(); // saves now, because the app may quit before the turn has ended
    await Promise.all(running);
  }

  /** Lets messages be queued again, for a host that stays in use after `cancelTurnAndWait`. */
  reopen(): void {
    this.#queue.reopen();
  }

  /**
   * Adds messages that were written on other computers. `inCloud` contains all messages that the cloud has of this
   * conversation. Returns whether any were added.
   */
  followCloud(inCloud: readonly ConversationMessage[]): boolean {
    const added = this.isBusy() ? [] : messagesFromOtherComputers(this.#live.record, inCloud);
    if (added.length === 0) return false;
    // Without a new question, these messages only complete an answer that was interrupted here. The event that ended
    // its turn then stays valid.
    if (added.some(({ role }) => role === 'user')) this.#lastTerminalEvent = undefined;
    this.#live.record.messages.push(...added);
    this.#live.messagesChanged();
    return true;
  }

  isTurnInFlight(): boolean {
    return this.#turn !== undefined;
  }

  /** Whether the running turn has held the project folder. Otherwise, it has changed no files. */
  hasHeldFolder(): boolean {
    return this.#turn?.folder.hasBeenHeld() ?? false;
  }

  /** Whether a turn or a plan decision is in progress. */
  isBusy(): boolean {
    return this.isTurnInFlight() || this.#plans.decision !== undefined;
  }

  isActiveTurnClientAwaiting(): boolean {
    return this.#turn?.clientAwaiting ?? false;
  }

  snapshotConversation(): Conversation {
    return copyJson(this.#live.record);
  }

  /** Number of the last event that the conversation record includes. */
  getHydratedThroughSequence(): number {
    return this.#events.hydratedThroughSequence;
  }

  getNextSequence(): number {
    return this.#events.nextSequence;
  }

  /** Events that the conversation record does not include yet. */
  getEventsSinceSnapshot(): readonly NumberedEvent[] {
    return this.#events.sinceSnapshot();
  }

  getLastTerminalEvent(): LifecycleEvent | undefined {
    return copyJson(this.#lastTerminalEvent);
  }

  getPendingPlan(): PlanReadyPayload | undefined {
    return this.#plans.pendingPlan();
  }

  updatePlanDraft(request: PlanDraftUpdateRequest): PlanDraftUpdateResult {
    return this.#plans.updateDraft(request);
  }

  decidePlan(request: PlanDecisionRequest): Promise<PlanDecisionResult> {
    return this.#plans.decide(request);
  }

  beginQuestion(question: Pick<AskChoiceRequest, 'requestId' | 'questions'>): void {
    this.commitWorkflow((workflow) => recordQuestion(workflow, question, new Date().toISOString()));
  }

  completeQuestion(decision: AskChoiceDecisionRequest): void {
    if (this.#live.workflow.pendingQuestion?.requestId !== decision.requestId) return;
    this.commitWorkflow((workflow) => recordAnswer(workflow, decision, new Date().toISOString()));
  }

  commitWorkflow(change: (workflow: WorkflowState) => void): void {
    this.#live.commitWorkflow(change);
  }

  /** Saves the policy data of a turn directive, if it has any. */
  applyTurnDirective(directive: TurnDirective): void {
    if (hasPolicyData(directive)) this.commitWorkflow((state) => applyTurnDirective(state, directive));
  }

  get #policy() {
    return this.#options.workflowPolicy ?? DEFAULT_WORKFLOW_POLICY;
  }

  async #runTurn(turn: Turn): Promise<TurnResult> {
    if (this.#turn) throw failureError(ALREADY_RUNNING, 'stillWorking');
    const active = this.#reserveTurn(turn.options);
    const { text, options } = turn;
    let plan = turn.planContext;
    try {
      const directive = turn.directive ?? (await this.#directiveOf(turn, active.signal));
      this.applyTurnDirective(directive);
      const mode = turn.mode ?? this.#modeOf(options, directive);
      if (mode === 'plan') plan ??= this.#plans.preparePlanTurn(text);
      const opening = this.#openTurn(turn, plan);
      const result = await this.#runLoop(options, mode, directive, active, opening);
      if (this.#queue.isSealed()) this.#keepInterruptedAnswer();
      if (plan) await this.#plans.closePlanTurn(plan, result, opening[0].messageId, active.signal);
      return result;
    } catch (error) {
      // Without this, the student could no longer reach the revision that this turn was to replace.
      if (plan?.previousRevision && !this.getPendingPlan()) {
        this.#plans.restorePlanAfterFailedRevision(plan, reportOf(error));
      }
      throw error;
    } finally {
      await active.folder.release();
      this.#lastTurnMayHaveMutated = active.mayHaveMutated;
      this.#turn = undefined;
      active.release();
      this.#scheduleQueueDrain();
      this.#live.save(); // comes last: the host must not stay busy if this fails
    }
  }

  /** Adds an unfinished answer to the record, so that the student still finds it after the host was retired. */
  #keepInterruptedAnswer(): void {
    const answer = interruptedAnswer(this.#events.sinceSnapshot());
    if (answer) this.#live.record.messages.push(answer);
  }

  #reserveTurn(options: RunTurnOptions): ActiveTurn {
    const reservation = createReservation();
    const turn: ActiveTurn = {
      ...reservation,
      clientAwaiting: options.clientAwaiting === true,
      mayHaveMutated: false,
      folder: createFolderGuard({
        ...this.#options,
        mutatingToolNames: this.#mutatingToolNames,
        signal: reservation.signal,
        onWait: (status) => {
          if (turn.id) this.#events.emit({ type: 'workspace_wait', turnId: turn.id, status });
        },
      }),
    };
    this.#turn = turn;
    this.#lastTerminalEvent = undefined;
    return turn;
  }

  /** Returns a default directive if the turn is cancelled, since the turn then only records the student's message. */
  #directiveOf({ text, options }: Turn, signal: AbortSignal): Promise<TurnDirective> {
    return this.#askForDirective(text, options.planMode === true, signal).catch((error) => {
      if (signal.aborted) return { mode: 'direct' };
      throw error;
    });
  }

  /** Asks the workflow policy how a turn should run. */
  async #askForDirective(
    userText: string,
    requestedPlanMode: boolean,
    signal: AbortSignal,
  ): Promise<TurnDirective> {
    const { record, workflow } = this.#live;
    const { workflowScopeId: scopeId } = this.#options;
    return raceAbort(
      Promise.resolve(
        this.#policy.prepareTurn({
          userText,
          requestedPlanMode,
          phase: workflow.phase,
          hasPendingPlan: this.getPendingPlan() !== undefined,
          workflow: copyJson(workflow),
          recentUserMessages: recentUserMessageTexts(record),
          ...(scopeId && { scopeId }),
          signal,
        }),
      ),
      signal,
      'cancelled',
    );
  }

  #modeOf(options: RunTurnOptions, directive: TurnDirective): 'plan' | 'direct' {
    const { phase, policy } = this.#live.workflow;
    const isPlanTurn =
      options.planMode === true ||
      phase === 'discovery' ||
      phase === 'plan_review' ||
      this.getPendingPlan() !== undefined ||
      policy?.currentBlock !== undefined ||
      directive.mode === 'plan';
    return isPlanTurn ? 'plan' : 'direct';
  }

  /** Adds the turn's opening messages to the record. */
  #openTurn({ text, options, queuedId, isMeta }: Turn, plan: PlanTurnContext | undefined): OpeningMessages {
    const missionGuidance = this.#options.missionGuidance?.();
    const messages = openingMessages({
      text,
      options,
      ...(isMeta && { isMeta }),
      ...(!isMeta &&
        plan?.basePlanText !== undefined && { revisionNote: buildRevisionMessage(plan.basePlanText, text) }),
      ...(missionGuidance && { missionGuidance }),
    });
    const { record } = this.#live;
    record.messages.push(...messages);
    if (record.unsentMessage?.id === queuedId) delete record.unsentMessage;
    if (missionGuidance) rememberGuidance(record, missionGuidance);
    this.#live.messagesChanged();
    return messages;
  }

  #runLoop(
    turnOptions: RunTurnOptions,
    mode: 'plan' | 'direct',
    directive: TurnDirective,
    active: ActiveTurn,
    opening: OpeningMessages,
  ): Promise<TurnResult> {
    const { provider, model, tools, systemPrompt } = this.#options;
    const { onBehalfOf, reasoningEffort } = turnOptions;
    const learningContext = turnOptions.learningContext ?? this.#options.learningContext?.();
    const isPlanTurn = mode === 'plan';
    const prompt = [
      systemPrompt,
      isPlanTurn && buildPlanPromptAddendum(),
      buildPolicyPromptAddendum(directive),
    ];
    return runAgentLoop({
      conversation: this.#live.record,
      provider,
      model,
      toolHost: active.folder.toolHost,
      approvalGateway: createApprovalGateway(this.getConversationId(), 'agent', this.#options),
      systemPrompt: prompt.filter(Boolean).join('\n\n'),
      maxIterations: MAX_ITERATIONS_PER_TURN,
      attachments: { budget: { totalCharCap: MAX_ATTACHED_CHARS } },
      signal: active.signal,
      emit: (event) => this.#announce(active, event),
      tools: isPlanTurn ? filterReadOnlyTools(tools) : tools,
      ...(onBehalfOf && { onBehalfOf }),
      ...(learningContext && { learningContext }),
      ...(reasoningEffort && { generation: { reasoningEffort } }),
      shortenHistory: (messages) => this.#withoutPassedNotes(messages, opening),
      onMessageAppended: () => this.#live.messageAppended(),
    });
  }

  #withoutPassedNotes(
    messages: readonly ConversationMessage[],
    turnOpening: readonly ConversationMessage[],
  ): ConversationMessage[] {
    const { passingNotes = [], missionGuidance } = this.#options;
    const guidance = missionGuidance?.()?.trim();
    return withoutPassedNotes(messages, {
      turnOpening,
      guidanceStarts: this.#live.record.guidanceStarts,
      passingTexts: guidance ? [guidance, ...passingNotes] : passingNotes,
    });
  }

  #announce(active: ActiveTurn, event: LifecycleEvent): void {
    if (event.type === 'turn_started') active.id = event.turnId;
    if (event.type === 'tool_call_started' && this.#mutatingToolNames.has(event.toolName)) {
      active.mayHaveMutated = true;
    }
    if (event.type === 'turn_failed') failureOrLog('the turn', event);
    if (event.type === 'turn_completed' || event.type === 'turn_failed') {
      this.#lastTerminalEvent = copyJson(event);
    }
    this.#events.emit(event);
  }

  /** Starts the queued message, unless a turn or a plan decision is still in progress. */
  #scheduleQueueDrain(): void {
    queueMicrotask(() => {
      const next = this.isBusy() ? undefined : this.#queue.take();
      if (!next) return;
      this.#options.onQueuedTurnStarting?.(next);
      const { id: queuedId, text, options } = next;
      this.#runTurn({ text, options, queuedId }).catch((error) =>
        this.#options.onQueuedTurnFailed?.(next, error, this.#live.record.unsentMessage),
      );
    });
  }
}

export function createEmptyConversation(): Conversation {
  const now = new Date().toISOString();
  return {
    id: `conv_${randomUUID()}`,
    title: 'New conversation',
    createdAt: now,
    updatedAt: now,
    messages: [],
  };
}
