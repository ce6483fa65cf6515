import { renderSpacesSheet } from '../../hub-view/spaces-sheet';
import { catalogue } from '../../pack-catalogue';
import { findMission } from '../../pack-progress';
import { controlOf, drawInto } from '../draw';
import type { LearningView } from '../learning-view';
import { findPack } from '../pack-lookup';
import { askHint } from './hints';
import { createMissionChecks } from './mission-checks';
import { createMissionStart } from './mission-start';
import { createWorkLatch } from './work-latch';

/** Runs the actions of the course's buttons. */
export interface Actions {
  /** Runs the action of the clicked control. Ignores clicks elsewhere. */
  dispatch(event: Event): void;
  /** If a mission was being completed when the page was reloaded, waits for the result and shows it. */
  resumeCompletion(): Promise<void>;
}

type Action = (control: HTMLElement) => unknown;

const OPEN_FROM_LIST = {
  ko: '왼쪽 대화 목록에서 미션 대화를 열어주세요.',
  en: "Open the mission's conversation from the list on the left.",
};
const NO_PREVIEW = { ko: '미리보기를 열 수 없어요.', en: "Can't open the preview." };
const NOT_SAVED = { ko: '저장하지 못했어요', en: "Couldn't save" };
const START_PAGE = 'index.html';
const STILL_BUILT = {
  ko: '아직 만들고 있는 곳이에요. 지금은 미션을 이어가요.',
  en: 'Still being built. Keep going with your missions for now.',
};
const NOT_OPEN = {
  ko: '아직 열리지 않았어요. 카드의 조건을 채우면 열립니다.',
  en: 'Not open yet — the card lists what it is waiting for.',
};

export function createActions(view: LearningView): Actions {
  const { state, options, el } = view;
  const latch = createWorkLatch(view);
  const { runExclusive } = latch;
  const { startPackMission, resumeMission, returnToPack } = createMissionStart(view, latch);
  const { runChecks, completeMission, resumeCompletion } = createMissionChecks(view, latch);

  const actions: Readonly<Record<string, Action>> = {
    'start-project-mission'({ dataset }) {
      const pack = findPack(dataset.projectId);
      const mission = findMission(pack, dataset.missionId);
      if (pack && mission) void runExclusive(() => startPackMission(pack, mission, dataset.replay === '1'));
    },
    'next-mission': startNextMission,
    'next-mission-later': view.closeDoneMoment,
    'toggle-now-card': toggleNowCard,
    'go-mission-chat': goToMissionChat,
    'ask-hint': () => askHint(view),
    'show-game': openWork,
    'open-lesson': openLesson,
    'view-artifact': viewArtifact,
    'save-answer': saveAnswer,
    'run-validators': runChecks,
    'complete-mission': completeMission,
    'resume-mission'() {
      const { active } = state;
      if (active) void runExclusive(() => resumeMission(active));
    },
    'to-lobby': () => showLobbyView('hub'),
    'open-pack-map'({ dataset }) {
      const pack = findPack(dataset.projectId);
      if (!pack?.missions.length) return;
      state.mapPackId = pack.id;
      state.hubSpace = pack.space ?? 'academy';
      showLobbyView('map');
    },
    'open-spaces'() {
      drawInto(el.lobbySpacesBody, renderSpacesSheet(view.spaces(), options.locale()));
      el.lobbySpacesDialog.showModal();
    },
    // Must not run while a mission is starting: the start would fail, because another folder would be open.
    'enter-free': () =>
      runExclusive(async () => {
        await options.onEnterFreeMode?.();
        view.showScreen('chat');
      }),
    'enter-space': enterSpace,
    'stop-mission': (control) => askToStop(control, state.active?.missionRunId),
    'keep-mission': (control) => askToStop(control, undefined),
    'abandon-mission': () => runExclusive(abandonMission),
  };

  async function startNextMission(): Promise<void> {
    const { nextUp } = state;
    if (!nextUp) return;
    // The dialog stays open until the mission has started, so that the clicked button can show its spinner.
    await runExclusive(() =>
      startPackMission(nextUp.pack, nextUp.mission, false).finally(view.closeDoneMoment),
    );
  }

  function toggleNowCard(): void {
    const { active, collapsedRuns } = state;
    if (!active) return;
    if (!collapsedRuns.delete(active.missionRunId)) collapsedRuns.add(active.missionRunId);
    view.renderCard();
    el.learningNowCard.querySelector<HTMLElement>('.now-head')?.focus();
  }

  function goToMissionChat(): void {
    const conversationId = state.active?.conversationId;
    if (conversationId === undefined) return;
    if (options.openConversation) void options.openConversation(conversationId);
    else view.showToast(OPEN_FROM_LIST[options.locale()]);
  }

  /**
   * Opens the student's work. If the student has left the pack's folder during the checks, switches back to it first.
   */
  async function openWork(): Promise<void> {
    const pack = state.lastFinished?.pack;
    view.closeDoneMoment();
    const show = () => {
      view.showScreen('chat');
      view.putWorkOnStage(true);
    };
    if (!pack || pack.id === options.folderPackId?.()) return show();
    await runExclusive(async () => {
      if (await returnToPack(pack)) show();
    });
  }

  function openLesson(): void {
    const { active } = state;
    const lesson = active && catalogue.MISSION_LESSONS[active.mission.id];
    if (!lesson || !view.putLessonOnStage(lesson, true)) return;
    view.setFlags(active, { lessonOpened: true });
    view.showScreen('chat');
  }

  /** Opens the result of a finished mission, after switching to the pack's folder. */
  async function viewArtifact({ dataset }: HTMLElement): Promise<void> {
    const pack = findPack(dataset.projectId);
    const artifact = catalogue.MISSION_ARTIFACTS[dataset.missionId ?? ''];
    if (!pack || !artifact) return;
    const { openInPreview } = options;
    if (!openInPreview) return view.showToast(NO_PREVIEW[options.locale()]);
    await runExclusive(async () => {
      if (!(await returnToPack(pack))) return;
      // The path may lead to an archive, which is created only when a later mission starts. Until then, the result is
      // still the project's start page.
      const isThere = options.bridge.readWorkspaceFile(artifact).then(
        () => true,
        () => false,
      );
      openInPreview((await latch.whileSignedIn(isThere)) ? artifact : START_PAGE);
      view.showScreen('chat');
    });
  }

  async function saveAnswer(control: HTMLElement): Promise<void> {
    const field = control.closest('.now-answer')?.querySelector('textarea');
    const runId = state.active?.missionRunId;
    if (!field || runId === undefined) return;
    const text = field.value;
    const file = await view.answers.save(text);
    if (state.answers.get(runId)?.text !== text) return; // the student has typed more, which is not saved yet
    const saved = { ko: `${file}에 저장했어요`, en: `Saved to ${file}` };
    state.saveNote = { text: (file ? saved : NOT_SAVED)[options.locale()], runId };
    view.renderCard();
  }

  function showLobbyView(doorFloor: typeof state.doorFloor): void {
    state.doorFloor = doorFloor;
    state.stopConfirmRunId = undefined;
    view.renderHome({ focus: true });
  }

  function enterSpace({ dataset }: HTMLElement): void {
    const space = view.spaces().find(({ def }) => def.id === dataset.spaceId);
    if (space?.def.hasContent && space.gate === 'available') {
      el.lobbySpacesDialog.close();
      state.hubSpace = space.def.id;
      showLobbyView('hub');
      return;
    }
    const answer = (space?.def.hasContent ? NOT_OPEN : STILL_BUILT)[options.locale()];
    // A toast would be hidden behind the dialog.
    if (el.lobbySpacesDialog.open) el.lobbySpacesNote.textContent = answer;
    else view.showToast(answer);
  }

  /**
   * Shows or hides the question whether to stop the mission, in the lobby and on the now card. The focus stays where
   * the student clicked.
   */
  function askToStop(control: HTMLElement, runId: string | undefined): void {
    const host = el.lobbyBody.contains(control) ? el.lobbyBody : el.learningNowCard;
    state.stopConfirmRunId = runId;
    view.redraw();
    const answer = runId === undefined ? 'stop-mission' : 'keep-mission';
    host.querySelector<HTMLElement>(`[data-learning-action="${answer}"]`)?.focus();
  }

  async function abandonMission(): Promise<void> {
    const runId = state.active?.missionRunId;
    if (runId === undefined) return;
    await latch.whileSignedIn(options.bridge.learningAbandonMission(runId));
    state.stopConfirmRunId = undefined;
    if (state.active?.missionRunId === runId) view.setActive(undefined);
    view.closeDoneMoment();
    view.redraw();
    view.recoverFocus();
  }

  return {
    resumeCompletion,
    dispatch({ target }) {
      const control = controlOf(target);
      if (!control) return;
      // The next mission is already starting. Closing the dialog now would not stop it.
      if (state.busy && el.doneMomentDialog.contains(control)) return;
      if (!state.busy) state.pendingTrigger = control;
      actions[control.dataset.learningAction ?? '']?.(control);
    },
  };
}
