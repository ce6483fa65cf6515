import type { AuthState } from '@zolt/agent-runtime/protocol/app';
import type {
  HydratedHistoryPayload,
  QueueEventPayload,
  WebPromptPayload,
} from '@zolt/agent-runtime/protocol/chat';
import { DOUBLE_CLICK_MS } from '../cards/stray-clicks';
import { nameOf } from '../header/header';
import type { Page, PageModule } from '../page';
import { createLiveEvents } from './live-events';
import { markdownLoaded } from './markdown/lazy-markdown';

/** Who is signed in, which conversation is open, whether its turn runs, and whether its history is drawn. */
export interface Session {
  readonly signedIn: boolean;
  readonly inflight: boolean;
  /** The open conversation. */
  readonly activeClientId: string | undefined;
  /** The agent host whose events are drawn. */
  readonly activeStreamId: string | undefined;
  /** Counts sign-in changes; an answer that an older one was waiting for is dropped. */
  readonly authGeneration: number;
  /** Counts navigations between conversations and projects, likewise. */
  readonly viewGeneration: number;
  /** Whether the open conversation's history has been drawn; until then nothing can be sent. */
  readonly initialHydrationReady: boolean;
  setActiveConversation(id: string | undefined): void;
  followStream(streamId: string | undefined): void;
  setInflight(on: boolean): void;
  /** Asks the open conversation's turn to stop; one that cannot be stopped goes on, and the page goes on saying so. */
  stopTurn(): void;
  updateSendState(): void;
  /** Runs the action now, or once the open conversation's history has been drawn. */
  dispatchUiEvent(action: () => void): void;
  /** Draws the open conversation anew; false when something newer has overtaken the request. */
  loadHydratedHistory(request?: HistoryRequest): Promise<boolean>;
  /** Every move to another conversation or folder starts with this; it holds sending and events back. */
  beginConversationNavigation(): Generations;
  /** Draws the conversation that a navigation has brought. */
  showHistory(history: HydratedHistoryPayload, title?: string): void;
  /** Goes on with the open conversation after a navigation that has changed nothing. */
  resume(): Promise<void>;
  /** Draws what is open after somebody else has moved the agent; a navigation that is under way may do that itself. */
  followAgent(): void;
  /** Shows what is open in the folder that the agent has moved to. */
  rehydrateAfterWorkspaceSwap(viewGeneration: number): Promise<boolean>;
  /** Brings the open conversation back after a navigation that failed. */
  recoverHydrationAfterNavigationFailure(generations: Generations): Promise<void>;
  /** Shows the screen that fits the sign-in state, and the conversation that is open. */
  main(): Promise<void>;
}

export interface Generations {
  viewGeneration: number;
  authGeneration: number;
}

export interface HistoryRequest {
  viewGeneration?: number;
  clearWhenEmpty?: boolean;
}

/**
 * Nothing that the page waits for is ever cancelled. Each step notes the counters it depends on and does
 * nothing when one of them has moved meanwhile.
 */
export function createSession(page: Page): PageModule<Session> {
  const { zolt, t, el } = page;
  const liveEvents = createLiveEvents((payload) => page.turn.handleStreamEvent(payload));
  let signedIn = false;
  let inflight = false;
  let initialHydrationReady = false;
  /** Whether the column shows the open conversation as the main process has it. */
  let isDrawn = false;
  let authGeneration = 0;
  let hydrationRequestGeneration = 0;
  let viewGeneration = 0;
  let activeClientId: string | undefined;
  let activeStreamId: string | undefined;
  /** The message that waited when the student left for another folder, where it cannot run. */
  let messageLeftWaiting: string | undefined;
  let isMessageLost = false;
  /** When a message that had waited got its turn. */
  let succeededAt = Number.NEGATIVE_INFINITY;

  async function main(): Promise<void> {
    const startedAt = authGeneration;
    void markPlatform();
    const state = await zolt.getAuthState();
    if (authGeneration !== startedAt) return; // the change has already been shown
    applyAuthState(state);
    const loaded = signedIn ? loadHydratedHistory() : undefined;
    page.tell('signInChanged');
    await loaded;
  }

  async function markPlatform(): Promise<void> {
    const appInfo = await zolt.requestAppInfo().catch(() => undefined); // costs only the platform's own looks
    if (!appInfo) return;
    document.body.classList.add(`platform-${appInfo.platform}`);
    document.body.classList.toggle('menus-in-page', appInfo.menusInPage === true);
  }

  function applyAuthState(state: AuthState): void {
    signedIn = state.signedIn;
    el.signInScreen.hidden = signedIn;
    el.chatScreen.hidden = !signedIn;
    if (!signedIn) {
      for (const dialog of document.querySelectorAll('dialog')) dialog.close(); // it shows what was the person's
      return;
    }
    void renderStatus(state.source);
    page.composer.focus();
  }

  async function renderStatus(source: AuthState['source']): Promise<void> {
    const appInfo = await zolt.requestAppInfo().catch(() => undefined); // the line then stays empty
    el.status.textContent = appInfo ? `v${appInfo.version}${source === 'dev' ? ' · dev' : ''}` : '';
  }

  function handleAuthStateChange(state: AuthState): void {
    authGeneration++;
    hydrationRequestGeneration++;
    messageLeftWaiting = undefined;
    isMessageLost = false;
    // The same person may be writing while their web page has opened another conversation.
    const keepsDraft = signedIn && state.signedIn;
    applyAuthState(state);
    showBlankConversation({ keepsDraft });
    if (signedIn) void loadHydratedHistory();
    page.tell('signInChanged');
  }

  /** The look of a context whose own conversation is still unknown. */
  function showBlankConversation({ keepsDraft } = { keepsDraft: false }): void {
    holdView();
    isDrawn = false;
    liveEvents.forget();
    page.composer.resetComposerForContextChange({ keepsDraft });
    drawConversation(undefined, t('header.newChat'));
  }

  function drawConversation(history: HydratedHistoryPayload | undefined, title: string): void {
    if (!history) setInflight(false);
    page.history.renderHistoryPayload(history);
    setActiveConversation(history?.conversationId);
    page.header.setTitle(title);
  }

  function titleOf({ title, messages }: HydratedHistoryPayload): string {
    return nameOf(title) ?? t(messages.length > 0 ? 'conv.previous' : 'header.newChat');
  }

  function setActiveConversation(id: string | undefined): void {
    if (id === activeClientId) return;
    activeClientId = id;
    page.sidebar.renderConversationSidebar();
  }

  function holdView(): void {
    initialHydrationReady = false;
    liveEvents.hold();
    updateSendState();
  }

  function releaseView(history?: HydratedHistoryPayload): void {
    isDrawn = true;
    initialHydrationReady = true;
    updateSendState();
    liveEvents.release(history);
    tellOfLostMessage();
  }

  function updateSendState(): void {
    el.send.disabled = !initialHydrationReady || !page.composer.isReadyToSend;
  }

  function setInflight(on: boolean): void {
    inflight = on;
    updateSendState();
    el.cancel.hidden = !on;
    page.tell(on ? 'turnStarted' : 'turnEnded');
  }

  function stopTurn(): void {
    // The second half of a double click was meant for the turn before.
    if (performance.now() - succeededAt < DOUBLE_CLICK_MS) return;
    zolt.cancelTurn({ conversationId: activeClientId ?? '' }).catch(() => undefined);
  }

  async function loadHydratedHistory(request: HistoryRequest = {}): Promise<boolean> {
    const expected = {
      request: ++hydrationRequestGeneration,
      auth: authGeneration,
      view: request.viewGeneration ?? viewGeneration,
    };
    holdView();
    isDrawn = false;
    const asked = zolt.getHydratedHistory().catch(() => null); // shown like a conversation without history
    const [payload] = await Promise.all([asked, markdownLoaded]);
    if (
      expected.request !== hydrationRequestGeneration ||
      expected.auth !== authGeneration ||
      expected.view !== viewGeneration
    ) {
      return false;
    }
    if (payload) drawConversation(payload, titleOf(payload));
    else if (request.clearWhenEmpty) drawConversation(undefined, t('header.newChat'));
    releaseView(payload ?? undefined);
    return true;
  }

  function beginConversationNavigation(): Generations {
    viewGeneration++;
    messageLeftWaiting = page.composer.queuedMessageId ?? messageLeftWaiting;
    holdView();
    return { viewGeneration, authGeneration };
  }

  function showHistory(history: HydratedHistoryPayload, title = titleOf(history)): void {
    hydrationRequestGeneration++; // a history that is still on its way would be drawn over this one
    page.composer.resetComposerForContextChange();
    drawConversation(history, title);
    releaseView(history);
  }

  async function resume(): Promise<void> {
    if (isDrawn) releaseView();
    else await loadHydratedHistory({ clearWhenEmpty: true });
  }

  function followAgent(): void {
    isDrawn = false;
    if (signedIn && initialHydrationReady) void loadHydratedHistory({ clearWhenEmpty: true });
  }

  async function rehydrateAfterWorkspaceSwap(expectedView: number): Promise<boolean> {
    if (expectedView !== viewGeneration) return false;
    showBlankConversation();
    const isShown = await loadHydratedHistory({ viewGeneration: expectedView, clearWhenEmpty: true });
    if (!isShown || expectedView !== viewGeneration) return false;
    page.column.scrollToBottom();
    return true;
  }

  async function recoverHydrationAfterNavigationFailure(expected: Generations): Promise<void> {
    const isCurrent =
      expected.viewGeneration === viewGeneration && expected.authGeneration === authGeneration;
    if (initialHydrationReady || !isCurrent) return;
    await loadHydratedHistory({ viewGeneration, clearWhenEmpty: true });
  }

  function handleWebPrompt({ conversationId, text }: WebPromptPayload): void {
    if (activeClientId !== undefined && activeClientId !== conversationId) return;
    page.column.appendUserMessage(text);
    page.turn.expectTurn();
    setInflight(true);
  }

  function receiveQueueEvent(event: QueueEventPayload): void {
    if (event.reason === 'host_retired' && event.id === messageLeftWaiting) isMessageLost = true;
    liveEvents.dispatch(() => handleQueueEvent(event));
    if (initialHydrationReady) tellOfLostMessage();
  }

  /** In the folder that the student has come to, where the message itself does not show any more. */
  function tellOfLostMessage(): void {
    if (isMessageLost) page.column.appendErrorMessage(t('queue.droppedRetired'));
    isMessageLost = false;
  }

  function handleQueueEvent({ id, kind, reason }: QueueEventPayload): void {
    if (id !== page.composer.queuedMessageId) return;
    if (kind === 'started') {
      succeededAt = performance.now();
      page.composer.clearQueuedBubble(false);
      page.turn.expectTurn();
      setInflight(true);
      return;
    }
    isMessageLost = false;
    page.composer.clearQueuedBubble();
    page.column.appendErrorMessage(t(reason === 'host_retired' ? 'queue.droppedRetired' : 'queue.dropped'));
  }

  return {
    verbs: {
      get signedIn() {
        return signedIn;
      },
      get inflight() {
        return inflight;
      },
      get activeClientId() {
        return activeClientId;
      },
      get activeStreamId() {
        return activeStreamId;
      },
      get authGeneration() {
        return authGeneration;
      },
      get viewGeneration() {
        return viewGeneration;
      },
      get initialHydrationReady() {
        return initialHydrationReady;
      },
      setActiveConversation,
      followStream(streamId) {
        activeStreamId = streamId;
      },
      setInflight,
      stopTurn,
      updateSendState,
      dispatchUiEvent: liveEvents.dispatch,
      loadHydratedHistory,
      beginConversationNavigation,
      showHistory,
      resume,
      followAgent,
      rehydrateAfterWorkspaceSwap,
      recoverHydrationAfterNavigationFailure,
      main,
    },
    start() {
      zolt.onAuthStateChanged(handleAuthStateChange);
      zolt.onStreamEvent(liveEvents.dispatchStream);
      zolt.onQueueEvent(receiveQueueEvent);
      zolt.onWebPrompt((prompt) => liveEvents.dispatch(() => handleWebPrompt(prompt), prompt));
      el.signInBtn.addEventListener('click', ({ detail: clicks }) => {
        if (clicks < 2) void zolt.startSignIn(); // a double click would open two pages in the browser
      });
      el.signOutBtn.addEventListener('click', () => {
        page.userMenu.setUserPopover(false);
        void zolt.signOut();
      });
    },
    columnCleared() {
      activeStreamId = undefined;
    },
  };
}
