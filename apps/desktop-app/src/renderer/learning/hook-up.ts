import { markdownLoaded } from '../conversation/markdown/lazy-markdown';
import type { Needs, PageModule } from '../page';
import { getLocale } from '../page-i18n';
import { type CourseNeeds, createCourseLinks } from './course-links';
import { loadLearningStyles } from './learning-styles';
import type { CapabilityView } from './view/capability-view';

/** The course beside the chat. It is loaded after the page's start, which works without it. */
export interface Learning {
  /** A mission is running, next or just finished. */
  readonly isMissionShown: boolean;
}

export function createLearning(
  page: CourseNeeds & Needs<'composer' | 'conversation' | 'pane' | 'screen' | 'session' | 'settings'>,
): PageModule<Learning> {
  const { zolt, el } = page;
  let loaded: Promise<void> | undefined;
  /** None until it is loaded, and when that has failed. */
  let view: CapabilityView | undefined;
  let missionPromptFor: typeof import('./pack-catalogue').missionPromptFor | undefined;
  let isMissionShown = false;
  let wasSignedIn = false;
  /** A turn has started before its mission showed. */
  let isFoldOwed = false;

  async function load(): Promise<void> {
    await markdownLoaded; // the open conversation comes first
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
    page.screen.show(el.lobbyScreen); // the chat would only flash up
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
    if (active && isFoldOwed) {
      isFoldOwed = false;
      queueMicrotask(() => view?.collapseNowCard());
    }
  }

  /** The empty conversation offers the sentence that begins the mission, and nothing else while one is shown. */
  function showMissionStarter(starter: string | undefined, shown: boolean): void {
    el.missionStarter.textContent = starter ?? '';
    el.missionBlock.hidden = !starter;
    el.defaultBlock.hidden = shown || Boolean(starter);
  }

  /** The card, unfolded if need be, asks whether the student means it. */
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
      el.signOutBtn.addEventListener('click', saveDrafts, { capture: true }); // before it is nobody's any more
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
    stayed: syncActive, // the mission's conversation may have been deleted while another one is open
    turnStarted() {
      isFoldOwed = !isMissionShown;
      view?.collapseNowCard();
    },
    turnEnded() {
      isFoldOwed = false;
    },
  };
}
