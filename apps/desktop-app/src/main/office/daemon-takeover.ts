import { setTimeout as wait } from 'node:timers/promises';
import { isRecord } from '@zolt/agent-protocol/records';

const HEALTH_LIMIT_MS = 1_500;
const STEP_ASIDE_LIMIT_MS = 3_000;
const LEAVE_CHECK_LIMIT_MS = 300;
const LEAVE_CHECK_PAUSE_MS = 100;
const LEAVE_CHECKS = 30;

/** Asks the program that keeps the web office open without the app to leave, and waits for it. Never fails. */
export async function takeOverFromDaemon(port: number): Promise<void> {
  const health = await askHealth(port, HEALTH_LIMIT_MS);
  if (!isRecord(health) || health.host !== 'daemon') return;
  console.log('[ZOLT] 데몬이 창구를 들고 있습니다. 넘겨받습니다.');
  try {
    await fetch(`http://127.0.0.1:${port}/step-aside`, {
      method: 'POST',
      signal: AbortSignal.timeout(STEP_ASIDE_LIMIT_MS),
    });
  } catch {
    return; // whoever does not answer cannot be asked
  }
  for (let check = 0; check < LEAVE_CHECKS; check += 1) {
    if (await hasLeft(port)) return;
    await wait(LEAVE_CHECK_PAUSE_MS);
  }
}

/** Whether somebody serves the web office already. */
export async function isPortTaken(port: number): Promise<boolean> {
  return (await askHealth(port, HEALTH_LIMIT_MS)) !== undefined;
}

/** Whoever is only slow to answer still has the port. */
async function hasLeft(port: number): Promise<boolean> {
  try {
    await fetch(`http://127.0.0.1:${port}/health`, { signal: AbortSignal.timeout(LEAVE_CHECK_LIMIT_MS) });
    return false;
  } catch (error) {
    return !(error instanceof DOMException); // the time was not over
  }
}

/** Undefined when nobody answers, or nobody who is well. */
async function askHealth(port: number, limitMs: number): Promise<unknown> {
  try {
    const response = await fetch(`http://127.0.0.1:${port}/health`, { signal: AbortSignal.timeout(limitMs) });
    return response.ok ? await response.json() : undefined;
  } catch {
    return undefined;
  }
}
