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
import { createSync } from './sync';
import { createToast } from './toast';
import { nothingLearned, type ViewState } from './view-state';

/** The learning side of the page, as the chat page drives it. */
export interface CapabilityView {
  /** Called once. */
  init(): void;
  openLobby(): void;
  refreshState(): Promise<void>;
  /** Another conversation or folder may have another mission. */
  syncActive(): Promise<void>;
  resetForSignOut(): void;
  /** Saves what the student has typed, because they are about to leave it. */
  saveDrafts(): Promise<void>;
  /** A turn has started; the now card leaves its room to the conversation. */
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
  const state: ViewState = nothingLearned();
  const presence = createRenewableSignal();
  const answers = createAnswers(state, options);
  const toast = createToast(el.learningToast, (line) => {
    if (el.lobbyBody.checkVisibility()) el.lobbyBody.after(line);
    else if (el.chatColumn.checkVisibility()) el.chatToast.before(line);
    else el.previewPane.append(line);
  });
  const stage = createMissionProgress(state, options, storage);
  const drawing = createDrawing(state, options, el, answers, stage);
  const sync = createSync(state, options, drawing, toast, answers, loadCurriculum(bridge));
  const view: LearningView = {
    state,
    options,
    el,
    answers,
    presence,
    ...toast,
    ...stage,
    ...drawing,
    ...sync,
  };
  const { dispatch, takeUpCompletion } = createActions(view);

  function wireControls(): void {
    for (const host of [el.learningNowCard, el.lobbyBody, el.lobbySpacesBody, el.doneMomentDialog]) {
      host.addEventListener('click', dispatch);
      host.addEventListener('keydown', ignoreHeldKey);
    }
    el.learningNowCard.addEventListener('input', ({ target }) => {
      if (!(target instanceof HTMLTextAreaElement)) return;
      answers.take(target.value);
      if (!state.saveNote) return;
      state.saveNote = undefined;
      view.renderCard();
    });
    // Whoever has left the box takes the answer for kept, also if the app should crash.
    el.learningNowCard.addEventListener('focusout', () => void answers.flush());
    for (const opener of [el.learningMapTrigger, el.lobbySkills]) {
      opener.addEventListener('click', () => {
        el.learningMapDialog.showModal();
        void readAgain();
      });
    }
    el.learningMapClose.addEventListener('click', () => el.learningMapDialog.close());
    el.lobbySpacesClose.addEventListener('click', () => el.lobbySpacesDialog.close());
    el.lobbyTrigger.addEventListener('click', () => {
      state.hubSpace = spaceOfFolder(options.folderPackId?.(), state.hubSpace); // as the button says
      state.doorFloor = 'hub';
      void readAgain();
      view.showScreen('lobby');
    });
    // By the time that it tells of having closed, something else may have been drawn.
    el.doneMomentDialog.addEventListener('cancel', view.leaveDoneMoment);
    el.doneMomentDialog.addEventListener('keydown', (event) => {
      if (event.key === 'Escape' && state.busy) event.preventDefault(); // the next mission is on its way
    });
    el.doneMomentDialog.addEventListener('close', () => {
      view.leaveDoneMoment();
      view.settleFocus();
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

  function readAgain(): Promise<void> {
    void view.refreshState();
    return view.syncActive();
  }

  /** Whether files have changed since the turn began. */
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
          answers.expectNewerFiles(); // from the agent, another editor or another computer
        }
        if (state.active) void view.syncActive(); // its folder itself may be gone, or back
      });
      void readAgain().then(takeUpCompletion);
    },
    openLobby() {
      state.doorFloor = 'hub';
      state.stateLoaded = false;
      void readAgain();
      view.showScreen('lobby');
    },
    refreshState: view.refreshState,
    syncActive: view.syncActive,
    resetForSignOut() {
      view.dropAnswers();
      presence.renew();
      Object.assign(state, nothingLearned());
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

/** A delivered curriculum replaces the built-in one as long as the page lives. */
async function loadCurriculum(bridge: CapabilityViewOptions['bridge']): Promise<void> {
  const bundle = await bridge.learningContentBundle().catch(() => null); // the built-in one stays
  if (isRecord(bundle)) applyContentBundle(bundle);
}

/** A key that stays down would press what takes the place of the pressed button, too. */
function ignoreHeldKey(event: KeyboardEvent): void {
  if (event.repeat && event.key === 'Enter' && controlOf(event.target)) event.preventDefault();
}

/** None when the browser refuses it. */
function pageStorage(): Storage | undefined {
  try {
    return localStorage;
  } catch {
    return undefined;
  }
}
