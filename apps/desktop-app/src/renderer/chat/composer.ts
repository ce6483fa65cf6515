/*
 * Runs the message box: it sends what is typed, tracks the one message that waits for a running
 * turn, and gives text back when a send fails. `send` draws the bubble at once and then sorts out
 * the host's reply: queued, refused or accepted. `waiting` is the shared state; while it is set,
 * `send` only shows a toast. Changes to the text made by the code go through `setInput`, which
 * keeps the height and the send button in step.
 */
import type { SendMessageResult } from '@zolt/agent-runtime/protocol';
import { readReasoningEffort } from '../reasoning-effort';
import type { Make } from './page';
import { markBubbleQueued, type WaitingMessage } from './waiting-message';

const INPUT_MAX_HEIGHT_PX = 220;
const TOAST_MS = 4_000;
/** Where the student may be busy when a turn ends. */
const BUSY_ELSEWHERE = 'input, textarea, select, [contenteditable], dialog, [role="menu"], .popover';

export const createComposer: Make<'composer'> = (page) => {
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
    // Compares both counters with their values before the request. If the student has moved from
    // view 3 to view 4 meanwhile, the reply must not touch the box or the state of the new view.
    const isOvertaken = () =>
      viewGeneration !== page.session.viewGeneration || authGeneration !== page.session.authGeneration;
    const bubble = page.turn.appendUserMessage(text);
    setInput('');
    const startsTurn = !page.session.inflight;
    if (startsTurn) page.session.setInflight(true);

    let result: SendMessageResult;
    try {
      result = await zolt.sendMessage({ text, reasoningEffort: readReasoningEffort() });
    } catch (error) {
      bubble.remove();
      if (isOvertaken()) return;
      clearQueuedBubble(false);
      putBack(text);
      page.turn.appendErrorMessage(error instanceof Error ? error.message : String(error));
      // If a turn was running before this send, it still is, so only a send that set the flag may
      // reset it.
      if (startsTurn) page.session.setInflight(false);
      return;
    }
    if (isOvertaken()) return;
    if (result.queued) {
      markAsWaiting(bubble, result.queued.id);
    } else if (result.queueFull) {
      bubble.remove();
      putBack(text);
      page.turn.appendErrorMessage(t('queue.full'));
    } else {
      if (result.errorMessage) page.turn.appendErrorMessage(result.errorMessage, result.turnId);
      page.session.setActiveConversation(result.conversationId);
      page.header.adoptFirstMessage(text);
    }
  }

  function markAsWaiting(bubble: HTMLElement, id: string): void {
    bubble.parentElement?.append(bubble); // the running turn may have gone on below it meanwhile
    // Also used by `restoreWaitingMessage`, so a restored message gets the same buttons as a new
    // one.
    waiting = markBubbleQueued({ id, bubble, t, onSendNow: cancelTurn, onWithdraw: () => void withdraw() });
    page.session.updateSendState();
  }

  async function withdraw(): Promise<void> {
    // Remembered so that the check after the request can tell whether `waiting` still means the
    // same message; otherwise the text could land in the wrong box.
    const withdrawn = waiting;
    const message = await zolt.withdrawQueuedTurn();
    if (!message || waiting !== withdrawn) return; // it has just started, or another conversation is open
    clearQueuedBubble();
    putBack(message.text);
  }

  // With `remove` false the bubble stays in the column as an ordinary message and only loses its
  // waiting marks. Calling this with nothing waiting is harmless.
  function clearQueuedBubble(remove = true): void {
    waiting?.unmark();
    if (remove) waiting?.bubble.remove();
    waiting = undefined;
    page.session.updateSendState();
  }

  function cancelTurn(): void {
    void zolt.cancelTurn({ conversationId: page.session.activeClientId ?? '' });
  }

  /** Returns a text to the box, above what has been typed there meanwhile. */
  function putBack(text: string): void {
    // With `Hi` returned while `Bye` is in the box, the result is `Hi`, an empty line, then `Bye`.
    setInput(input.value.trim() ? `${text}\n\n${input.value}` : text);
  }

  function setInput(text: string): void {
    input.value = text;
    // Setting `value` from a script fires no `input` event, so the handler is called directly.
    onInput();
  }

  function onInput(): void {
    // `scrollHeight` is never less than the box's present height, so without this reset the box
    // could grow but not shrink.
    input.style.height = 'auto';
    input.style.height = `${Math.min(input.scrollHeight, INPUT_MAX_HEIGHT_PX)}px`;
    page.session.updateSendState();
  }

  function fillComposer(text: string): void {
    const typed = input.value;
    // Puts the text on a new line of its own; a line break that already ends the typed text is
    // reused, not doubled.
    setInput(typed.trim() ? `${typed.replace(/\n?$/, '\n')}${text}` : text);
    input.focus();
    input.setSelectionRange(input.value.length, input.value.length);
  }

  function showToast(text: string): void {
    el.chatToast.textContent = text;
    el.chatToast.hidden = false;
    // Otherwise the timer of an earlier toast would hide this one too soon.
    clearTimeout(toastTimer);
    toastTimer = setTimeout(() => {
      el.chatToast.hidden = true;
    }, TOAST_MS);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.isComposing) return; // the key belongs to the input method
    if (event.key === 'Escape' && page.session.inflight) cancelTurn();
    else if (event.key === 'Enter' && !event.shiftKey) void send();
    else return;
    event.preventDefault();
  }

  return {
    verbs: {
      // These are getters because `waiting` is replaced over time; a plain property would keep its
      // value from the build.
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
      restoreWaitingMessage: ({ id, text }) => markAsWaiting(page.turn.appendUserMessage(text), id),
      fillComposer,
      showToast,
      clearQueuedBubble,
      resetComposerForContextChange() {
        setInput('');
        clearQueuedBubble();
      },
      focus() {
        const isSelecting = getSelection()?.type === 'Range'; // to copy it, and the selection would be lost
        if (!isSelecting && !document.activeElement?.closest(BUSY_ELSEWHERE)) input.focus();
      },
    },
    start() {
      input.addEventListener('input', onInput);
      input.addEventListener('keydown', onKeyDown);
      el.send.addEventListener('click', () => void send());
      el.cancel.addEventListener('click', cancelTurn);
      // Listening on the document also covers example buttons that are added later, and clicks on
      // elements inside them.
      document.addEventListener('click', ({ target }) => {
        const example = target instanceof Element ? target.closest('.example-btn') : null;
        if (example) fillComposer(example.textContent.trim());
      });
    },
  };
};
