import type { HydratedHistoryPayload, WebPromptPayload } from '@zolt/agent-runtime/protocol/chat';
import { headerTitleFromList, nameOf } from '../header/header';
import type { Needs, PageModule } from '../page';
import { createRenewableSignal } from '../renewable-signal';
import { createLiveEvents } from './live-events';
import { markdownLoaded } from './markdown/lazy-markdown';

/** Draws the open conversation, and holds back what happens in it until its history is there. */
export interface View {
  /** Whether the open conversation's history has been drawn; until then nothing can be sent. */
  readonly initialHydrationReady: boolean;
  /** Ends when the student goes to another conversation or folder, or signs out. */
  readonly signal: AbortSignal;
  /** Runs the action now, or once the open conversation's history has been drawn. */
  dispatchUiEvent(action: () => void): void;
  /** Draws the open conversation anew; false when something newer has overtaken the request. */
  loadHydratedHistory(): Promise<boolean>;
  /** Every move to another conversation or folder starts with this; it holds sending and events back. */
  beginConversationNavigation(): AbortSignal;
  /** Draws the conversation that a navigation has brought. */
  showHistory(history: HydratedHistoryPayload, title?: string): void;
  /** Shows what is open in the folder that a navigation has led to. */
  rehydrateAfterWorkspaceSwap(): Promise<boolean>;
  /** Goes on with the open conversation after a navigation that has changed nothing. */
  resume(): Promise<void>;
  /**
   * Goes on with whatever conversation is open by now. One that shows already is not drawn anew: what the student has
   * written in its cards would be gone.
   */
  returnToOpen(): Promise<boolean>;
  /** Draws what is open after somebody else has moved the agent; a navigation that is under way may do that itself. */
  followAgent(): void;
}

/**
 * In this time, the cloud is asked for news at most twice: every step from the student's page back to the chat gives the
 * window the focus.
 */
const LOOKS_SPAN_MS = 60_000;

export function createView(
  page: Needs<
    'column' | 'composer' | 'conversation' | 'header' | 'history' | 'queue' | 'session' | 'sidebar' | 'turn'
  >,
): PageModule<View> {
  const { zolt, t } = page;
  const liveEvents = createLiveEvents((payload) => page.turn.handleStreamEvent(payload));
  const visit = createRenewableSignal();
  const drawing = createRenewableSignal();
  let initialHydrationReady = false;
  /** Whether the column shows the open conversation as the main process has it. */
  let isDrawn = false;
  /** When the cloud was asked for news the last two times. */
  let looks: [number, number] = [0, 0];
  let owedLook: number | undefined;

  /** The look of a context whose own conversation is still unknown. */
  function showBlankConversation(): void {
    holdView();
    isDrawn = false;
    liveEvents.forget();
    page.composer.resetComposerForContextChange();
    drawConversation(undefined);
  }

  function drawConversation(history: HydratedHistoryPayload | undefined, title = titleOf(history)): void {
    if (!history) page.conversation.setInflight(false);
    page.history.renderHistoryPayload(history);
    page.conversation.setActiveConversation(history?.conversationId);
    page.header.setTitle(title);
  }

  function titleOf(history: HydratedHistoryPayload | undefined): string {
    return (
      nameOf(t, history?.title) ??
      headerTitleFromList(history?.conversationId, page.sidebar.cachedConversations, t) ??
      t(history?.messages.length ? 'conv.previous' : 'header.newChat')
    );
  }

  function holdView(): void {
    drawing.renew();
    initialHydrationReady = false;
    liveEvents.hold();
    page.composer.updateSendState();
  }

  function releaseView(history?: HydratedHistoryPayload): void {
    isDrawn = true;
    initialHydrationReady = true;
    liveEvents.release(history);
    page.tell('conversationShown');
  }

  /** Hands over the open conversation's history, unless something newer has overtaken the request. */
  async function askForHistory(
    show: (history: HydratedHistoryPayload | undefined) => void,
  ): Promise<boolean> {
    holdView();
    const { current: signal } = drawing;
    const asked = zolt.getHydratedHistory().catch(() => null); // shown like a conversation without history
    const [payload] = await Promise.all([asked, markdownLoaded]);
    if (signal.aborted) return false;
    show(payload ?? undefined);
    return true;
  }

  function loadHydratedHistory(): Promise<boolean> {
    isDrawn = false;
    return askForHistory((history) => {
      drawConversation(history);
      releaseView(history);
    });
  }

  /** While this computer slept, the student may have gone on with the conversation on another one. */
  async function followConversation(): Promise<void> {
    const { activeClientId, inflight } = page.conversation;
    if (!page.session.signedIn || inflight || putOffEarlyLook()) return;
    const hasNews = await zolt.followConversation().catch(() => false); // asked again the next time
    if (!hasNews || activeClientId !== page.conversation.activeClientId) return;
    isDrawn = false; // for a navigation that is under way
    if (initialHydrationReady) await loadHydratedHistory();
  }

  /** A look that comes too early follows by itself; true for such a one. */
  function putOffEarlyLook(): boolean {
    const now = Date.now(); // goes on while the computer sleeps, but may be set back by hours
    const [older, newer] = looks;
    const waitMs = LOOKS_SPAN_MS - Math.abs(now - older);
    clearTimeout(owedLook);
    if (waitMs > 0) owedLook = setTimeout(followConversation, waitMs);
    else looks = [newer, now];
    return waitMs > 0;
  }

  function isShown({ conversationId, streamId }: Partial<HydratedHistoryPayload> = {}): boolean {
    const { activeClientId, activeStreamId } = page.conversation;
    return isDrawn && conversationId === activeClientId && streamId === activeStreamId;
  }

  function handleWebPrompt({ conversationId, text }: WebPromptPayload): void {
    const { activeClientId } = page.conversation;
    if (activeClientId !== undefined && activeClientId !== conversationId) return;
    page.column.appendUserMessage(text);
    page.turn.expectTurn();
    page.conversation.setInflight(true);
  }

  return {
    verbs: {
      get initialHydrationReady() {
        return initialHydrationReady;
      },
      get signal() {
        return visit.current;
      },
      dispatchUiEvent: liveEvents.dispatch,
      loadHydratedHistory,
      beginConversationNavigation() {
        holdView();
        page.composer.setOut();
        return visit.renew();
      },
      showHistory(history, title) {
        page.composer.leaveDraft();
        page.composer.resetComposerForContextChange();
        drawConversation(history, title);
        releaseView(history);
      },
      async rehydrateAfterWorkspaceSwap() {
        page.composer.leaveDraft();
        showBlankConversation();
        const isShown = await loadHydratedHistory();
        if (isShown) page.column.scrollToBottom();
        return isShown;
      },
      async resume() {
        if (isDrawn) releaseView();
        else await loadHydratedHistory();
      },
      returnToOpen: () =>
        askForHistory((history) => {
          if (isShown(history)) {
            if (history?.unsentMessage) page.queue.takeBackUnsent(history.unsentMessage);
            return releaseView();
          }
          page.composer.leaveDraft();
          drawConversation(history);
          releaseView(history);
        }),
      followAgent() {
        isDrawn = false;
        if (!page.session.signedIn || !initialHydrationReady) return;
        page.composer.leaveDraft();
        void loadHydratedHistory();
      },
    },
    start() {
      // A computer that wakes up often shows the window before it finds its network.
      for (const sign of ['focus', 'online']) addEventListener(sign, () => void followConversation());
      zolt.onStreamEvent(liveEvents.dispatchStream);
      zolt.onWebPrompt((prompt) => liveEvents.dispatch(() => handleWebPrompt(prompt), prompt));
    },
    signInChanged() {
      visit.renew();
      if (!page.session.signedIn) page.composer.leaveDraft();
      showBlankConversation();
      if (page.session.signedIn) void loadHydratedHistory();
    },
  };
}
