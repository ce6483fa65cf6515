import { markdownLoaded } from '../conversation/markdown/lazy-markdown';
import type { Needs, PageModule } from '../page';
import { getLocale } from '../page-i18n';
import { type CourseNeeds, createCourseLinks } from './course-links';
import { loadLearningStyles } from './learning-styles';
import type { CapabilityView } from './view/capability-view';

/**
 * Connects the course to the page. The course's code is part of the page's script, but runs only after the page has
 * started. The chat works without it.
 */
export interface Learning {
  /** True while a mission is running or the dialog about a finished mission is open. */
  readonly isMissionShown: boolean;
}

export function createLearning(
  page: CourseNeeds & Needs<'composer' | 'conversation' | 'pane' | 'screen' | 'session' | 'settings'>,
): PageModule<Learning> {
  const { zolt, el } = page;
  let loaded: Promise<void> | undefined;
  /** Undefined until the course has loaded, or if loading failed. */
  let view: CapabilityView | undefined;
  let missionPromptFor: typeof import('./pack-catalogue').missionPromptFor | undefined;
  let isMissionShown = false;
  let wasSignedIn = false;
  /**
   * True if a turn started while no mission was shown. A now card that appears during this turn is collapsed at once.
   */
  let isCollapsePending = false;

  async function load(): Promise<void> {
    await markdownLoaded; // the open conversation needs Markdown first, the course can wait
    const [{ createCapabilityView }, catalogue] = await Promise.all([
      import('./view/capability-view'),
      import('./pack-catalogue'),
      loadLearningStyles(),
    ]);
    missionPromptFor = catalogue.missionPromptFor;
    view = createCapabilityView(
      { ...createCourseLinks(page), onActiveMissionChanged: onMissionRailChanged },
      el,
    );
    view.init();
    if (page.conversation.inflight) view.collapseNowCard();
  }

  async function openLobby(): Promise<void> {
    page.screen.show(el.lobbyScreen); // shown before the course has loaded, so that the chat does not appear first
    await loaded;
    if (view) view.openLobby();
    else page.screen.show(el.chatScreen);
  }

  function onMissionRailChanged(
    active: boolean,
    starter: string | undefined,
    missionId: string | undefined,
    elsewhere: boolean,
  ): void {
    showMissionStarter(starter, active);
    page.composer.renderPrompt(
      elsewhere ? null : (missionPromptFor?.(missionId ?? null, getLocale()) ?? null),
    );
    el.headerStopMission.hidden = missionId === undefined;
    if (active !== isMissionShown) {
      isMissionShown = active;
      page.tell('missionShownChanged');
    }
    if (active && isCollapsePending) {
      isCollapsePending = false;
      queueMicrotask(() => view?.collapseNowCard());
    }
  }

  /**
   * Suggests the mission's first message in an empty conversation, if there is one. The usual examples are hidden
   * during every mission.
   */
  function showMissionStarter(starter: string | undefined, shown: boolean): void {
    el.missionStarter.textContent = starter ?? '';
    el.missionBlock.hidden = !starter;
    el.defaultBlock.hidden = shown || Boolean(starter);
  }

  /**
   * Clicks the stop button of the now card, which asks the student to confirm. If necessary, expands the card first.
   */
  function stopMission(): void {
    page.pane.uncoverChat();
    for (const control of ['[aria-expanded="false"]', '[data-learning-action="stop-mission"]']) {
      el.learningNowCard.querySelector<HTMLElement>(control)?.click();
    }
  }

  const syncActive = () => void view?.syncActive();

  return {
    verbs: {
      get isMissionShown() {
        return isMissionShown;
      },
    },
    start() {
      zolt.onStreamEvent(({ conversationId, event }) => {
        if (event.type === 'turn_completed') view?.noteTurnCompleted(conversationId);
        if (event.type === 'turn_failed') view?.noteTurnEnded();
      });
      el.headerStopMission.addEventListener('click', stopMission);
      el.lobbySettings.addEventListener('click', page.settings.openSettingsDialog);
      const saveDrafts = () => void view?.saveDrafts();
      addEventListener('pagehide', saveDrafts);
      // `capture` runs this before the button's own listener signs the student out. Afterwards, nothing could be saved.
      el.signOutBtn.addEventListener('click', saveDrafts, { capture: true });
      loaded = load().catch((error) => console.error('[learning] view failed to load', error));
    },
    signInChanged() {
      const { signedIn } = page.session;
      if (signedIn && !wasSignedIn) void openLobby();
      if (!signedIn) view?.resetForSignOut();
      wasSignedIn = signedIn;
    },
    saveDrafts: async () => view?.saveDrafts(),
    placeChanged: syncActive,
    conversationChanged: syncActive,
    stayed: syncActive, // also called after a conversation was deleted, possibly the mission's
    turnStarted() {
      isCollapsePending = !isMissionShown;
      view?.collapseNowCard();
    },
    turnEnded() {
      isCollapsePending = false;
    },
  };
}
