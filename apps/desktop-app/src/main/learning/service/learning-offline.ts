import { join } from 'node:path';
import { sha256 } from '@zolt/agent-runtime/accounts/account-store';
import type { LearningState } from '@zolt/agent-runtime/protocol/learning';
import { openJsonFile } from '@zolt/agent-runtime/storage/json-store';
import type { ValidatorRunReport } from './learning-cloud';
import { readLearningState } from './service-answers';

/** Limit for queued reports to the learning service. The oldest reports are dropped first. */
export const MAX_PENDING = 200;

export function cacheLearningState(userDataDir: string, accountKey: string, state: LearningState): void {
  write(stateFile(userDataDir, accountKey), JSON.stringify(state));
}

export function readCachedLearningState(userDataDir: string, accountKey: string): LearningState | null {
  return stateFile(userDataDir, accountKey).read() ?? null;
}

/** Adds a completed mission to the cached state, so that the app still knows about it after an offline start. */
export function addToCachedState(userDataDir: string, accountKey: string, missionId: string): void {
  const known = readCachedLearningState(userDataDir, accountKey);
  if (!known) return;
  const completedMissionIds = [...new Set([...known.completedMissionIds, missionId])];
  cacheLearningState(userDataDir, accountKey, { ...known, completedMissionIds });
}

/** Keeps reports that could not be sent to the learning service. */
export function queuePendingReports(
  userDataDir: string,
  accountKey: string,
  reports: readonly ValidatorRunReport[],
): void {
  if (reports.length === 0) return;
  const queue = [...readPendingReports(userDataDir, accountKey), ...reports].slice(-MAX_PENDING);
  write(reportsFile(userDataDir, accountKey), JSON.stringify(queue));
}

/** Oldest first. */
export function readPendingReports(userDataDir: string, accountKey: string): ValidatorRunReport[] {
  return reportsFile(userDataDir, accountKey).read() ?? [];
}

export function clearPendingReports(userDataDir: string, accountKey: string): void {
  write(reportsFile(userDataDir, accountKey), '[]');
}

/** The missions that were completed in the demo mode while the learning service was unavailable. */
export function readDemoCompletions(userDataDir: string): string[] {
  return demoFile(userDataDir).read() ?? [];
}

export function recordDemoCompletion(userDataDir: string, missionId: string): void {
  const completed = new Set(readDemoCompletions(userDataDir)).add(missionId);
  write(demoFile(userDataDir), JSON.stringify([...completed], null, 2));
}

const stateFile = (userDataDir: string, accountKey: string) =>
  openJsonFile(accountFile(userDataDir, accountKey, 'state.json'), readLearningState);

const reportsFile = (userDataDir: string, accountKey: string) =>
  openJsonFile(accountFile(userDataDir, accountKey, 'pending-reports.json'), (content) =>
    Array.isArray(content) ? (content as ValidatorRunReport[]) : undefined,
  );

const demoFile = (userDataDir: string) =>
  openJsonFile(join(userDataDir, 'demo-completions.json'), (content) =>
    Array.isArray(content) ? content.filter((id) => typeof id === 'string') : undefined,
  );

function accountFile(userDataDir: string, accountKey: string, name: string): string {
  return join(userDataDir, 'learning-offline', sha256(accountKey), name);
}

/** Only logs an error: the state can be fetched again, and a lost report must not stop a mission's completion. */
function write(file: { write(json: string): void }, json: string): void {
  try {
    file.write(json);
  } catch (error) {
    console.warn('[ZOLT] learning is not remembered on this computer:', error);
  }
}
