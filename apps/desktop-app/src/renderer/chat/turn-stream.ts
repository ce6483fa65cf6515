import type { HostLifecycleEvent, StreamEventPayload } from '@zolt/agent-runtime/protocol';
import { createActivityLine } from '../activity-line';
import { createPart } from '../dom';
import { createConversationColumn } from './conversation-column';
import { markdown } from './lazy-markdown';
import type { GrowingMarkdown } from './markdown';
import type { Make } from './page';
import { friendlyToolName, toolArg } from './tool-texts';
import { createUserMessage } from './user-message';

interface ReasoningBlock {
  element: HTMLElement;
  summary: HTMLElement;
  body: HTMLElement;
  startedAt: number;
}

const TRUNCATION_TEXTS: ReadonlyMap<string, string> = new Map([
  ['max_tokens', 'turn.truncatedMaxTokens'],
  ['repair_cap', 'turn.truncatedCap'],
]);

/** Half a frame: a drawing that takes no longer may come with every frame. */
const UNHURRIED_DRAWING_MS = 8;

export const createTurnStream: Make<'turn'> = (page) => {
  const { t, el } = page;
  const column = createConversationColumn(page);
  const turnsWithErrorLine = new Set<string>();
  let currentTurnId: string | undefined;
  let turnExpected = false;
  /** The answer's text since the last tool call; what follows a tool starts a new bubble below it. */
  let segment: GrowingMarkdown | undefined;
  let reasoning: ReasoningBlock | undefined;
  let frameBooked = false;
  let nextDrawingAt = 0;

  const activityLine = createActivityLine({
    root: el.turnStatus,
    text: el.turnStatusText,
    elapsed: el.turnStatusElapsed,
    details: el.turnStatusDetails,
    stop: el.turnStatusStop,
    t,
    onStop() {
      // A turn that cannot be stopped goes on, and the line above the composer goes on saying so.
      page.zolt.cancelTurn({ conversationId: page.session.activeClientId ?? '' }).catch(() => undefined);
    },
    onReveal() {
      const group = page.tools.activeWorkGroup;
      group?.reveal();
      group?.element.scrollIntoView({ block: 'nearest' });
    },
    onTick: () => page.tools.activeWorkGroup?.refresh(),
  });

  function handleStreamEvent(payload: StreamEventPayload): void {
    if (!belongsHere(payload)) return;
    const { event } = payload;
    if (event.type === 'turn_started') {
      if (page.session.activeClientId !== payload.conversationId) {
        page.session.setActiveConversation(payload.conversationId);
      }
      page.session.followStream(payload.streamId);
    }
    currentTurnId ??= event.turnId;
    draw(event);
  }

  /**
   * An event is drawn when it comes from the open conversation and from the agent host that is followed.
   * Only the start of a turn that this page waits for may come from elsewhere: the page then goes along.
   */
  function belongsHere({ conversationId, streamId, event, clientAwaiting }: StreamEventPayload): boolean {
    const { activeClientId, activeStreamId, inflight } = page.session;
    const isStart = event.type === 'turn_started';
    const isAwaited = isStart && inflight && clientAwaiting === true;
    const isOpen = activeClientId === undefined || activeClientId === conversationId;
    const isFollowed = activeStreamId === undefined || activeStreamId === streamId;
    return isAwaited || (isOpen && (isFollowed || (isStart && turnExpected)));
  }

  function draw(event: HostLifecycleEvent): void {
    switch (event.type) {
      case 'turn_started':
        page.tools.settleWorkGroup();
        currentTurnId = event.turnId;
        turnExpected = false;
        // The turn of a message that waited while the page was loaded anew starts without the page's doing.
        page.session.setInflight(true);
        break;
      case 'assistant_text_delta':
        finalizeReasoning();
        setTurnStatusLabel(t('turn.writing'));
        segment ??= openSegment();
        segment.append(event.text);
        bookFrame();
        break;
      case 'reasoning_delta':
        setTurnStatusLabel(t('reasoning.thinking'));
        reasoning ??= openReasoning();
        reasoning.body.append(event.text);
        bookFrame();
        break;
      case 'web_search':
        if (event.status === 'started') setTurnStatusLabel(t('turn.searchingWeb'));
        else
          setTurnStatusLabel(event.query ? t('turn.searchedWeb', { query: event.query }) : t('turn.working'));
        break;
      case 'tool_call_awaiting_approval':
        closeAssistantSegment();
        page.tools.upsertToolCall({
          toolUseId: event.toolUseId,
          toolName: event.toolName,
          state: 'running',
          input: event.input,
          note: t('tool.awaitingApproval'),
        });
        break;
      case 'tool_call_started':
        finalizeReasoning();
        closeAssistantSegment();
        setTurnStatusLabel(toolLabel(event.toolName, event.input));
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
          state: event.status,
          ...(event.resultPreview !== undefined && { resultPreview: event.resultPreview }),
        });
        setTurnStatusLabel(t('turn.working'));
        break;
      case 'workspace_wait':
        setTurnStatusLabel(t(event.status === 'started' ? 'turn.waitingForFolder' : 'turn.working'));
        break;
      case 'compaction_started':
        setTurnStatusLabel(t('turn.compacting'));
        break;
      case 'compaction_completed':
      case 'compaction_failed':
        setTurnStatusLabel(t('turn.working'));
        break;
      case 'turn_completed':
        finalizeReasoning();
        closeAssistantSegment();
        appendTruncationNotice(event.stopReason);
        endTurn();
        break;
      case 'turn_failed':
        finalizeReasoning();
        closeAssistantSegment();
        appendErrorMessage(event.errorMessage, event.turnId);
        endTurn();
        break;
    }
  }

  function endTurn(): void {
    page.tools.settleWorkGroup({ remember: true });
    column.scrollToBottom(); // a group with a failed step has just opened
    page.session.setInflight(false);
  }

  function toolLabel(name: string, input: unknown): string {
    const tool = friendlyToolName(t, name);
    const arg = toolArg(t, name, input);
    return arg ? t('stream.toolWithArg', { tool, arg }) : t('turn.runningTool', { tool });
  }

  function openSegment(): GrowingMarkdown {
    const bubble = createPart('div', 'message assistant');
    if (currentTurnId !== undefined) bubble.dataset.turnId = currentTurnId;
    const body = createPart('div', 'message-body');
    bubble.append(body);
    placeAtEnd(bubble);
    return markdown.createGrowingMarkdown(body, t);
  }

  /**
   * However many pieces of text a frame brings, they are drawn once. After a slow drawing, as of a long block
   * that is still open, the next one waits, so that the events that keep coming get their time too.
   */
  function bookFrame(): void {
    if (frameBooked) return;
    frameBooked = true;
    const pauseMs = nextDrawingAt - performance.now();
    if (pauseMs > 0) setTimeout(() => requestAnimationFrame(drawFrame), pauseMs);
    else requestAnimationFrame(drawFrame);
  }

  function drawFrame(): void {
    frameBooked = false;
    const startedAt = performance.now();
    segment?.draw();
    column.scrollToBottom();
    const endedAt = performance.now();
    nextDrawingAt = endedAt + (endedAt - startedAt - UNHURRIED_DRAWING_MS);
  }

  function closeAssistantSegment(): void {
    if (!segment) return;
    segment.finish();
    segment = undefined;
    column.scrollToBottom();
  }

  function openReasoning(): ReasoningBlock {
    closeAssistantSegment();
    const group = page.tools.ensureWorkGroup();
    const element = createPart('details', 'reasoning');
    element.dataset.state = 'running';
    const summary = createPart('summary', 'reasoning-summary', t('stream.thinking'));
    const body = createPart('div', 'reasoning-body');
    element.append(summary, body);
    group.adopt(element);
    group.markThought();
    column.scrollToBottom();
    return { element, summary, body, startedAt: Date.now() };
  }

  function finalizeReasoning(): void {
    if (!reasoning) return;
    const sec = Math.max(1, Math.floor((Date.now() - reasoning.startedAt) / 1000));
    reasoning.summary.textContent = t('reasoning.thoughtFor', { sec });
    delete reasoning.element.dataset.state;
    reasoning = undefined;
  }

  function setTurnStatusLabel(label: string): void {
    activityLine.setLabel(label);
    page.tools.activeWorkGroup?.setLiveLabel(label);
  }

  function appendTruncationNotice(stopReason: string): void {
    const key = TRUNCATION_TEXTS.get(stopReason);
    if (key) placeAtEnd(createPart('div', 'turn-notice', t(key)));
  }

  function appendErrorMessage(text: string, turnId?: string): void {
    if (turnId) {
      // A turn's end is told twice, by its last event and by the answer to the message that started it.
      if (turnsWithErrorLine.has(turnId)) return;
      turnsWithErrorLine.add(turnId);
    }
    const line = createPart('div', 'error-line', text);
    line.role = 'alert';
    placeAtEnd(line);
  }

  function placeAtEnd(element: HTMLElement): void {
    column.place(column.ensure(), element);
    column.scrollToBottom();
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
      get column() {
        return column.element;
      },
      ensureConversationColumn: column.ensure,
      placeInColumn: column.place,
      appendUserMessage(text, attachments) {
        const bubble = createUserMessage(t, text, attachments);
        column.place(column.ensure(), bubble);
        column.followBottom();
        return bubble;
      },
      appendErrorMessage,
      appendTruncationNotice,
      scrollToBottom: column.scrollToBottom,
      closeAssistantSegment,
      finalizeReasoning,
      showTurnStatus: activityLine.show,
      hideTurnStatus() {
        activityLine.hide();
        turnExpected = false; // whatever was expected has ended or failed
      },
      setTurnStatusLabel,
      get elapsedText() {
        return activityLine.elapsedText;
      },
      get statusLabel() {
        return activityLine.label;
      },
      setRevealable: activityLine.setRevealable,
      clearColumn() {
        column.remove();
        activityLine.hide();
        segment = undefined;
        reasoning = undefined;
        currentTurnId = undefined;
        turnExpected = false;
        turnsWithErrorLine.clear();
      },
    },
    start: column.start,
  };
};
