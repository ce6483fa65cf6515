import type { MessageAttachment } from '@zolt/agent-protocol/conversation';
import type { SendMessageResult } from '@zolt/agent-runtime/protocol/chat';
import type { Needs, PageModule } from '../page';
import { withPickedContext } from '../workbench/picked-element';
import { messageAttachmentOf } from './attachments/attachment-utils';
import { type ComposerPrompt, createComposerPrompt } from './composer-prompt';
import { createDrafts } from './drafts';
import { createInputBox } from './input-box';

export interface Composer {
  send(): Promise<void>;
  /** Enables the send button only if a message can be sent now. */
  updateSendState(): void;
  setText(text: string): void;
  fillComposer(text: string): void;
  renderPrompt: ComposerPrompt['render'];
  showToast(text: string): void;
  /** Puts an unsent message back into the composer. */
  takeBack(message: ComposerContent): void;
  /**
   * Called when the student starts to switch to another conversation or folder. Text typed from then on is meant for
   * the new one.
   */
  setOut(): void;
  /**
   * Stores the message as a draft of its conversation and empties the box. Text typed during the switch stays in the
   * box.
   */
  leaveDraft(): void;
  resetComposerForContextChange(): void;
  /** Focuses the input box unless another control has the focus: the next Enter may be meant for that control. */
  focus(): void;
}

export interface ComposerContent {
  text: string;
  attachments?: readonly MessageAttachment[] | undefined;
}

const TOAST_MS = 4_000;
const DRAFT_PAUSE_MS = 300;

export function createComposer(
  page: Needs<
    | 'announcer'
    | 'attachments'
    | 'column'
    | 'composerState'
    | 'conversation'
    | 'header'
    | 'navigation'
    | 'picker'
    | 'place'
    | 'queue'
    | 'session'
    | 'sidebar'
    | 'sidebarLayout'
    | 'slashMenu'
    | 'stage'
    | 'view'
  >,
): PageModule<Composer> {
  const { zolt, t, el } = page;
  const { input } = el;
  const box = createInputBox(input, () => {
    page.slashMenu.updateSlashMenu();
    updateSendState();
    clearTimeout(draftTimer);
    draftTimer = setTimeout(storeOpenDraft, DRAFT_PAUSE_MS);
  });
  const prompt = createComposerPrompt({
    input,
    chipsEl: el.promptChips,
    defaultPlaceholder: t('composer.inputPlaceholder'),
    onFill: box.fill,
  });
  const drafts = createDrafts();
  /** Whether the student was told that the chat cannot be saved. */
  let isUnsaved = false;
  let toastTimer: ReturnType<typeof setTimeout> | undefined;
  let draftTimer: ReturnType<typeof setTimeout> | undefined;
  /** What was in the composer when the student started to switch. */
  let departure: { text: string; hasAttachments: boolean } | undefined;
  /** The open conversation's folder. During a switch, `page.place` may already name the next one. */
  let folder: string | undefined;

  function isReadyToSend(): boolean {
    const { hasAttachments, isPreparing } = page.attachments;
    const hasContent = hasAttachments || input.value.trim() !== '';
    return page.view.initialHydrationReady && !page.queue.queuedMessageId && !isPreparing && hasContent;
  }

  function updateSendState(): void {
    el.send.disabled = !isReadyToSend();
  }

  async function send(): Promise<void> {
    const text = input.value.trim();
    if (text) explainBlockedSend();
    if (!isReadyToSend() || page.slashMenu.runSlashWord(text)) return;
    page.sidebarLayout.leaveForChat();

    const { signal } = page.view;
    const picked = page.picker.pickedElement;
    const message = withPickedContext(text, picked);
    page.picker.setPickedElement(undefined);
    const attachments = page.attachments.takeAttachments();
    const bubble = page.column.appendUserMessage(message, attachments);
    box.setText('');
    const startsTurn = !page.conversation.inflight;
    if (startsTurn) {
      page.conversation.setInflight(true);
      // The app saves the attachments in the project. During a turn, the next change may be the agent's.
      if (attachments.length > 0) page.stage.ignoreNextChange();
    }

    let result: SendMessageResult;
    try {
      result = await zolt.sendMessage({
        text: message,
        reasoningEffort: page.composerState.currentEffort,
        planMode: page.composerState.planModePreference,
        ...(attachments.length > 0 && { attachments: attachments.map(messageAttachmentOf) }),
      });
    } catch (error) {
      bubble.remove();
      if (signal.aborted) return;
      takeBack({ text, attachments });
      if (picked && !page.picker.pickedElement) page.picker.setPickedElement(picked);
      page.column.appendFailure(error);
      if (startsTurn) page.conversation.setInflight(false);
      return;
    }
    if (signal.aborted) return;
    if (result.queued) {
      page.queue.markAsWaiting(bubble, result.queued.id);
    } else if (result.queueFull) {
      bubble.remove();
      takeBack({ text: message, attachments });
      page.column.appendErrorMessage(t('queue.full'));
    } else {
      if (result.isUnsaved && !isUnsaved) page.column.appendErrorMessage(t('conv.unsaved'));
      isUnsaved = result.isUnsaved === true;
      if (result.errorMessage) page.column.appendFailure(result, result.turnId);
      page.conversation.setActiveConversation(result.conversationId);
      if (text) page.header.adoptFirstMessage(text);
      void page.sidebar.loadConversationList();
    }
  }

  function explainBlockedSend(): void {
    if (!page.view.initialHydrationReady) {
      showToast(t(page.navigation.isOnWayToFolder ? 'composer.projectComing' : 'composer.chatComing'));
    } else if (page.queue.queuedMessageId) {
      showToast(t('queue.waitForCurrent'));
    }
  }

  function takeBack({ text, attachments = [] }: ComposerContent): void {
    page.attachments.restoreAttachments(attachments);
    box.putBack(text);
  }

  function leaveDraft(): void {
    const { hasAttachments } = page.attachments;
    const isTypedDuringSwitch =
      departure && (input.value !== departure.text || (hasAttachments && !departure.hasAttachments));
    if (!isTypedDuringSwitch) putDraftAside();
  }

  function putDraftAside(): void {
    const { activeClientId } = page.conversation;
    if (activeClientId === undefined) return;
    const attachments = page.attachments.takeAttachments();
    drafts.keep(activeClientId, { text: input.value, attachments, newIn: folderOfNew() });
    page.attachments.clearAttachments(); // files that are still being read must not end up in the next conversation
    box.setText('');
  }

  function restoreDraft(): void {
    const draft = drafts.take(page.conversation.activeClientId, folderOfNew());
    if (draft) takeBack(draft);
  }

  const folderOfNew = () => (page.column.element ? undefined : folder);

  /**
   * Runs while the student types, because the page may close without an event, such as at a logout from the computer.
   */
  function storeOpenDraft(): void {
    const { activeClientId: conversationId = '' } = page.conversation;
    drafts.storeTexts({
      conversationId,
      draft: { text: input.value, attachments: [], newIn: folderOfNew() },
    });
  }

  function showToast(text: string): void {
    el.chatToast.textContent = text;
    el.chatToast.hidden = false;
    page.announcer.say(text);
    clearTimeout(toastTimer);
    toastTimer = setTimeout(() => {
      el.chatToast.hidden = true;
    }, TOAST_MS);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.isComposing) return; // the key belongs to the input method, which may send it again afterwards
    if (!page.slashMenu.takeKey(event)) {
      if (event.key !== 'Enter' || event.shiftKey) return;
      if (!event.repeat) void send(); // a held Enter may have pressed a card's button, which then moved the focus here
    }
    event.preventDefault();
  }

  function focus(): void {
    // Focusing the box would clear a selection that the student wants to copy.
    const isSelecting = getSelection()?.type === 'Range';
    if (!isSelecting && !hasUsableFocus()) input.focus();
  }

  return {
    verbs: {
      send,
      updateSendState,
      setText: box.setText,
      fillComposer: box.fill,
      renderPrompt: prompt.render,
      showToast,
      takeBack,
      setOut() {
        departure ??= { text: input.value, hasAttachments: page.attachments.hasAttachments };
      },
      leaveDraft,
      resetComposerForContextChange() {
        page.picker.setPickedElement(undefined);
        page.composerState.refreshPermissions();
        page.composerState.setPlanMode(false);
        prompt.render(null);
      },
      focus,
    },
    start() {
      input.addEventListener('keydown', onKeyDown);
      el.send.addEventListener('click', () => {
        input.focus(); // sending empties the box, which disables the focused button
        void send();
      });
      el.cancel.addEventListener('click', page.queue.stopTurn);
      el.composerFrame.addEventListener('mousedown', (event) => {
        if (event.target !== el.composerFrame && event.target !== el.send.parentElement) return;
        event.preventDefault(); // a click between the buttons would take the focus from the input box
        input.focus();
      });
      // Not at `beforeunload`: the window stays open if the previewed page has unsaved changes and the student cancels.
      addEventListener('pagehide', () => {
        putDraftAside();
        drafts.storeTexts();
        drafts.store();
      });
      document.addEventListener('click', ({ target }) => {
        const example = target instanceof Element ? target.closest('.example-btn') : null;
        if (example) box.fill(example.textContent.trim());
        if (example === el.missionStarter) void send();
      });
    },
    signInChanged() {
      if (page.session.signedIn) return focus();
      page.attachments.clearAttachments();
      box.setText('');
    },
    placeChanged() {
      folder ??= page.place.folder; // the first conversation may show before its folder is known
    },
    conversationShown() {
      departure = undefined;
      folder = page.place.folder;
      restoreDraft();
      updateSendState();
    },
    turnStarted() {
      el.cancel.hidden = false;
    },
    turnEnded() {
      el.cancel.hidden = true;
      focus();
    },
  };
}

/** A hidden or disabled element keeps the focus until the browser renders next. */
function hasUsableFocus(): boolean {
  const { activeElement, body } = document;
  if (activeElement === null || activeElement === body) return false;
  return activeElement.checkVisibility() && !activeElement.matches(':disabled');
}
