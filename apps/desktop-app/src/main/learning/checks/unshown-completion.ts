import type { CompleteMissionResult } from '@zolt/agent-runtime/protocol/learning';
import type { MissionScene } from '../learning';
import type { ActiveMission } from '../mission-runtime';

/** Keeps the end of a mission for the page: the one that has asked for it may have been loaded anew since. */
export interface UnshownCompletion {
  run(): ActiveMission | null;
  answerFor(missionRunId: unknown): Promise<CompleteMissionResult> | undefined;
  keep(scene: MissionScene, answer: Promise<CompleteMissionResult>): Promise<CompleteMissionResult>;
  /** A page has shown it. */
  forget(missionRunId: unknown): void;
}

export function createUnshownCompletion(): UnshownCompletion {
  let kept: { scene: MissionScene; answer: Promise<CompleteMissionResult> } | undefined;

  /** Whoever signs in next has completed nothing. */
  const current = () => (kept?.scene.account.signal.aborted ? undefined : kept);

  return {
    run: () => current()?.scene.run ?? null,
    answerFor(missionRunId) {
      const found = current();
      return found?.scene.run.missionRunId === missionRunId ? found?.answer : undefined;
    },
    async keep(scene, answer) {
      const mine = { scene, answer };
      kept = mine;
      let hasEnded = false;
      try {
        const outcome = await answer;
        hasEnded = !('results' in outcome);
        return outcome;
      } finally {
        // A mission that goes on has its results with it, and can be completed again.
        if (!hasEnded && kept === mine) kept = undefined;
      }
    },
    forget(missionRunId) {
      if (kept?.scene.run.missionRunId === missionRunId) kept = undefined;
    },
  };
}
