/*
 * Fetches the learning state from the service and keeps a copy per account, which answers when a
 * later fetch fails. In a demo, the completions recorded on this computer are merged in last,
 * whichever source was used.
 */
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type { LearningState } from '@zolt/agent-runtime/protocol/learning';
import type { SessionState } from '../accounts/session-state';
import type { AppConfig } from '../config';
import { learningCloudFromSession } from './learning-cloud';
import { cacheLearningState, readCachedLearningState, readDemoCompletions } from './learning-offline';

/** What the student has learned so far, as the learning service knows it or as it was known here last. */
export async function fetchLearningState(
  state: SessionState,
  config: AppConfig,
  userDataDir: string,
): Promise<LearningState> {
  const cloud = learningCloudFromSession(state, config);
  const { accountKey } = state.currentAccount ?? {};
  if (!cloud || accountKey === undefined) throw new Error('not_signed_in');
  let known: LearningState;
  try {
    known = await cloud.fetchState();
    // Stored before the demo completions are merged, so the cached copy holds just the service's
    // answer.
    cacheLearningState(userDataDir, accountKey, known);
  } catch (error) {
    const cached = readCachedLearningState(userDataDir, accountKey);
    // Without a cached copy, the caller gets the original error.
    if (!cached) throw error;
    console.warn(`[ZOLT] learning state from cache: ${errorMessageOf(error)}`);
    // `stale` tells the caller that the state comes from the cache.
    known = { ...cached, stale: true };
  }
  return config.isDemo ? withDemoCompletions(known, readDemoCompletions(userDataDir)) : known;
}

function withDemoCompletions(known: LearningState, completed: readonly string[]): LearningState {
  if (!Array.isArray(known?.completedMissionIds)) return known; // the service's answer is nobody's promise
  // The set drops duplicates: a mission completed in both lists appears once.
  return { ...known, completedMissionIds: [...new Set([...known.completedMissionIds, ...completed])] };
}
