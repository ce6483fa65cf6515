import { checkStates } from '../../now-card/checks';
import { checkName } from '../../pack-catalogue';
import type { LearningView } from '../learning-view';
import type { NowMission } from '../view-state';

/** Maximum number of hints while the check results stay the same. */
export const HINT_ATTEMPTS = 3;

const NO_MORE = {
  ko: '힌트는 여기까지예요. 검사해보기를 눌러 지금 상태를 확인해보세요.',
  en: "That's as far as the hints go — run the checks to see where you stand.",
};
const UNAVAILABLE = {
  ko: '지금은 힌트를 가져올 수 없어요. 잠시 후 다시 눌러주세요.',
  en: "Couldn't fetch a hint right now — try again in a moment.",
};
const FAILED = { ko: '지금은 힌트를 가져올 수 없어요.', en: "Couldn't fetch a hint right now." };

/** Fetches a hint in the background. Drops it if the student has switched to another mission by then. */
export async function askHint({ state, options, renderCard, showToast }: LearningView): Promise<void> {
  const { active, hint } = state;
  if (!active || state.hintingRunId === active.missionRunId) return;
  const locale = options.locale();
  const runId = active.missionRunId;
  const signature = checkSignature(active);
  const attempt = hint?.runId === runId && hint.signature === signature ? hint.attempt + 1 : 1;
  if (attempt > HINT_ATTEMPTS) return showToast(NO_MORE[locale]);

  state.hintingRunId = runId;
  renderCard();
  const checks = checkStates(active.mission, active.results).map(({ validator, state }) => ({
    name: checkName(validator.id, locale),
    state,
  }));
  const answer = await options.bridge.learningHint(checks, attempt).catch(() => undefined);
  if (state.hintingRunId === runId) state.hintingRunId = undefined;
  if (state.active?.missionRunId !== runId) return;
  if (answer && 'hint' in answer) {
    state.hint = { text: answer.hint, runId, signature, attempt };
    state.revealInBody = 'hint';
  } else {
    showToast((answer ? UNAVAILABLE : FAILED)[locale]);
  }
  renderCard();
}

/** Returns a string that changes with the check results. New results allow new hints. */
export function checkSignature({ mission, results }: NowMission): string {
  return checkStates(mission, results)
    .map(({ validator, state }) => `${validator.id}:${state}`)
    .join('|');
}
