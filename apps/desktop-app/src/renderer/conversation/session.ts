import type {
  AuthState,
  HydratedHistoryPayload,
  QueueEventPayload,
  StreamEventPayload,
  WebPromptPayload,
} from '@zolt/agent-runtime/protocol';
import { attempt } from '../attempt';
import { nameOf } from '../header/header';
import type { Page, PageModule } from '../page';
import { markdownLoaded } from './markdown/lazy-markdown';

/** Who is signed in, which conversation is open, whether its turn runs, and which events wait for its history. */
export interface Session {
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
  /** Shows what is open in the folder that the agent has moved to. */
  rehydrateAfterWorkspaceSwap(viewGeneration: number): Promise<boolean>;
  /** Brings the open conversation back after a navigation that led nowhere. */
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
  fallbackTitle?: string;
}

type LiveEvent = { kind: 'ui'; action: () => void } | { kind: 'stream'; payload: StreamEventPayload };

/**
 * Nothing that the page waits for is ever cancelled. Each step notes the counters it depends on and does
 * nothing when one of them has moved meanwhile.
 */
export function createSession(page: Page): PageModule<Session> {
  const { zolt, t, el } = page;
  let inflight = false;
  let initialHydrationReady = false;
  let deferredLiveEvents: LiveEvent[] = [];
  /** How far each agent host's events are drawn; a page that has just loaded gets some again, after its history. */
  const drawnThrough = new Map<string, number>();
  let authGeneration = 0;
  let hydrationRequestGeneration = 0;
  let viewGeneration = 0;
  let activeClientId: string | undefined;
  let activeStreamId: string | undefined;

  async function main(): Promise<void> {
    const startedAt = authGeneration;
    void markPlatform();
    const state = await zolt.getAuthState();
    if (authGeneration !== startedAt) return; // the change has already been shown
    applyAuthState(state);
    if (!state.signedIn) return;
    await loadHydratedHistory();
    if (activeClientId === undefined) page.header.setTitle(t('header.newChat'));
  }

  async function markPlatform(): Promise<void> {
    const appInfo = await zolt.requestAppInfo().catch(() => undefined); // costs only the platform's own looks
    if (appInfo) document.body.classList.add(`platform-${appInfo.platform}`);
  }

  function applyAuthState({ signedIn, source }: AuthState): void {
    el.signInScreen.hidden = signedIn;
    el.chatScreen.hidden = !signedIn;
    if (!signedIn) return;
    void renderStatus(source);
    page.composer.focus();
  }

  async function renderStatus(source: AuthState['source']): Promise<void> {
    const appInfo = await zolt.requestAppInfo().catch(() => undefined); // the line then stays empty
    el.status.textContent = appInfo ? `v${appInfo.version}${source === 'dev' ? ' · dev' : ''}` : '';
  }

  function handleAuthStateChange(state: AuthState): void {
    authGeneration++;
    hydrationRequestGeneration++;
    applyAuthState(state);
    showBlankConversation();
    if (state.signedIn) void loadHydratedHistory();
  }

  /** The look of a context whose own conversation is still unknown. */
  function showBlankConversation(): void {
    setHydrationReady(false);
    page.composer.resetComposerForContextChange();
    deferredLiveEvents = [];
    showConversation(undefined, t('header.newChat'));
  }

  function showConversation(history: HydratedHistoryPayload | undefined, title: string): void {
    if (!history) setInflight(false);
    page.history.renderHistoryPayload(history);
    setActiveConversation(history?.conversationId);
    page.header.setTitle(title);
    if (history?.streamId) drawnThrough.set(history.streamId, history.streamSequence ?? 0);
    for (const payload of history?.laterEvents ?? []) run({ kind: 'stream', payload });
  }

  function titleOf({ title, messages }: HydratedHistoryPayload): string {
    return nameOf(title) ?? t(messages.length > 0 ? 'conv.previous' : 'header.newChat');
  }

  function setActiveConversation(id: string | undefined): void {
    activeClientId = id;
  }

  function setHydrationReady(ready: boolean): void {
    initialHydrationReady = ready;
    updateSendState();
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
    zolt.cancelTurn({ conversationId: activeClientId ?? '' }).catch(() => undefined);
  }

  function dispatch(event: LiveEvent): void {
    if (initialHydrationReady) run(event);
    else deferredLiveEvents.push(event);
  }

  function run(event: LiveEvent): void {
    attempt(() => {
      if (event.kind === 'ui') event.action();
      else drawOnce(event.payload);
    });
  }

  function drawOnce(payload: StreamEventPayload): void {
    const { streamId, sequence } = payload;
    if (sequence <= (drawnThrough.get(streamId) ?? 0)) return;
    drawnThrough.set(streamId, sequence);
    page.turn.handleStreamEvent(payload);
  }

  async function loadHydratedHistory(request: HistoryRequest = {}): Promise<boolean> {
    const expected = {
      request: ++hydrationRequestGeneration,
      auth: authGeneration,
      view: request.viewGeneration ?? viewGeneration,
    };
    setHydrationReady(false);
    const asked = zolt.getHydratedHistory().catch(() => null); // shown like a conversation without history
    const [payload] = await Promise.all([asked, markdownLoaded]);
    if (
      expected.request !== hydrationRequestGeneration ||
      expected.auth !== authGeneration ||
      expected.view !== viewGeneration
    ) {
      return false;
    }
    if (payload) showConversation(payload, titleOf(payload));
    else if (request.clearWhenEmpty)
      showConversation(undefined, request.fallbackTitle ?? t('header.newChat'));
    setHydrationReady(true);
    const held = deferredLiveEvents;
    deferredLiveEvents = [];
    for (const event of held) if (!payload || !isFromFormerHost(event, payload)) run(event);
    return true;
  }

  async function rehydrateAfterWorkspaceSwap(expectedView: number): Promise<boolean> {
    if (expectedView !== viewGeneration) return false;
    showBlankConversation();
    const isDrawn = await loadHydratedHistory({ viewGeneration: expectedView, clearWhenEmpty: true });
    if (!isDrawn || expectedView !== viewGeneration) return false;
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

  function handleQueueEvent({ id, kind, reason }: QueueEventPayload): void {
    if (id !== page.composer.queuedMessageId) return;
    if (kind === 'started') {
      page.composer.clearQueuedBubble(false);
      page.turn.expectTurn();
      setInflight(true);
      return;
    }
    page.composer.clearQueuedBubble();
    page.column.appendErrorMessage(t(reason === 'host_retired' ? 'queue.droppedRetired' : 'queue.dropped'));
  }

  const dispatchUiEvent = (action: () => void) => dispatch({ kind: 'ui', action });

  return {
    verbs: {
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
      dispatchUiEvent,
      loadHydratedHistory,
      beginConversationNavigation() {
        viewGeneration++;
        setHydrationReady(false);
        return { viewGeneration, authGeneration };
      },
      rehydrateAfterWorkspaceSwap,
      recoverHydrationAfterNavigationFailure,
      main,
    },
    start() {
      zolt.onAuthStateChanged(handleAuthStateChange);
      zolt.onStreamEvent((payload) => dispatch({ kind: 'stream', payload }));
      zolt.onQueueEvent((payload) => dispatchUiEvent(() => handleQueueEvent(payload)));
      zolt.onWebPrompt((payload) => dispatchUiEvent(() => handleWebPrompt(payload)));
      el.signInBtn.addEventListener('click', () => void zolt.startSignIn());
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

/** What the conversation's earlier agent hosts told is in its history. */
function isFromFormerHost(event: LiveEvent, history: HydratedHistoryPayload): boolean {
  if (event.kind === 'ui' || history.streamId === undefined) return false;
  const { conversationId, streamId } = event.payload;
  return conversationId === history.conversationId && streamId !== history.streamId;
}
