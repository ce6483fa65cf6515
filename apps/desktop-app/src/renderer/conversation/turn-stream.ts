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

/** What a running turn puts into the column: its words, its thoughts, and its end. */
export interface TurnStream {
  /** The turn being drawn. */
  readonly currentTurnId: string | undefined;
  handleStreamEvent(payload: StreamEventPayload): void;
  /** A turn will start that this page did not send itself; its host may be a new one. */
  expectTurn(): void;
}

interface ReasoningBlock {
  element: HTMLElement;
  summary: HTMLElement;
  text: Text;
  startedAt: number;
}

/** What takes no longer than half a frame may come with every frame. */
const UNHURRIED_FRAME_MS = 8;
/** Of the answer, whoever only listens hears the beginning at once. */
const SPOKEN_CHARS = 150;
/** Tools that run for as long as the student thinks. */
const QUESTIONS: ReadonlySet<string> = new Set<DesktopToolName>(['ask_choice', 'fill_blanks']);

export function createTurnStream(
  page: Needs<
    'activity' | 'announcer' | 'column' | 'conversation' | 'files' | 'queue' | 'stage' | 'todos' | 'tools'
  >,
): PageModule<TurnStream> {
  const { t } = page;
  let currentTurnId: string | undefined;
  let turnExpected = false;
  let turnChangedFiles = false;
  /** The answer's text since the last tool call; what follows a tool starts a new bubble below it. */
  let segment: GrowingMarkdown | undefined;
  /** Where the turn has written last. */
  let answer: HTMLElement | undefined;
  let reasoning: ReasoningBlock | undefined;
  let frameBooked = false;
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
   * An event is drawn when it comes from the open conversation and from the agent host that is followed.
   * Only the start of a turn that this page waits for may come from elsewhere: the page then goes along.
   */
  function belongsHere({ conversationId, streamId, event, clientAwaiting }: StreamEventPayload): boolean {
    const { activeClientId, activeStreamId, inflight } = page.conversation;
    const isStart = event.type === 'turn_started';
    const isAwaited = isStart && inflight && clientAwaiting === true;
    const isOpen = activeClientId === undefined || activeClientId === conversationId;
    const isFollowed = activeStreamId === undefined || activeStreamId === streamId;
    return isAwaited || (isOpen && (isFollowed || (isStart && turnExpected)));
  }

  /** A question or a command that ends with the turn still answers, as if it had been done; an edit has been. */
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
        // The turn of a message that waited while the page was loaded anew starts without the page's doing.
        page.conversation.setInflight(true);
        break;
      case 'assistant_text_delta':
        finalizeReasoning();
        page.activity.setTurnStatusLabel(t('turn.writing'));
        segment ??= openSegment();
        segment.append(event.text);
        bookFrame();
        break;
      case 'reasoning_delta':
        page.activity.setTurnStatusLabel(t('reasoning.thinking'));
        reasoning ??= openReasoning();
        reasoning.text.appendData(event.text);
        bookFrame();
        break;
      case 'web_search':
        if (event.status === 'started') page.activity.setTurnStatusLabel(t('turn.searchingWeb'));
        else
          page.activity.setTurnStatusLabel(
            event.query ? t('turn.searchedWeb', { query: event.query }) : t('turn.working'),
          );
        break;
      case 'tool_call_awaiting_approval':
        finalizeReasoning(); // it is the student who thinks now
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
        sayAnswer();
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

  function sayAnswer(): void {
    const words = answer && wordsOf(answer);
    if (words) page.announcer.say(t('stream.answered', { words: shortenText(words, SPOKEN_CHARS) }));
  }

  function endTurn(): void {
    attempt(() => page.tools.settleWorkGroup({ remember: true }));
    page.column.scrollToBottom(); // a group with a failed step has just opened
    page.conversation.setInflight(false);
  }

  function toolLabel(name: string, input: unknown): string {
    if (QUESTIONS.has(name)) return t('tool.awaitingAnswer');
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
   * However many pieces of text a frame brings, they are drawn once. After a slow frame, as of a long block that is
   * still open, the next one waits as long, so that the events that keep coming get their time too.
   */
  function bookFrame(): void {
    isDrawn = false;
    if (frameBooked) return;
    frameBooked = true;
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
      setTimeout(allowNextFrame, frameMs - UNHURRIED_FRAME_MS);
    });
  }

  function allowNextFrame(): void {
    frameBooked = false;
    if (!isDrawn) bookFrame();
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
      turnExpected = false; // whatever was expected has ended or failed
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
