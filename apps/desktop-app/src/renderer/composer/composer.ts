import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type { HydratedWaitingMessage, SendMessageResult } from '@zolt/agent-runtime/protocol/chat';
import type { Page, PageModule } from '../page';
import { withPickedContext } from '../workbench/picked-element';
import { type ComposerPrompt, createComposerPrompt } from './composer-prompt';
import { createInputBox } from './input-box';
import { markBubbleQueued, type WaitingMessage } from './waiting-message';

export interface Composer {
  /** The message that waits for its turn. */
  readonly queuedMessageId: string | undefined;
  readonly queuedBubble: HTMLElement | undefined;
  /** Whether there is something to send and nothing that forbids it. */
  readonly isReadyToSend: boolean;
  send(): Promise<void>;
  /** Shows the message that waits in a conversation which is drawn anew. */
  restoreWaitingMessage(message: HydratedWaitingMessage): void;
  setText(text: string): void;
  fillComposer(text: string): void;
  renderPrompt: ComposerPrompt['render'];
  showToast(text: string): void;
  clearQueuedBubble(remove?: boolean): void;
  /** A draft that is kept goes along to the next conversation, with what is attached to it. */
  resetComposerForContextChange(options?: { keepsDraft: boolean }): void;
  /** Takes the focus unless the student is writing or choosing somewhere else. */
  focus(): void;
}

const TOAST_MS = 4_000;
/** Where the student may be busy when a turn ends. */
const BUSY_ELSEWHERE =
  'input, textarea, select, [contenteditable], dialog, [role="menu"], .popover, .pane-drawer, ' +
  ':has(+ .popover:not([hidden]))'; // the button of an open menu, which would close

export function createComposer(page: Page): PageModule<Composer> {
  const { zolt, t, el } = page;
  const { input } = el;
  const box = createInputBox(input, () => {
    page.slashMenu.updateSlashMenu();
    page.session.updateSendState();
  });
  const prompt = createComposerPrompt({
    input,
    chipsEl: el.promptChips,
    defaultPlaceholder: t('composer.inputPlaceholder'),
    onFill: box.fill,
  });
  let waiting: WaitingMessage | undefined;
  let toastTimer: ReturnType<typeof setTimeout> | undefined;

  function isReadyToSend(): boolean {
    const { hasAttachments, isPreparing } = page.attachments;
    return !waiting && !isPreparing && (hasAttachments || input.value.trim() !== '');
  }

  async function send(): Promise<void> {
    const text = input.value.trim();
    if (waiting && text) showToast(t('queue.waitForCurrent'));
    if (!page.session.initialHydrationReady || !isReadyToSend() || page.slashMenu.runSlashWord(text)) return;

    const { viewGeneration, authGeneration } = page.session;
    const isOvertaken = () =>
      viewGeneration !== page.session.viewGeneration || authGeneration !== page.session.authGeneration;
    const picked = page.picker.pickedElement;
    const message = withPickedContext(text, picked);
    page.picker.setPickedElement(undefined);
    const attachments = page.attachments.takeAttachments();
    const bubble = page.column.appendUserMessage(message, attachments);
    box.setText('');
    const startsTurn = !page.session.inflight;
    if (startsTurn) page.session.setInflight(true);

    let result: SendMessageResult;
    try {
      result = await zolt.sendMessage({
        text: message,
        reasoningEffort: page.composerState.currentEffort,
        planMode: page.composerState.planModePreference,
        ...(attachments.length > 0 && {
          attachments: attachments.map(({ kind, mediaType, data, fileName }) => ({
            kind,
            mediaType,
            data,
            fileName,
          })),
        }),
      });
    } catch (error) {
      bubble.remove();
      if (isOvertaken()) return;
      clearQueuedBubble(false);
      page.attachments.restoreAttachments(attachments);
      box.putBack(text);
      if (picked && !page.picker.pickedElement) page.picker.setPickedElement(picked);
      page.column.appendErrorMessage(errorMessageOf(error));
      if (startsTurn) page.session.setInflight(false);
      return;
    }
    if (isOvertaken()) return;
    if (result.queued) {
      markAsWaiting(bubble, result.queued.id);
    } else if (result.queueFull) {
      bubble.remove();
      page.attachments.restoreAttachments(attachments);
      box.putBack(message);
      page.column.appendErrorMessage(t('queue.full'));
    } else {
      if (result.errorMessage) page.column.appendErrorMessage(result.errorMessage, result.turnId);
      page.session.setActiveConversation(result.conversationId);
      if (text) page.header.adoptFirstMessage(text);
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
    page.column.scrollToBottom();
    page.session.updateSendState();
  }

  async function withdraw(): Promise<void> {
    if (!page.session.initialHydrationReady) return; // another conversation's message may be the one that waits
    const withdrawn = waiting;
    const message = await zolt.withdrawQueuedTurn();
    if (!message || waiting !== withdrawn) return; // it has just started, or another conversation is open
    clearQueuedBubble();
    page.attachments.restoreAttachments(message.attachments ?? []);
    box.putBack(message.text);
  }

  function clearQueuedBubble(remove = true): void {
    waiting?.unmark();
    if (remove) waiting?.bubble.remove();
    waiting = undefined;
    page.session.updateSendState();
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
    if (event.isComposing) return; // the key is the input method's, which may send it once more when it is done
    if (!page.slashMenu.takeKey(event)) {
      if (event.key === 'Escape' && page.session.inflight) page.session.stopTurn();
      else if (event.key === 'Enter' && !event.shiftKey) void send();
      else return;
    }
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
        return isReadyToSend();
      },
      send,
      restoreWaitingMessage: ({ id, text, attachments }) =>
        markAsWaiting(page.column.appendUserMessage(text, attachments), id),
      setText: box.setText,
      fillComposer: box.fill,
      renderPrompt: prompt.render,
      showToast,
      clearQueuedBubble,
      resetComposerForContextChange({ keepsDraft } = { keepsDraft: false }) {
        if (!keepsDraft) {
          page.attachments.clearAttachments();
          box.setText('');
        }
        page.picker.setPickedElement(undefined);
        clearQueuedBubble();
        page.composerState.refreshPermissions();
        page.composerState.setPlanMode(false);
        prompt.render(null);
      },
      focus,
    },
    start() {
      input.addEventListener('keydown', onKeyDown);
      el.send.addEventListener('click', () => void send());
      el.cancel.addEventListener('click', page.session.stopTurn);
      document.addEventListener('click', ({ target }) => {
        const example = target instanceof Element ? target.closest('.example-btn') : null;
        if (example) box.fill(example.textContent.trim());
      });
    },
    turnEnded: focus,
    columnCleared: () => clearQueuedBubble(),
  };
}
