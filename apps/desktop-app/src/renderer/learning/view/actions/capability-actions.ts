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

/** Does what the controls of the learning side are for. */
export interface Actions {
  /** Follows a press; one beside every control does nothing. */
  dispatch(event: Event): void;
  /** A mission may still be judged that was handed in before the page was loaded. */
  takeUpCompletion(): Promise<void>;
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
  const { guarded } = latch;
  const { startPackMission, resumeMission, returnToPack } = createMissionStart(view, latch);
  const { runChecks, completeMission, takeUpCompletion } = createMissionChecks(view, latch);

  const actions: Readonly<Record<string, Action>> = {
    'start-project-mission'({ dataset }) {
      const pack = findPack(dataset.projectId);
      const mission = findMission(pack, dataset.missionId);
      if (pack && mission) void guarded(() => startPackMission(pack, mission, dataset.replay === '1'));
    },
    'next-mission': startNextMission,
    'next-mission-later': view.leaveDoneMoment,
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
      if (active) void guarded(() => resumeMission(active));
    },
    'to-lobby': () => goToFloor('hub'),
    'open-pack-map'({ dataset }) {
      const pack = findPack(dataset.projectId);
      if (!pack?.missions.length) return;
      state.mapPackId = pack.id;
      state.hubSpace = pack.space ?? 'academy';
      goToFloor('map');
    },
    'open-spaces'() {
      drawInto(el.lobbySpacesBody, renderSpacesSheet(view.spaces(), options.locale()));
      el.lobbySpacesDialog.showModal();
    },
    // Under the latch: a mission that is starting would go on in the free folder.
    'enter-free': () =>
      guarded(async () => {
        await options.onEnterFreeMode?.();
        view.showScreen('chat');
      }),
    'enter-space': enterSpace,
    'stop-mission': (control) => askToStop(control, state.active?.missionRunId),
    'keep-mission': (control) => askToStop(control, undefined),
    'abandon-mission': () => guarded(abandonMission),
  };

  async function startNextMission(): Promise<void> {
    const { nextUp } = state;
    if (!nextUp) return;
    // Until the mission is there, the pressed button shows that it is on its way.
    await guarded(() => startPackMission(nextUp.pack, nextUp.mission, false).finally(view.leaveDoneMoment));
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

  /** The student may have left the pack's folder while their mission was judged. */
  async function openWork(): Promise<void> {
    const pack = state.lastFinished?.pack;
    view.leaveDoneMoment();
    const show = () => {
      view.showScreen('chat');
      view.putWorkOnStage(true);
    };
    if (!pack || pack.id === options.folderPackId?.()) return show();
    await guarded(async () => {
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

  /** What a finished mission has made lies in its pack's own folder. */
  async function viewArtifact({ dataset }: HTMLElement): Promise<void> {
    const pack = findPack(dataset.projectId);
    const artifact = catalogue.MISSION_ARTIFACTS[dataset.missionId ?? ''];
    if (!pack || !artifact) return;
    const { openInPreview } = options;
    if (!openInPreview) return view.showToast(NO_PREVIEW[options.locale()]);
    await guarded(async () => {
      if (!(await returnToPack(pack))) return;
      // The next mission is what moves it there.
      const isThere = options.bridge.readWorkspaceFile(artifact).then(
        () => true,
        () => false,
      );
      openInPreview((await latch.stillHere(isThere)) ? artifact : START_PAGE);
      view.showScreen('chat');
    });
  }

  async function saveAnswer(control: HTMLElement): Promise<void> {
    const field = control.closest('.now-answer')?.querySelector('textarea');
    const runId = state.active?.missionRunId;
    if (!field || runId === undefined) return;
    const text = field.value;
    const file = await view.answers.save(text);
    if (state.answers.get(runId)?.text !== text) return; // the student has written on
    const saved = { ko: `${file}에 저장했어요`, en: `Saved to ${file}` };
    state.saveNote = { text: (file ? saved : NOT_SAVED)[options.locale()], runId };
    view.renderCard();
  }

  function goToFloor(floor: typeof state.doorFloor): void {
    state.doorFloor = floor;
    state.stopConfirmRunId = undefined;
    view.renderHome({ focus: true });
  }

  function enterSpace({ dataset }: HTMLElement): void {
    const space = view.spaces().find(({ def }) => def.id === dataset.spaceId);
    if (space?.def.hasContent && space.gate === 'available') {
      el.lobbySpacesDialog.close();
      state.hubSpace = space.def.id;
      goToFloor('hub');
      return;
    }
    const answer = (space?.def.hasContent ? NOT_OPEN : STILL_BUILT)[options.locale()];
    // A toast would stand behind the dialog.
    if (el.lobbySpacesDialog.open) el.lobbySpacesNote.textContent = answer;
    else view.showToast(answer);
  }

  /** The question stands on the card and in the lobby; the focus stays where it was asked. */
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
    await latch.stillHere(options.bridge.learningAbandonMission(runId));
    state.stopConfirmRunId = undefined;
    if (state.active?.missionRunId === runId) view.setActive(undefined);
    view.leaveDoneMoment();
    view.redraw();
    view.settleFocus();
  }

  return {
    takeUpCompletion,
    dispatch({ target }) {
      const control = controlOf(target);
      if (!control) return;
      // Its mission is on the way, and would appear all the same.
      if (state.busy && el.doneMomentDialog.contains(control)) return;
      if (!state.busy) state.pendingTrigger = control;
      actions[control.dataset.learningAction ?? '']?.(control);
    },
  };
}
