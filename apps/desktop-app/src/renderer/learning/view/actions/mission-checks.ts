import type { CompleteMissionResult, ValidatorResultView } from '@zolt/agent-runtime/protocol/learning';
import { humanizeLearningError, levelUpToastText } from '../../learning-texts';
import { checkStates, countChecks } from '../../now-card/checks';
import type { WorkingAction } from '../../now-card/now-card';
import { answerBoxOf } from '../../pack-catalogue';
import { nextMission } from '../../pack-progress';
import type { LearningView } from '../learning-view';
import { packOf } from '../pack-lookup';
import { type NowMission, newRun } from '../view-state';
import type { WorkLatch } from './work-latch';

const OFFLINE = {
  ko: '검사는 전부 통과했어요. 인터넷이 연결되면 완료를 다시 눌러주세요.',
  en: "All checks passed. Press complete again once you're back online.",
};
const ANSWER_NOT_SAVED = {
  ko: '쓴 답을 저장하지 못해서 검사하지 않았어요. 잠시 뒤에 다시 해 보세요.',
  en: "Your answer couldn't be saved, so nothing was checked. Try again in a moment.",
};
const JUDGING = {
  ko: '작품을 검사하고 결과를 기다리고 있어요. 1분쯤 걸릴 수 있어요.',
  en: 'Your work is being checked and judged. This can take a minute.',
};
const NOT_PASSED = {
  ko: '아직 통과하지 못한 검사가 있어요. 아래에 표시했어요.',
  en: "Some checks haven't passed yet — marked below.",
};
const NOT_JUDGED = { ko: '미션을 완료했어요.', en: 'Mission complete.' };

type Completion = Exclude<CompleteMissionResult, { results: unknown }>;

/** Has the running mission's work checked, on its own or to complete the mission. */
export function createMissionChecks(view: LearningView, { guarded, stillHere }: WorkLatch) {
  const { state, options } = view;
  const { bridge } = options;

  /** The typed answer is part of the work, so it is written first. */
  async function check(action: WorkingAction, work: (active: NowMission) => Promise<void>): Promise<void> {
    if (!(await view.answers.flush())) {
      view.showToast(ANSWER_NOT_SAVED[options.locale()]);
      return view.syncActive(); // the mission may have ended elsewhere
    }
    await guarded(async () => {
      if (state.active) await showWork(action, state.active, work);
    });
  }

  async function showWork(action: WorkingAction, run: NowMission, work: typeof complete): Promise<void> {
    state.workingAction = action;
    state.checkingRunId = run.missionRunId;
    view.renderCard();
    try {
      await work(run);
    } finally {
      state.workingAction = undefined;
      state.checkingRunId = undefined;
      view.renderCard();
    }
  }

  /** Waits for the answer that a page before this one has asked for. */
  async function takeUpCompletion(): Promise<void> {
    const { current: signal } = view.presence;
    const run = await bridge.learningUnshownCompletion().catch(() => null); // the mission can be completed again
    if (!run || signal.aborted) return;
    await guarded(() => showWork('complete-mission', newRun(run.spec, run.missionRunId), complete));
  }

  const workOf = ({ mission, missionRunId }: NowMission) =>
    [missionRunId, answerBoxOf(mission.id)?.file] as const;
  const isShown = ({ missionRunId }: NowMission) => state.active?.missionRunId === missionRunId;

  function takeResults(results: readonly ValidatorResultView[] = []): void {
    if (state.active) state.active = { ...state.active, results };
  }

  async function runValidators(active: NowMission): Promise<void> {
    const { results } = await stillHere(bridge.learningRunValidators(...workOf(active)));
    if (!isShown(active)) return;
    takeResults(results);
    view.setFlags(active, { turnCompletedSinceCheck: false });
    revealFailed(active);
    announceTally(active);
  }

  function revealFailed({ mission, missionRunId }: NowMission): void {
    const states = checkStates(mission, state.active?.results).map(({ state }) => state);
    if (!states.includes('fail') && !states.includes('error')) return;
    state.collapsedRuns.delete(missionRunId);
    state.revealInBody = 'checks';
  }

  function announceTally({ mission }: NowMission): void {
    const { here, passed } = countChecks(mission, state.active?.results);
    if (here === 0) return;
    const all = {
      ko: `검사 ${here}개를 모두 통과했어요.`,
      en: here === 1 ? 'The check passed.' : `All ${here} checks passed.`,
    };
    const some = { ko: `검사 ${passed}/${here} 통과했어요.`, en: `${passed} of ${here} checks passed.` };
    view.announce((passed === here ? all : some)[options.locale()]);
  }

  async function complete(active: NowMission): Promise<void> {
    const judged = bridge.learningCompleteMission(...workOf(active));
    const answer = await stillHere(view.explainWait(JUDGING[options.locale()], judged));
    if (!('results' in answer)) {
      await stillHere(view.refreshCovers()); // the work has just had its picture taken
      return finish(active, answer);
    }
    if (isShown(active)) takeResults(answer.results);
    if (answer.status === 'assess_unavailable') {
      if (answer.reason === 'sign_in_ended') options.offerSignIn?.();
      return view.showToast(whyNotJudged(answer.reason));
    }
    if (isShown(active)) {
      view.setFlags(active, { turnCompletedSinceCheck: false });
      revealFailed(active);
    }
    view.showToast(NOT_PASSED[options.locale()]);
  }

  /** Where the learning service has refused, being online does not help. */
  function whyNotJudged(reason: string | undefined): string {
    const locale = options.locale();
    return reason === undefined ? OFFLINE[locale] : humanizeLearningError(reason, locale).text;
  }

  function finish(active: NowMission, answer: Completion): void {
    const { mission } = active;
    const locale = options.locale();
    const levelUps = 'status' in answer ? undefined : answer.levelUps;
    const text = levelUps ? levelUpToastText({ levelUps }, locale) : NOT_JUDGED[locale];
    state.locallyCompleted = new Set([...state.locallyCompleted, mission.id]);
    state.completedMissions = new Set([...state.completedMissions, mission.id]);
    if (isShown(active)) view.setActive(undefined);

    const pack = packOf(mission.id);
    // In another folder, another mission may show by now.
    if (pack && !state.active) {
      const next = nextMission(pack, state.completedMissions);
      state.nextUp = next && { pack, mission: next };
      state.lastFinished = { pack, mission, levelUps };
      view.announce(text);
    } else {
      view.showToast(text);
    }
    view.redraw();
    bridge.learningCompletionShown(active.missionRunId);
    void view.refreshState(); // the next mission need not wait for it
  }

  return {
    runChecks: () => check('run-validators', runValidators),
    completeMission: () => check('complete-mission', complete),
    takeUpCompletion,
  };
}
