import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type { LearningState } from '@zolt/agent-runtime/protocol/learning';
import { raceAbort } from '@zolt/agent-runtime/race-abort';
import { REFRESH_TIMEOUT_MS, timeLimit } from '@zolt/agent-runtime/service-client';
import type { SessionState } from '../../accounts/session-state';
import type { AppConfig } from '../../config';
import { LEARNING_TIMEOUT_ERROR, learningCloudFromSession } from './learning-cloud';
import { cacheLearningState, readCachedLearningState, readDemoCompletions } from './learning-offline';

/**
 * Returns what the student has learned so far, from the learning service or else from the cache. If there is a cached
 * state, waits only briefly for the service, unless `isPatient` is true.
 */
export async function fetchLearningState(
  state: SessionState,
  config: AppConfig,
  userDataDir: string,
  isPatient: boolean,
): Promise<LearningState> {
  const cloud = learningCloudFromSession(state, config);
  const { accountKey } = state.currentAccount ?? {};
  if (!cloud || accountKey === undefined) throw new Error('not_signed_in');
  const isHurried = !isPatient && readCachedLearningState(userDataDir, accountKey) !== null;
  const fetched = cloud.fetchState().then((newest) => {
    cacheLearningState(userDataDir, accountKey, newest);
    return newest;
  });
  let known: LearningState;
  try {
    known = await raceAbort(
      fetched,
      isHurried ? timeLimit(REFRESH_TIMEOUT_MS) : undefined,
      LEARNING_TIMEOUT_ERROR,
    );
  } catch (error) {
    // Read again, because an earlier request may have updated the cache meanwhile.
    const cached = readCachedLearningState(userDataDir, accountKey);
    if (!cached) throw error;
    console.warn(`[ZOLT] learning state from cache: ${errorMessageOf(error)}`);
    known = { ...cached, stale: true };
  }
  return config.isDemo ? withDemoCompletions(known, readDemoCompletions(userDataDir)) : known;
}

function withDemoCompletions(known: LearningState, completed: readonly string[]): LearningState {
  return { ...known, completedMissionIds: [...new Set([...known.completedMissionIds, ...completed])] };
}
