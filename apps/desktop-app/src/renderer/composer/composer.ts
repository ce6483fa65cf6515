import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type { SendMessageResult } from '@zolt/agent-runtime/protocol/chat';
import type { Page, PageModule } from '../page';
import { markBubbleQueued, type WaitingMessage } from './waiting-message';

export interface Composer {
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

const INPUT_MAX_HEIGHT_PX = 220;
const TOAST_MS = 4_000;
/** Where the student may be busy when a turn ends. */
const BUSY_ELSEWHERE =
  'input, textarea, select, [contenteditable], dialog, [role="menu"], .popover, .pane-drawer';

export function createComposer(page: Page): PageModule<Composer> {
  const { zolt, t, el } = page;
  const { input } = el;
  let waiting: WaitingMessage | undefined;
  let toastTimer: ReturnType<typeof setTimeout> | undefined;

  async function send(): Promise<void> {
    const text = input.value.trim();
    if (!text) return;
    if (waiting) {
      showToast(t('queue.waitForCurrent'));
      return;
    }
    if (!page.session.initialHydrationReady) return;

    const { viewGeneration, authGeneration } = page.session;
    const isOvertaken = () =>
      viewGeneration !== page.session.viewGeneration || authGeneration !== page.session.authGeneration;
    const bubble = page.column.appendUserMessage(text);
    setInput('');
    const startsTurn = !page.session.inflight;
    if (startsTurn) page.session.setInflight(true);

    let result: SendMessageResult;
    try {
      result = await zolt.sendMessage({
        text,
        reasoningEffort: page.composerState.currentEffort,
        planMode: page.composerState.planModePreference,
      });
    } catch (error) {
      bubble.remove();
      if (isOvertaken()) return;
      clearQueuedBubble(false);
      putBack(text);
      page.column.appendErrorMessage(errorMessageOf(error));
      if (startsTurn) page.session.setInflight(false);
      return;
    }
    if (isOvertaken()) return;
    if (result.queued) {
      markAsWaiting(bubble, result.queued.id);
    } else if (result.queueFull) {
      bubble.remove();
      putBack(text);
      page.column.appendErrorMessage(t('queue.full'));
    } else {
      if (result.errorMessage) page.column.appendErrorMessage(result.errorMessage, result.turnId);
      page.session.setActiveConversation(result.conversationId);
      page.header.adoptFirstMessage(text);
      void page.sidebar.loadConversationList();
    }
  }

  function markAsWaiting(bubble: HTMLElement, id: string): void {
    bubble.parentElement?.append(bubble); // the running turn may have gone on below it meanwhile
    waiting = markBubbleQueued({
      id,
      bubble,
      t,
      onSendNow: page.session.stopTurn,
      onWithdraw: () => void withdraw(),
    });
    page.session.updateSendState();
  }

  async function withdraw(): Promise<void> {
    const withdrawn = waiting;
    const message = await zolt.withdrawQueuedTurn();
    if (!message || waiting !== withdrawn) return; // it has just started, or another conversation is open
    clearQueuedBubble();
    putBack(message.text);
  }

  function clearQueuedBubble(remove = true): void {
    waiting?.unmark();
    if (remove) waiting?.bubble.remove();
    waiting = undefined;
    page.session.updateSendState();
  }

  /** Returns a text to the box, above what has been typed there meanwhile. */
  function putBack(text: string): void {
    setInput(input.value.trim() ? `${text}\n\n${input.value}` : text);
  }

  function setInput(text: string): void {
    input.value = text;
    onInput();
  }

  function onInput(): void {
    input.style.height = 'auto';
    input.style.height = `${Math.min(input.scrollHeight, INPUT_MAX_HEIGHT_PX)}px`;
    page.session.updateSendState();
  }

  function fillComposer(text: string): void {
    const typed = input.value;
    setInput(typed.trim() ? `${typed.replace(/\n?$/, '\n')}${text}` : text);
    input.focus();
    input.setSelectionRange(input.value.length, input.value.length);
  }

  function showToast(text: string): void {
    el.chatToast.textContent = text;
    el.chatToast.hidden = false;
    clearTimeout(toastTimer);
    toastTimer = setTimeout(() => {
      el.chatToast.hidden = true;
    }, TOAST_MS);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.isComposing) return; // the key belongs to the input method
    if (event.key === 'Escape' && page.session.inflight) page.session.stopTurn();
    else if (event.key === 'Enter' && !event.shiftKey) void send();
    else return;
    event.preventDefault();
  }

  function focus(): void {
    const isSelecting = getSelection()?.type === 'Range'; // to copy it, and the selection would be lost
    if (!isSelecting && !document.activeElement?.closest(BUSY_ELSEWHERE)) input.focus();
  }

  return {
    verbs: {
      get queuedMessageId() {
        return waiting?.id;
      },
      get queuedBubble() {
        return waiting?.bubble;
      },
      get isReadyToSend() {
        return !waiting && input.value.trim() !== '';
      },
      send,
      restoreWaitingMessage: ({ id, text }) => markAsWaiting(page.column.appendUserMessage(text), id),
      fillComposer,
      showToast,
      clearQueuedBubble,
      resetComposerForContextChange() {
        setInput('');
        clearQueuedBubble();
        page.composerState.setPlanMode(false);
        page.composerState.refreshPermissions();
      },
      focus,
    },
    start() {
      input.addEventListener('input', onInput);
      input.addEventListener('keydown', onKeyDown);
      el.send.addEventListener('click', () => void send());
      el.cancel.addEventListener('click', page.session.stopTurn);
      document.addEventListener('click', ({ target }) => {
        const example = target instanceof Element ? target.closest('.example-btn') : null;
        if (example) fillComposer(example.textContent.trim());
      });
    },
    turnEnded: focus,
    columnCleared: () => clearQueuedBubble(),
  };
}
