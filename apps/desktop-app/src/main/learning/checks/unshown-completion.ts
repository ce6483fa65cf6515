import type { CompleteMissionResult } from '@zolt/agent-runtime/protocol/learning';
import type { CapturedRun } from '../learning';
import type { ActiveMission } from '../mission-runtime';

/** Keeps the result of a completed mission until a page has shown it, because the page may reload while it waits. */
export interface UnshownCompletion {
  run(): ActiveMission | null;
  answerFor(missionRunId: unknown): Promise<CompleteMissionResult> | undefined;
  keep(captured: CapturedRun, answer: Promise<CompleteMissionResult>): Promise<CompleteMissionResult>;
  /** Call this when a page has shown the result. */
  forget(missionRunId: unknown): void;
}

export function createUnshownCompletion(): UnshownCompletion {
  let kept: { captured: CapturedRun; answer: Promise<CompleteMissionResult> } | undefined;

  /** The kept result, unless its account has signed out. */
  const current = () => (kept?.captured.account.signal.aborted ? undefined : kept);

  return {
    run: () => current()?.captured.run ?? null,
    answerFor(missionRunId) {
      const found = current();
      return found?.captured.run.missionRunId === missionRunId ? found?.answer : undefined;
    },
    async keep(captured, answer) {
      const mine = { captured, answer };
      kept = mine;
      let hasEnded = false;
      try {
        const outcome = await answer;
        hasEnded = !('results' in outcome);
        return outcome;
      } finally {
        // An outcome with `results` leaves the mission open. Forget it, so that the student can try again.
        if (!hasEnded && kept === mine) kept = undefined;
      }
    },
    forget(missionRunId) {
      if (kept?.captured.run.missionRunId === missionRunId) kept = undefined;
    },
  };
}
