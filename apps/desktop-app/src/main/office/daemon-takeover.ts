import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { connect } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { isRecord } from '@zolt/agent-protocol/records';
import { proveToken, type StepAsideRequest } from '@zolt/agent-runtime/office/step-aside';
import { raceAbort } from '@zolt/agent-runtime/race-abort';
import { findDaemon } from './daemon-note';

export interface TakeoverOptions {
  port: number;
  userDataDir: string;
  /** Asked for only when there is a daemon: it can take a while. */
  officeToken(): Promise<string>;
}

/** Who had the web office's port. What paired pages have told a stranger there is no secret any more. */
export type PortHolder = 'nobody' | 'daemon' | 'stranger';

const CONNECT_LIMIT_MS = 300;
const HEALTH_LIMIT_MS = 1_500;
const STEP_ASIDE_LIMIT_MS = 3_000;
const LEAVE_CHECK_LIMIT_MS = 300;
const LEAVE_CHECK_PAUSE_MS = 100;
const LEAVE_CHECKS = 30;
/** For a daemon that runs for certain, and may only be slow. */
const DAEMON_LIMIT_MS = 10_000;
const SIGNAL_LIMIT_MS = 5_000;

/**
 * Asks the program that keeps the web office open without the app to leave, and waits for it: until then it works with
 * what is stored. Never fails.
 */
export async function takeOverFromDaemon(options: TakeoverOptions): Promise<PortHolder> {
  const { port, userDataDir } = options;
  if (await findDaemon(userDataDir)) {
    announce();
    await endDaemon(options);
    return 'daemon'; // nobody else can have had the port
  }

  if (!(await isAnybodyThere(port))) return 'nobody';
  const health = await askHealth(port);
  if (!isRecord(health) || health.host !== 'daemon') return 'stranger';
  announce();
  try {
    const isProven = await askToLeave(options, AbortSignal.timeout(STEP_ASIDE_LIMIT_MS));
    for (let check = 0; check < LEAVE_CHECKS && !(await hasLeft(port)); check += 1) {
      await wait(LEAVE_CHECK_PAUSE_MS);
    }
    return isProven ? 'daemon' : 'stranger';
  } catch {
    return 'stranger'; // whoever does not answer cannot be asked
  }
}

/** Whether somebody serves the web office already. */
export async function isPortTaken(port: number): Promise<boolean> {
  return (await fetchHealth(port))?.ok ?? false;
}

function announce(): void {
  console.log('[ZOLT] 데몬이 창구를 들고 있습니다. 넘겨받습니다.');
}

async function endDaemon(options: TakeoverOptions): Promise<void> {
  const { userDataDir } = options;
  const limit = AbortSignal.timeout(DAEMON_LIMIT_MS);
  let hasAgreed = false;
  while (!limit.aborted) {
    if (!hasAgreed) hasAgreed = await askToLeave(options, limit).catch(() => false); // it may not be listening yet
    await wait(LEAVE_CHECK_PAUSE_MS);
    if (!(await findDaemon(userDataDir))) return;
  }
  for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
    const deadline = performance.now() + SIGNAL_LIMIT_MS;
    const pid = await findDaemon(userDataDir);
    if (pid === undefined) return;
    try {
      process.kill(pid, signal);
    } catch {
      // It has ended meanwhile.
    }
    while ((await findDaemon(userDataDir)) && performance.now() < deadline) await wait(LEAVE_CHECK_PAUSE_MS);
  }
}

/** Tells whether it was the daemon that has answered: only the two know the token. */
async function askToLeave({ port, officeToken }: TakeoverOptions, signal: AbortSignal): Promise<boolean> {
  const token = await raceAbort(officeToken(), signal, 'The token is not known yet.');
  const nonce = randomUUID();
  const request: StepAsideRequest = { nonce, proof: proveToken(token, 'app', nonce) };
  const response = await fetch(`http://127.0.0.1:${port}/step-aside`, {
    method: 'POST',
    body: JSON.stringify(request),
    signal,
  });
  const answer: unknown = await response.json().catch(() => undefined); // not every program answers with JSON
  return isRecord(answer) && answer.proof === proveToken(token, 'daemon', nonce);
}

/** The system takes a connection also for a program that is too busy to answer. */
async function isAnybodyThere(port: number): Promise<boolean> {
  const socket = connect(port, '127.0.0.1');
  try {
    await once(socket, 'connect', { signal: AbortSignal.timeout(CONNECT_LIMIT_MS) }); // Windows refuses slowly
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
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
async function askHealth(port: number): Promise<unknown> {
  const response = await fetchHealth(port);
  return response?.ok ? response.json().catch(() => undefined) : undefined;
}

function fetchHealth(port: number): Promise<Response | undefined> {
  return fetch(`http://127.0.0.1:${port}/health`, { signal: AbortSignal.timeout(HEALTH_LIMIT_MS) }).catch(
    () => undefined,
  );
}
