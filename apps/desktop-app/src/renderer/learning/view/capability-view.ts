import { isRecord } from '@zolt/agent-protocol/records';
import type { PageElements } from '../../elements';
import { createRenewableSignal } from '../../renewable-signal';
import { HUB_COPY } from '../hub-view/copy';
import { clearStageFlags } from '../now-card/mission-stage';
import { applyContentBundle } from '../pack-catalogue';
import { createActions } from './actions/capability-actions';
import { createAnswers } from './answers';
import { controlOf } from './draw';
import { createDrawing } from './drawing';
import type { LearningView } from './learning-view';
import { createMissionProgress } from './mission-progress';
import type { CapabilityViewOptions } from './options';
import { spaceOfFolder } from './pack-lookup';
import { createStateLoader } from './state-loader';
import { createToast } from './toast';
import { initialViewState, type ViewState } from './view-state';

/** The course's interface for the rest of the page. */
export interface CapabilityView {
  /** Adds the listeners and loads the state. Call this only once. */
  init(): void;
  openLobby(): void;
  refreshState(): Promise<void>;
  /** Asks the main process which mission is running. Call this when another conversation or folder has been opened. */
  syncActive(): Promise<void>;
  resetForSignOut(): void;
  /** Saves the typed answer. Call this before the student leaves the mission. */
  saveDrafts(): Promise<void>;
  /** Call this when a turn starts. Notes the turn, and collapses the now card to make room for the conversation. */
  collapseNowCard(): void;
  noteTurnCompleted(conversationId: string | undefined): void;
  noteTurnEnded(): void;
}

const MY_SKILLS = { ko: '나의 스킬', en: 'My skills' };
const OPEN_MY_SKILLS = { ko: '나의 스킬 열기', en: 'Open my skills' };
const SKILLS_NOTE = {
  ko: '미션을 Agent와 함께 하면 그동안 한 일을 검사해서 레벨이 올라요.',
  en: 'Do missions with the Agent; we check what you did and level you up.',
};

export function createCapabilityView(options: CapabilityViewOptions, el: PageElements): CapabilityView {
  const { bridge } = options;
  const storage = pageStorage();
  const state: ViewState = initialViewState();
  const session = createRenewableSignal();
  const answers = createAnswers(state, options);
  const toast = createToast(el.learningToast, (line) => {
    if (el.lobbyBody.checkVisibility()) el.lobbyBody.after(line);
    else if (el.chatColumn.checkVisibility()) el.chatToast.before(line);
    else el.previewPane.append(line);
  });
  const progress = createMissionProgress(state, options, storage);
  const drawing = createDrawing(state, options, el, answers, progress);
  const stateLoader = createStateLoader(state, options, drawing, toast, answers, loadCurriculum(bridge));
  const view: LearningView = {
    state,
    options,
    el,
    answers,
    session,
    ...toast,
    ...progress,
    ...drawing,
    ...stateLoader,
  };
  const { dispatch, resumeCompletion } = createActions(view);

  function wireControls(): void {
    for (const host of [el.learningNowCard, el.lobbyBody, el.lobbySpacesBody, el.doneMomentDialog]) {
      host.addEventListener('click', dispatch);
      host.addEventListener('keydown', ignoreHeldKey);
    }
    el.learningNowCard.addEventListener('input', ({ target }) => {
      if (!(target instanceof HTMLTextAreaElement)) return;
      answers.setText(target.value);
      if (!state.saveNote) return;
      state.saveNote = undefined;
      view.renderCard();
    });
    // Save the answer as soon as the student leaves the box, in case the app crashes.
    el.learningNowCard.addEventListener('focusout', () => void answers.flush());
    for (const opener of [el.learningMapTrigger, el.lobbySkills]) {
      opener.addEventListener('click', () => {
        el.learningMapDialog.showModal();
        void refreshAll();
      });
    }
    el.learningMapClose.addEventListener('click', () => el.learningMapDialog.close());
    el.lobbySpacesClose.addEventListener('click', () => el.lobbySpacesDialog.close());
    el.lobbyTrigger.addEventListener('click', () => {
      state.hubSpace = spaceOfFolder(options.folderPackId?.(), state.hubSpace); // the space whose name is on the button
      state.doorFloor = 'hub';
      void refreshAll();
      view.showScreen('lobby');
    });
    // `close` comes too late: a redraw between `cancel` and `close` would open the dialog again.
    el.doneMomentDialog.addEventListener('cancel', view.closeDoneMoment);
    el.doneMomentDialog.addEventListener('keydown', (event) => {
      if (event.key === 'Escape' && state.busy) event.preventDefault(); // the next mission is already starting
    });
    el.doneMomentDialog.addEventListener('close', () => {
      view.closeDoneMoment();
      view.recoverFocus();
    });
  }

  function writeFixedTexts(): void {
    const locale = options.locale();
    el.lobbySpacesTitle.textContent = HUB_COPY.spacesTitle[locale];
    el.learningMapNote.textContent = SKILLS_NOTE[locale];
    el.learningMapTrigger.title = MY_SKILLS[locale];
    el.learningMapTrigger.ariaLabel = OPEN_MY_SKILLS[locale];
    for (const door of [el.learningMapTrigger, el.lobbyTrigger]) door.hidden = false;
  }

  function refreshAll(): Promise<void> {
    void view.refreshState();
    return view.syncActive();
  }

  /** Marks the turn as over. Returns whether files changed during the turn. */
  function endTurn(): boolean {
    const { filesChangedThisTurn } = state;
    state.turnInFlight = false;
    state.filesChangedThisTurn = false;
    return filesChangedThisTurn;
  }

  return {
    init() {
      writeFixedTexts();
      wireControls();
      bridge.onWorkspaceFilesChanged(() => {
        if (performance.now() >= state.ownWriteUntil) {
          state.filesChangedThisTurn = state.turnInFlight;
          answers.invalidate(); // the agent, an editor or sync may have changed the answer's file
        }
        if (state.active) void view.syncActive(); // the mission's folder may have been deleted or restored
      });
      void refreshAll().then(resumeCompletion);
    },
    openLobby() {
      state.doorFloor = 'hub';
      state.stateLoaded = false;
      void refreshAll();
      view.showScreen('lobby');
    },
    refreshState: view.refreshState,
    syncActive: view.syncActive,
    resetForSignOut() {
      view.ignorePendingReads();
      session.renew();
      Object.assign(state, initialViewState());
      clearStageFlags(storage);
      el.doneMomentDialog.close();
      view.clearToast();
      view.showBusy();
      view.redraw();
      view.renderSkills();
    },
    async saveDrafts() {
      await answers.flush();
    },
    collapseNowCard() {
      const { active, collapsedRuns } = state;
      state.turnInFlight = true;
      state.filesChangedThisTurn = false;
      if (!active || view.isTypingInCard()) return;
      collapsedRuns.add(active.missionRunId);
      view.renderCard();
    },
    noteTurnCompleted(conversationId) {
      const hasChangedFiles = endTurn();
      const { active } = state;
      const bound = active?.conversationId;
      if (conversationId !== undefined && bound !== undefined && bound !== conversationId) return;
      if (hasChangedFiles) view.revealWorkAfterTurn();
      if (!active) return;
      view.setFlags(active, { turnCompletedSinceCheck: true });
      view.renderCard();
    },
    noteTurnEnded: endTurn,
  };
}

/** Switches to the downloaded curriculum, if there is one. */
async function loadCurriculum(bridge: CapabilityViewOptions['bridge']): Promise<void> {
  const bundle = await bridge.learningContentBundle().catch(() => null); // on failure, the built-in curriculum stays
  if (isRecord(bundle)) applyContentBundle(bundle);
}

/** A held Enter key would also press the control that replaces the button. */
function ignoreHeldKey(event: KeyboardEvent): void {
  if (event.repeat && event.key === 'Enter' && controlOf(event.target)) event.preventDefault();
}

/** Returns the browser's storage, or undefined if access is blocked. */
function pageStorage(): Storage | undefined {
  try {
    return localStorage;
  } catch {
    return undefined;
  }
}
