import { attempt } from '../../attempt';
import type { PageElements } from '../../elements';
import { setHidden } from '../../widgets/dom';
import { renderCapabilityList } from '../capability-list';
import { renderHub, renderHubSkeleton } from '../hub-view/hub';
import type { HubState } from '../hub-view/hub-state';
import { renderMissionMap } from '../hub-view/mission-map';
import { CAPABILITY_LABELS, label } from '../learning-shared';
import { type NowCardView, renderNowCard } from '../now-card/now-card';
import { catalogue } from '../pack-catalogue';
import { countDone } from '../pack-progress';
import { evaluateSpaces, type SpaceStatus, spaceTitle } from '../spaces';
import { checkSignature, HINT_ATTEMPTS } from './actions/hints';
import type { Answers } from './answers';
import { showDoneMoment } from './done-dialog';
import { drawInto } from './draw';
import type { MissionProgress } from './mission-progress';
import type { CapabilityViewOptions, LearningScreen } from './options';
import { findPack, packOf, spaceOfFolder } from './pack-lookup';
import type { NowMission, ViewState } from './view-state';

/** Renders the course's views from the current state. */
export interface Drawing {
  /** Renders the now card and the lobby. If one fails, the other is still rendered. */
  redraw(): void;
  renderCard(): void;
  /** `focus` is for a newly opened view: focuses the title, and scrolls to the top or to the current mission. */
  renderHome(options?: { focus: boolean }): void;
  renderSkills(): void;
  /** Shows whether a job is running: dims the other buttons and adds a spinner to the clicked one. */
  showBusy(): void;
  showScreen(screen: LearningScreen): void;
  closeDoneMoment(): void;
  /** If the focused element is gone, focuses the now card, the message box or the lobby's title. */
  recoverFocus(): void;
  spaces(): SpaceStatus[];
  isTypingInCard(): boolean;
}

/** For each value of `revealInBody`, selectors for the part to scroll to. The first match counts. */
const REVEALED = {
  checks: ['.check.is-fail', '.check.is-error', '.now-checks'],
  hint: ['.now-hint'],
};

export function createDrawing(
  state: ViewState,
  options: CapabilityViewOptions,
  el: PageElements,
  answers: Answers,
  progress: MissionProgress,
): Drawing {
  const { learningNowCard: card, lobbyBody, lobbyScreen, lobbyTrigger, lobbyTriggerLabel } = el;
  let shownRunId: string | undefined;
  const isTypingInCard = () => card.contains(document.activeElement?.closest('textarea') ?? null);

  function redraw(): void {
    attempt(renderCard);
    attempt(renderHome);
  }

  function renderCard(): void {
    const { active, revealInBody } = state;
    state.revealInBody = undefined;
    reportMission();
    // Must run before the card is cleared: the dialog checks whether the student is typing in the card.
    if (!active) showDoneMoment(state, el.doneMomentDialog, options.locale());
    if (active?.missionRunId !== shownRunId) card.replaceChildren(); // so that another mission starts at the top
    shownRunId = active?.missionRunId;
    drawInto(card, active ? renderNowCard(nowCardView(active)) : '');
    setHidden(card, !active);
    if (active) void answers.read(renderCard);
    showBusy();
    // Scrolling would move the answer box out of view while the student types.
    if (revealInBody && !isTypingInCard()) {
      const found = REVEALED[revealInBody].map((part) => card.querySelector(part)).find(Boolean);
      found?.scrollIntoView({ block: 'nearest' });
    }
  }

  function reportMission(): void {
    const { active, nextUp, lastFinished } = state;
    const isShown = Boolean(active || nextUp || lastFinished);
    const starter = active && catalogue.MISSION_STARTERS[active.mission.id]?.[options.locale()];
    options.onActiveMissionChanged?.(isShown, starter, active?.mission.id, isElsewhere(active));
  }

  function isElsewhere(active: NowMission | undefined): boolean {
    const bound = active?.conversationId;
    return bound !== undefined && bound !== options.currentConversationId?.();
  }

  function nowCardView(active: NowMission): NowCardView {
    const { mission, missionRunId, results, isFolderGone } = active;
    const locale = options.locale();
    const pack = packOf(mission.id);
    const hint = state.hint?.runId === missionRunId ? state.hint : undefined;
    const areResultsUnchanged = hint?.signature === checkSignature(active);
    return {
      mission,
      path: pack && {
        title: pack.title[locale],
        ...(!isProgressUnknown() && { done: countDone(pack, state.completedMissions) }),
        total: pack.missions.length,
      },
      results,
      running: state.checkingRunId === missionRunId,
      working: state.workingAction,
      stage: progress.stageOf(active),
      collapsed: state.collapsedRuns.has(missionRunId),
      answer: state.answers.get(missionRunId)?.text ?? '',
      saveNote: state.saveNote?.runId === missionRunId ? state.saveNote.text : '',
      hint: {
        text: hint?.text,
        loading: state.hintingRunId === missionRunId,
        exhausted: hint !== undefined && areResultsUnchanged && hint.attempt >= HINT_ATTEMPTS,
      },
      elsewhere: isElsewhere(active),
      isFolderGone,
      stopConfirm: state.stopConfirmRunId === missionRunId,
      locale,
    };
  }

  function renderHome({ focus } = { focus: false }): void {
    const title = spaceTitle(spaceOfFolder(options.folderPackId?.(), state.hubSpace));
    lobbyTriggerLabel.textContent = title;
    lobbyTrigger.title = title;
    if (lobbyScreen.hidden) return; // the lobby is rendered when it opens

    if (focus) lobbyBody.replaceChildren();
    drawInto(lobbyBody, lobbyMarkup());
    showBusy();
    if (!focus) return;
    lobbyBody.scrollTop = 0;
    lobbyBody.querySelector<HTMLElement>('[data-hub-focus]')?.focus();
    const step = lobbyBody.querySelector('.step.is-now');
    const isBelow = step && step.getBoundingClientRect().bottom > innerHeight;
    if (isBelow) step.scrollIntoView({ block: 'center' });
  }

  function showBusy(): void {
    for (const host of [card, lobbyBody]) host.classList.toggle('is-busy', state.busy);
    if (state.busy && state.pendingTrigger) state.pendingTrigger.ariaBusy = 'true';
  }

  function lobbyMarkup(): string {
    if (!state.stateLoaded) return renderHubSkeleton(options.locale(), state.hubSpace);
    const pack = state.doorFloor === 'map' ? findPack(state.mapPackId) : undefined;
    return pack ? renderMissionMap(pack, hubState()) : renderHub(hubState());
  }

  function hubState(): HubState {
    const { active, hubSpace, stopConfirmRunId } = state;
    return {
      packs: catalogue.PROJECT_PACKS.filter(({ space = 'academy' }) => space === hubSpace),
      space: hubSpace,
      spaces: spaces(),
      completed: state.completedMissions,
      isProgressUnknown: isProgressUnknown(),
      facts: state.unlockFacts,
      states: state.states,
      locale: options.locale(),
      folderPackId: options.folderPackId?.(),
      active: active?.mission,
      isFolderGone: active?.isFolderGone === true,
      covers: state.covers,
      packsWithFolder: state.packsWithFolder,
      stopConfirm: active !== undefined && stopConfirmRunId === active.missionRunId,
    };
  }

  /** Until the learning service has answered, an empty list does not mean that no mission is done. */
  const isProgressUnknown = () => !state.isProgressRead && state.completedMissions.size === 0;

  function spaces(): SpaceStatus[] {
    const locale = options.locale();
    return evaluateSpaces(state.unlockFacts, (id) => label(CAPABILITY_LABELS, id, locale), locale);
  }

  /**
   * Clears the state before closing the dialog. Otherwise, a redraw before the `close` event would open the dialog
   * again.
   */
  function closeDoneMoment(): void {
    if (!state.lastFinished && !state.nextUp) return;
    state.lastFinished = undefined;
    state.nextUp = undefined;
    el.doneMomentDialog.close();
    redraw();
  }

  function recoverFocus(): void {
    const { activeElement, body } = document;
    const isFocusLost = activeElement === body || !activeElement?.checkVisibility();
    if (!isFocusLost) return;
    const target = lobbyScreen.hidden
      ? (card.querySelector<HTMLElement>('.now-head') ?? el.input)
      : lobbyBody.querySelector<HTMLElement>('[data-hub-focus]');
    target?.focus();
  }

  return {
    redraw,
    renderCard,
    renderHome,
    renderSkills() {
      const list = renderCapabilityList(state.states, options.locale(), isProgressUnknown());
      drawInto(el.learningMapBody, list);
    },
    showBusy,
    showScreen(screen) {
      options.onScreenChanged?.(screen);
      state.stopConfirmRunId = undefined;
      renderCard();
      if (screen === 'lobby') renderHome({ focus: true });
      else recoverFocus();
    },
    closeDoneMoment,
    recoverFocus,
    spaces,
    isTypingInCard,
  };
}
