import { type DesktopToolName, EDIT_TOOLS } from '@zolt/agent-protocol/tools/tool-rules';
import { shortenText } from '@zolt/agent-protocol/whole-characters';
import type { HostLifecycleEvent, StreamEventPayload } from '@zolt/agent-runtime/protocol/chat';
import { wordsOf } from '../announcer';
import { attempt } from '../attempt';
import type { Needs, PageModule } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { createAnswer } from './answer';
import { answerActions } from './answer-actions';
import { markdown } from './markdown/lazy-markdown';
import type { GrowingMarkdown } from './markdown/markdown';
import { coerceTodos } from './todo-panel';
import { friendlyToolName, toolArg } from './work/tool-texts';

/** Renders the events of a running turn, such as its answers, its reasoning and its end. */
export interface TurnStream {
  /** The turn being rendered. */
  readonly currentTurnId: string | undefined;
  handleStreamEvent(payload: StreamEventPayload): void;
  /** Call this before a turn that this page did not start itself. Such a turn may come from a new agent host. */
  expectTurn(): void;
}

interface ReasoningBlock {
  element: HTMLElement;
  summary: HTMLElement;
  text: Text;
  startedAt: number;
}

/** Half a frame. Rendering that takes no longer may happen in every frame. */
const FAST_FRAME_MS = 8;
/** Limit for the beginning of an answer that screen readers announce. */
const MAX_ANNOUNCED_CHARS = 150;
/** Tools that wait for the student's answer. */
const QUESTION_TOOLS: ReadonlySet<string> = new Set<DesktopToolName>(['ask_choice', 'fill_blanks']);

export function createTurnStream(
  page: Needs<
    'activity' | 'announcer' | 'column' | 'conversation' | 'files' | 'queue' | 'stage' | 'todos' | 'tools'
  >,
): PageModule<TurnStream> {
  const { t } = page;
  let currentTurnId: string | undefined;
  let turnExpected = false;
  let turnChangedFiles = false;
  /** The text in the current bubble. Text after a tool call starts a new bubble. */
  let segment: GrowingMarkdown | undefined;
  /** The body of the turn's last bubble. */
  let answer: HTMLElement | undefined;
  let reasoning: ReasoningBlock | undefined;
  let isFrameScheduled = false;
  let isDrawn = true;

  function handleStreamEvent(payload: StreamEventPayload): void {
    if (!belongsHere(payload)) return;
    const { event } = payload;
    if (event.type === 'turn_started') {
      if (page.conversation.activeClientId !== payload.conversationId) {
        page.conversation.setActiveConversation(payload.conversationId);
      }
      page.conversation.followStream(payload.streamId);
    }
    currentTurnId ??= event.turnId;
    try {
      draw(event);
    } finally {
      if (event.type === 'turn_completed' || event.type === 'turn_failed') endTurn();
    }
  }

  /**
   * Whether to render the event. It has to come from the open conversation and its current agent host. Only the start
   * of a turn that this page waits for may come from elsewhere, and the page then switches to that host.
   */
  function belongsHere({ conversationId, streamId, event, clientAwaiting }: StreamEventPayload): boolean {
    const { activeClientId, activeStreamId, inflight } = page.conversation;
    const isStart = event.type === 'turn_started';
    const isAwaited = isStart && inflight && clientAwaiting === true;
    const isOpen = activeClientId === undefined || activeClientId === conversationId;
    const isFollowed = activeStreamId === undefined || activeStreamId === streamId;
    return isAwaited || (isOpen && (isFollowed || (isStart && turnExpected)));
  }

  /**
   * Whether the call ended only because the student stopped the turn. Questions and commands report a result even then.
   * But an edit that reports a result was really made.
   */
  function hasBeenStopped({ status, toolName }: { status: string; toolName: string }): boolean {
    return page.queue.isStopping && status !== 'denied' && !EDIT_TOOLS.has(toolName);
  }

  function draw(event: HostLifecycleEvent): void {
    switch (event.type) {
      case 'turn_started':
        page.tools.settleWorkGroup();
        currentTurnId = event.turnId;
        turnExpected = false;
        turnChangedFiles = false;
        answer = undefined;
        page.announcer.say(t('turn.working'));
        // After a reload, a queued message may start its turn without any action of this page.
        page.conversation.setInflight(true);
        break;
      case 'assistant_text_delta':
        finalizeReasoning();
        page.activity.setTurnStatusLabel(t('turn.writing'));
        segment ??= openSegment();
        segment.append(event.text);
        scheduleFrame();
        break;
      case 'reasoning_delta':
        page.activity.setTurnStatusLabel(t('reasoning.thinking'));
        reasoning ??= openReasoning();
        reasoning.text.appendData(event.text);
        scheduleFrame();
        break;
      case 'web_search':
        if (event.status === 'started') page.activity.setTurnStatusLabel(t('turn.searchingWeb'));
        else
          page.activity.setTurnStatusLabel(
            event.query ? t('turn.searchedWeb', { query: event.query }) : t('turn.working'),
          );
        break;
      case 'tool_call_awaiting_approval':
        finalizeReasoning(); // the agent waits for the student, so its thinking time ends
        closeAssistantSegment();
        page.activity.setTurnStatusLabel(t('tool.awaitingApproval'));
        page.tools.upsertToolCall({
          toolUseId: event.toolUseId,
          toolName: event.toolName,
          state: 'running',
          input: event.input,
          note: t('tool.awaitingApproval'),
        });
        break;
      case 'tool_call_started':
        if (event.toolName === 'todo_write') page.todos.renderTodos(coerceTodos(event.input));
        finalizeReasoning();
        closeAssistantSegment();
        page.activity.setTurnStatusLabel(toolLabel(event.toolName, event.input));
        page.tools.upsertToolCall({
          toolUseId: event.toolUseId,
          toolName: event.toolName,
          state: 'running',
          input: event.input,
        });
        break;
      case 'tool_call_resolved':
        page.tools.upsertToolCall({
          toolUseId: event.toolUseId,
          toolName: event.toolName,
          state: hasBeenStopped(event) ? 'stopped' : event.status,
          ...(event.resultPreview !== undefined && { resultPreview: event.resultPreview }),
        });
        if (event.status === 'ok' && EDIT_TOOLS.has(event.toolName)) {
          turnChangedFiles = true;
          page.stage.followNextChange();
          page.files.refreshViewedFileLive();
        }
        page.activity.setTurnStatusLabel(t('turn.working'));
        break;
      case 'workspace_wait':
        page.activity.setTurnStatusLabel(
          t(event.status === 'started' ? 'turn.waitingForFolder' : 'turn.working'),
        );
        break;
      case 'compaction_started':
        page.activity.setTurnStatusLabel(t('turn.compacting'));
        break;
      case 'compaction_completed':
      case 'compaction_failed':
        page.activity.setTurnStatusLabel(t('turn.working'));
        break;
      case 'turn_completed':
        finalizeReasoning();
        closeAssistantSegment();
        announceAnswer();
        page.column.appendTruncationNotice(event.stopReason);
        if (turnChangedFiles) showChangedFiles(event.turnId);
        break;
      case 'turn_failed':
        finalizeReasoning();
        closeAssistantSegment();
        page.column.appendFailure(event, event.turnId);
        break;
    }
  }

  function showChangedFiles(turnId: string): void {
    const openWork = createButton('text-button', t('stream.openWork'), page.stage.enterWork);
    answerActions(page.el.messages, turnId)?.prepend(openWork);
    page.files.refreshFilesAfterTurn();
  }

  function announceAnswer(): void {
    const words = answer && wordsOf(answer);
    if (words) page.announcer.say(t('stream.answered', { words: shortenText(words, MAX_ANNOUNCED_CHARS) }));
  }

  function endTurn(): void {
    attempt(() => page.tools.settleWorkGroup({ remember: true }));
    page.column.scrollToBottom(); // a work group with a failed step has just expanded
    page.conversation.setInflight(false);
  }

  function toolLabel(name: string, input: unknown): string {
    if (QUESTION_TOOLS.has(name)) return t('tool.awaitingAnswer');
    const tool = friendlyToolName(t, name);
    const arg = toolArg(t, name, input);
    return arg ? t('stream.toolWithArg', { tool, arg }) : t('turn.runningTool', { tool });
  }

  function openSegment(): GrowingMarkdown {
    const { bubble, body } = createAnswer(t);
    if (currentTurnId !== undefined) bubble.dataset.turnId = currentTurnId;
    answer = body;
    page.column.placeInColumn(bubble);
    page.column.scrollToBottom();
    return markdown.createGrowingMarkdown(body, t);
  }

  /**
   * Renders all text of a frame at once. After a slow frame, the next one waits equally long, so that the page can
   * handle incoming events.
   */
  function scheduleFrame(): void {
    isDrawn = false;
    if (isFrameScheduled) return;
    isFrameScheduled = true;
    requestAnimationFrame(drawFrame);
  }

  function drawFrame(): void {
    const startedAt = performance.now();
    isDrawn = true;
    attempt(() => {
      segment?.draw();
      page.column.scrollToBottom();
    });
    setTimeout(() => {
      const frameMs = performance.now() - startedAt; // the browser has painted by now
      setTimeout(allowNextFrame, frameMs - FAST_FRAME_MS);
    });
  }

  function allowNextFrame(): void {
    isFrameScheduled = false;
    if (!isDrawn) scheduleFrame();
  }

  function closeAssistantSegment(): void {
    const closed = segment;
    segment = undefined;
    if (!closed) return;
    closed.finish();
    page.column.scrollToBottom();
  }

  function openReasoning(): ReasoningBlock {
    closeAssistantSegment();
    const group = page.tools.ensureWorkGroup();
    const element = createPart('details', 'reasoning');
    element.dataset.state = 'running';
    const summary = createPart('summary', 'reasoning-summary', t('stream.thinking'));
    const body = createPart('div', 'reasoning-body');
    const text = document.createTextNode('');
    body.append(text);
    element.append(summary, body);
    group.adopt(element);
    group.markThought();
    page.column.scrollToBottom();
    return { element, summary, text, startedAt: Date.now() };
  }

  function finalizeReasoning(): void {
    if (!reasoning) return;
    const sec = Math.max(1, Math.floor((Date.now() - reasoning.startedAt) / 1000));
    reasoning.summary.textContent = t('reasoning.thoughtFor', { sec });
    delete reasoning.element.dataset.state;
    reasoning = undefined;
  }

  return {
    verbs: {
      get currentTurnId() {
        return currentTurnId;
      },
      handleStreamEvent,
      expectTurn() {
        turnExpected = true;
      },
    },
    turnEnded() {
      turnExpected = false; // the expected turn has ended or failed to start
      finalizeReasoning();
      closeAssistantSegment();
    },
    columnCleared() {
      segment = undefined;
      reasoning = undefined;
      currentTurnId = undefined;
      turnExpected = false;
      turnChangedFiles = false;
    },
  };
}
