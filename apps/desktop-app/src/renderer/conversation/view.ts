import type { HydratedHistoryPayload, WebPromptPayload } from '@zolt/agent-runtime/protocol/chat';
import { headerTitleFromList, nameOf } from '../header/header';
import type { Needs, PageModule } from '../page';
import { createRenewableSignal } from '../renewable-signal';
import { createLiveEvents } from './live-events';
import { markdownLoaded } from './markdown/lazy-markdown';

/** Renders the open conversation, and holds back its events until the history is there. */
export interface View {
  /**
   * Whether the open conversation's history has been rendered. Turns false again at every navigation. Nothing can be
   * sent while this is false.
   */
  readonly initialHydrationReady: boolean;
  /** Aborts when the student goes to another conversation or folder, or signs out. */
  readonly signal: AbortSignal;
  /** Runs the action now, or once the open conversation's history has been rendered. */
  dispatchUiEvent(action: () => void): void;
  /** Loads and renders the open conversation. Resolves to false if a newer load or navigation has begun meanwhile. */
  loadHydratedHistory(): Promise<boolean>;
  /**
   * Call this at the start of every move to another conversation or folder. It blocks sending and holds back events.
   */
  beginConversationNavigation(): AbortSignal;
  /** Renders the conversation that a navigation has opened. */
  showHistory(history: HydratedHistoryPayload, title?: string): void;
  /** Loads and renders the open conversation of the folder that a navigation has opened. */
  rehydrateAfterWorkspaceSwap(): Promise<boolean>;
  /** Continues with the open conversation after a navigation that has changed nothing. */
  resume(): Promise<void>;
  /**
   * Shows the conversation that is open in the main process. A conversation that is already on screen isn't rendered
   * again, because its cards would lose what the student has entered.
   */
  returnToOpen(): Promise<boolean>;
  /**
   * Renders the open conversation after a move that this page did not start. A navigation in progress does so itself.
   */
  followAgent(): void;
}

/**
 * The page checks the cloud for new messages at most twice in this time. Without a limit, every click from the preview
 * back into the chat would cause a check, because it focuses the window.
 */
const CHECK_WINDOW_MS = 60_000;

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
  /** Whether the column matches the conversation that is open in the main process. */
  let isDrawn = false;
  /** Times of the last two requests for new messages. */
  let lastChecks: [number, number] = [0, 0];
  let postponedCheck: number | undefined;

  /** Shows an empty conversation until the one of the new folder or account has loaded. */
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

  /**
   * Passes the open conversation's history to `show`. Resolves to false if a newer load or navigation has begun
   * meanwhile.
   */
  async function fetchHistory(show: (history: HydratedHistoryPayload | undefined) => void): Promise<boolean> {
    holdView();
    const { current: signal } = drawing;
    const request = zolt.getHydratedHistory().catch(() => null); // after a failure, the conversation looks empty
    const [payload] = await Promise.all([request, markdownLoaded]);
    if (signal.aborted) return false;
    show(payload ?? undefined);
    return true;
  }

  function loadHydratedHistory(): Promise<boolean> {
    isDrawn = false;
    return fetchHistory((history) => {
      drawConversation(history);
      releaseView(history);
    });
  }

  /** Loads messages that the student has written on another computer, for example while this one was asleep. */
  async function followConversation(): Promise<void> {
    const { activeClientId, inflight } = page.conversation;
    if (!page.session.signedIn || inflight || postponeEarlyCheck()) return;
    const hasNews = await zolt.followConversation().catch(() => false); // the next check tries again
    if (!hasNews || activeClientId !== page.conversation.activeClientId) return;
    isDrawn = false; // a navigation in progress then loads the history
    if (initialHydrationReady) await loadHydratedHistory();
  }

  /** Postpones the check if the last two were too recent. Returns whether it was postponed. */
  function postponeEarlyCheck(): boolean {
    const now = Date.now(); // also advances during sleep, but may be set back by hours
    const [older, newer] = lastChecks;
    const waitMs = CHECK_WINDOW_MS - Math.abs(now - older);
    clearTimeout(postponedCheck);
    if (waitMs > 0) postponedCheck = setTimeout(followConversation, waitMs);
    else lastChecks = [newer, now];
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
        fetchHistory((history) => {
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
      // After sleep, the window often gets the focus before the computer is online, so `online` causes another check.
      for (const eventName of ['focus', 'online'])
        addEventListener(eventName, () => void followConversation());
      zolt.onStreamEvent(liveEvents.dispatchStream);
      zolt.onWebPrompt((prompt) => liveEvents.dispatch(() => handleWebPrompt(prompt), prompt));
    },
    signInChanged() {
      visit.renew();
      // A web page may have opened another conversation. A first message moves along, because the student may have begun
      // it before their project had loaded.
      if (page.column.element || !page.session.signedIn) page.composer.leaveDraft();
      showBlankConversation();
      if (page.session.signedIn) void loadHydratedHistory();
    },
  };
}
