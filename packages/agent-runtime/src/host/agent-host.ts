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
import { saidElsewhere } from '../conversations/said-elsewhere';
import { copyJson } from '../copy-json';
import { explain } from '../failure-log';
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
/** Room for the ten files that one message can bring. */
const MAX_ATTACHED_CHARS = 65_000;

const ALREADY_RUNNING = 'A turn is already running for this conversation.';

interface Turn {
  text: string;
  options: RunTurnOptions;
  /** Names the message that has waited for this turn. */
  queuedId?: string;
  /** The host itself wrote the message that starts this turn. */
  isMeta?: true;
  mode?: 'plan' | 'direct';
  planContext?: PlanTurnContext;
  directive?: TurnDirective;
}

/** What a running turn holds, and gives back at its end. */
interface ActiveTurn extends Reservation {
  /** The engine's id of the turn, once it has started. */
  id?: string;
  readonly clientAwaiting: boolean;
  readonly folder: FolderGuard;
  mayHaveMutated: boolean;
}

/**
 * Owns one live conversation: the only way to start, queue or cancel a turn, to decide a plan, to answer
 * a question and to read the record. It runs one turn at a time and keeps at most one message waiting.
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

  /** Names this host's events; another host of the same conversation has another id. */
  getStreamId(): string {
    return this.#streamId;
  }

  /** For the helpers that the agent starts. */
  createSubAgentApprovalGateway(): ApprovalGateway {
    return createApprovalGateway(this.getConversationId(), 'helper', this.#options);
  }

  /** Decides at once whether a message starts, waits or is refused; "start" leaves the running to the caller. */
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

  /** A message that has waited in vain, perhaps at an earlier host. */
  getUnsentMessage(): UnsentMessage | undefined {
    return this.isBusy() || this.#queue.peek() ? undefined : copyJson(this.#live.record.unsentMessage);
  }

  /** The student has it back. */
  forgetUnsentMessage(id: unknown): void {
    if (this.#queue.peek()?.id !== id) this.#live.forgetUnsent(id);
  }

  /** Goes on with a message that waited at another host of this conversation. */
  takeOverQueuedTurn(message: QueuedTurn): void {
    this.#live.keepUnsent(message);
    this.#queue.submit(message, true);
    this.#scheduleQueueDrain();
  }

  /** Ends the running turn and plan decision; a waiting message stays. */
  cancelTurn(): void {
    this.#turn?.cancel();
    this.#plans.decision?.cancel();
  }

  /** Retires the host: no waiting message starts here any more once this settles. */
  async cancelTurnAndWait(): Promise<void> {
    const dropped = this.#queue.seal();
    if (dropped) this.#options.onQueuedTurnDropped?.(dropped, 'host_retired');
    const running = [this.#turn?.released, this.#plans.decision?.released];
    this.cancelTurn();
    this.#live.catchUp(); // an app that quits may not wait for the end of the turn
    await Promise.all(running);
  }

  /** Lets messages wait again after a retirement that was called off. */
  reopen(): void {
    this.#queue.reopen();
  }

  /**
   * Goes on from what was said on another computer, given all that the cloud has of the conversation; tells whether
   * there was anything.
   */
  followCloud(inCloud: readonly ConversationMessage[]): boolean {
    const added = this.isBusy() ? [] : saidElsewhere(this.#live.record, inCloud);
    if (added.length === 0) return false;
    // Without a new question, it is the rest of an answer that broke off here: why it did still counts.
    if (added.some(({ role }) => role === 'user')) this.#lastTerminalEvent = undefined;
    this.#live.record.messages.push(...added);
    this.#live.messagesChanged();
    return true;
  }

  isTurnInFlight(): boolean {
    return this.#turn !== undefined;
  }

  /** Whether a turn runs or a plan decision holds the conversation. */
  isBusy(): boolean {
    return this.isTurnInFlight() || this.#plans.decision !== undefined;
  }

  isActiveTurnClientAwaiting(): boolean {
    return this.#turn?.clientAwaiting ?? false;
  }

  snapshotConversation(): Conversation {
    return copyJson(this.#live.record);
  }

  /** The last event whose effect the conversation record already holds. */
  getHydratedThroughSequence(): number {
    return this.#events.hydratedThroughSequence;
  }

  /** The number that the next event will have. */
  getNextSequence(): number {
    return this.#events.nextSequence;
  }

  /** The events that a reader of the record still misses. */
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

  /** Keeps what the workflow policy names before a turn. */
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
      // The revision that this turn was to replace would otherwise be out of the student's reach.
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
      this.#live.save(); // comes last: a failure must not keep the host busy
    }
  }

  /** Whoever comes back to a conversation whose host had to end still finds what was said. */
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

  /** After a stop there is no need for one: the turn only keeps what the student has said. */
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
    const plans =
      options.planMode === true ||
      phase === 'discovery' ||
      phase === 'plan_review' ||
      this.getPendingPlan() !== undefined ||
      policy?.currentBlock !== undefined ||
      directive.mode === 'plan';
    return plans ? 'plan' : 'direct';
  }

  /** Adds the turn's messages to the record. */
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
    if (event.type === 'turn_failed') explain('the turn', event);
    if (event.type === 'turn_completed' || event.type === 'turn_failed') {
      this.#lastTerminalEvent = copyJson(event);
    }
    this.#events.emit(event);
  }

  /** Starts the waiting message once whatever holds the conversation has let go of it. */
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
