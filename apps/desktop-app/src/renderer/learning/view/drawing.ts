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

/** Brings the view's record on screen. */
export interface Drawing {
  /** The now card and the lobby; a fault in one leaves the other alone. */
  redraw(): void;
  renderCard(): void;
  /** With the focus it is another floor, which begins at its title. */
  renderHome(options?: { focus: boolean }): void;
  renderSkills(): void;
  /** Dims what cannot be pressed while a job runs. */
  showBusy(): void;
  showScreen(screen: LearningScreen): void;
  leaveDoneMoment(): void;
  /** Gives the focus to the mission, to the message box or to the lobby's floor when what had it is gone. */
  settleFocus(): void;
  spaces(): SpaceStatus[];
  isTypingInCard(): boolean;
}

/** Where the next drawing of the now card scrolls to; the first that is there. */
const REVEALED = {
  checks: ['.check.is-fail', '.check.is-error', '.now-checks'],
  hint: ['.now-hint'],
};

export function createDrawing(
  state: ViewState,
  options: CapabilityViewOptions,
  el: PageElements,
  answers: Answers,
  stage: MissionProgress,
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
    reportMissionRail();
    if (!active) showDoneMoment(state, el.doneMomentDialog, options.locale()); // while the box that is written in is there
    if (active?.missionRunId !== shownRunId) card.replaceChildren(); // another mission begins at its top
    shownRunId = active?.missionRunId;
    drawInto(card, active ? renderNowCard(nowCardView(active)) : '');
    setHidden(card, !active);
    if (active) void answers.read(renderCard);
    showBusy();
    // Whoever is typing keeps the box in sight.
    if (revealInBody && !isTypingInCard()) {
      const found = REVEALED[revealInBody].map((part) => card.querySelector(part)).find(Boolean);
      found?.scrollIntoView({ block: 'nearest' });
    }
  }

  function reportMissionRail(): void {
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
    const isSameSpot = hint?.at === checkSignature(active);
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
      stage: stage.stageOf(active),
      collapsed: state.collapsedRuns.has(missionRunId),
      answer: state.answers.get(missionRunId)?.text ?? '',
      saveNote: state.saveNote?.runId === missionRunId ? state.saveNote.text : '',
      hint: {
        text: hint?.text,
        loading: state.hintingRunId === missionRunId,
        exhausted: hint !== undefined && isSameSpot && hint.attempt >= HINT_ATTEMPTS,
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
    if (lobbyScreen.hidden) return; // it is drawn when it shows

    if (focus) lobbyBody.replaceChildren();
    drawInto(lobbyBody, renderFloor());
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

  function renderFloor(): string {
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

  /** Whoever seems to have done nothing may only not have been recognised yet. */
  const isProgressUnknown = () => !state.isProgressRead && state.completedMissions.size === 0;

  function spaces(): SpaceStatus[] {
    const locale = options.locale();
    return evaluateSpaces(state.unlockFacts, (id) => label(CAPABILITY_LABELS, id, locale), locale);
  }

  /** Forgets it first: the dialog tells only later that it has closed. */
  function leaveDoneMoment(): void {
    if (!state.lastFinished && !state.nextUp) return;
    state.lastFinished = undefined;
    state.nextUp = undefined;
    el.doneMomentDialog.close();
    redraw();
  }

  function settleFocus(): void {
    const { activeElement, body } = document;
    const isAdrift = activeElement === body || !activeElement?.checkVisibility();
    if (!isAdrift) return;
    const place = lobbyScreen.hidden
      ? (card.querySelector<HTMLElement>('.now-head') ?? el.input)
      : lobbyBody.querySelector<HTMLElement>('[data-hub-focus]');
    place?.focus();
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
      else settleFocus();
    },
    leaveDoneMoment,
    settleFocus,
    spaces,
    isTypingInCard,
  };
}
