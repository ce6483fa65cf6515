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
  ko: '결과물을 검사하고 있어요. 1분쯤 걸릴 수 있어요.',
  en: 'Your work is being checked. This can take a minute.',
};
const NOT_PASSED = {
  ko: '아직 통과하지 못한 검사가 있어요. 아래에 표시했어요.',
  en: "Some checks haven't passed yet — marked below.",
};
const NOT_JUDGED = { ko: '미션을 완료했어요.', en: 'Mission complete.' };

type Completion = Exclude<CompleteMissionResult, { results: unknown }>;

/** Runs the checks of the running mission, either alone or to complete the mission. */
export function createMissionChecks(view: LearningView, { runExclusive, whileSignedIn }: WorkLatch) {
  const { state, options } = view;
  const { bridge } = options;

  /** Saves the typed answer first, because the checks read the answer's file. */
  async function check(action: WorkingAction, work: (active: NowMission) => Promise<void>): Promise<void> {
    if (!(await view.answers.flush())) {
      view.showToast(ANSWER_NOT_SAVED[options.locale()]);
      return view.syncActive(); // saving may have failed because the mission has ended
    }
    await runExclusive(async () => {
      if (state.active) await runWithProgress(action, state.active, work);
    });
  }

  async function runWithProgress(
    action: WorkingAction,
    run: NowMission,
    work: typeof complete,
  ): Promise<void> {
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

  /** If a mission was being completed when the page was reloaded, waits for the result and shows it. */
  async function resumeCompletion(): Promise<void> {
    const { current: signal } = view.session;
    // On failure, the student can complete the mission again.
    const run = await bridge.learningUnshownCompletion().catch(() => null);
    if (!run || signal.aborted) return;
    await runExclusive(() =>
      runWithProgress('complete-mission', newRun(run.spec, run.missionRunId), complete),
    );
  }

  const requestArgs = ({ mission, missionRunId }: NowMission) =>
    [missionRunId, answerBoxOf(mission.id)?.file] as const;
  const isShown = ({ missionRunId }: NowMission) => state.active?.missionRunId === missionRunId;

  function setResults(results: readonly ValidatorResultView[] = []): void {
    if (state.active) state.active = { ...state.active, results };
  }

  async function runValidators(active: NowMission): Promise<void> {
    const { results } = await whileSignedIn(bridge.learningRunValidators(...requestArgs(active)));
    if (!isShown(active)) return;
    setResults(results);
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
    const judged = bridge.learningCompleteMission(...requestArgs(active));
    const answer = await whileSignedIn(view.explainWait(JUDGING[options.locale()], judged));
    if (!('results' in answer)) {
      await whileSignedIn(view.refreshCovers()); // there is a new picture of the finished work
      return finish(active, answer);
    }
    if (isShown(active)) setResults(answer.results);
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

  /** Explains why the work was not judged. `reason` is undefined if the learning service could not be reached. */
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
    // The student may have switched to another mission meanwhile. Show only a toast then: the dialog would open later,
    // as soon as no mission is running.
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
    void view.refreshState(); // not awaited, so that the next mission can start at once
  }

  return {
    runChecks: () => check('run-validators', runValidators),
    completeMission: () => check('complete-mission', complete),
    resumeCompletion,
  };
}
