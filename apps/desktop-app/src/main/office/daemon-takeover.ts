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
  /** Called only if a daemon seems to run, because reading the key store can take a while. */
  officeToken(): Promise<string>;
}

/** Which program listened on the web office's port. A stranger may have received the token of paired pages. */
export type PortHolder = 'nobody' | 'daemon' | 'stranger';

const CONNECT_LIMIT_MS = 300;
const HEALTH_LIMIT_MS = 1_500;
const STEP_ASIDE_LIMIT_MS = 3_000;
const LEAVE_CHECK_LIMIT_MS = 300;
const LEAVE_CHECK_PAUSE_MS = 100;
const LEAVE_CHECKS = 30;
/** Longer limit for a daemon that certainly runs and may only be slow. */
const DAEMON_LIMIT_MS = 10_000;
const SIGNAL_LIMIT_MS = 5_000;

/** Makes a running daemon exit, because daemon and app use the same stored data. Never fails. */
export async function takeOverFromDaemon(options: TakeoverOptions): Promise<PortHolder> {
  const { port, userDataDir } = options;
  if (await findDaemon(userDataDir)) {
    announce();
    await endDaemon(options);
    return 'daemon'; // a daemon runs, so no stranger can have had the port
  }

  if (!(await isPortListening(port))) return 'nobody';
  const health = await askHealth(port);
  if (!isRecord(health) || health.host !== 'daemon') return 'stranger';
  announce();
  try {
    const isProven = await askToExit(options, AbortSignal.timeout(STEP_ASIDE_LIMIT_MS));
    for (let check = 0; check < LEAVE_CHECKS && !(await isPortFree(port)); check += 1) {
      await wait(LEAVE_CHECK_PAUSE_MS);
    }
    return isProven ? 'daemon' : 'stranger';
  } catch {
    return 'stranger'; // without an answer, nothing proves that it was the daemon
  }
}

/** Whether a web office already answers on the port. */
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
    if (!hasAgreed) hasAgreed = await askToExit(options, limit).catch(() => false); // the daemon may not listen yet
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
      // The daemon has exited meanwhile.
    }
    while ((await findDaemon(userDataDir)) && performance.now() < deadline) await wait(LEAVE_CHECK_PAUSE_MS);
  }
}

/** Returns whether the daemon itself answered: its proof needs the token, which no other program knows. */
async function askToExit({ port, officeToken }: TakeoverOptions, signal: AbortSignal): Promise<boolean> {
  const token = await raceAbort(officeToken(), signal, 'The token is not known yet.');
  const nonce = randomUUID();
  const request: StepAsideRequest = { nonce, proof: proveToken(token, 'app', nonce) };
  const response = await fetch(`http://127.0.0.1:${port}/step-aside`, {
    method: 'POST',
    body: JSON.stringify(request),
    signal,
  });
  const answer: unknown = await response.json().catch(() => undefined); // another program may not answer with JSON
  return isRecord(answer) && answer.proof === proveToken(token, 'daemon', nonce);
}

/** Whether a program listens on the port, even if it is too busy to answer. */
async function isPortListening(port: number): Promise<boolean> {
  const socket = connect(port, '127.0.0.1');
  try {
    await once(socket, 'connect', { signal: AbortSignal.timeout(CONNECT_LIMIT_MS) }); // Windows is slow to refuse
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}

/** Whether the port is free. A timeout means that a slow program still has it. */
async function isPortFree(port: number): Promise<boolean> {
  try {
    await fetch(`http://127.0.0.1:${port}/health`, { signal: AbortSignal.timeout(LEAVE_CHECK_LIMIT_MS) });
    return false;
  } catch (error) {
    return !(error instanceof DOMException); // a `DOMException` is a timeout
  }
}

/** Undefined if the server does not answer, or answers with an error. */
async function askHealth(port: number): Promise<unknown> {
  const response = await fetchHealth(port);
  return response?.ok ? response.json().catch(() => undefined) : undefined;
}

function fetchHealth(port: number): Promise<Response | undefined> {
  return fetch(`http://127.0.0.1:${port}/health`, { signal: AbortSignal.timeout(HEALTH_LIMIT_MS) }).catch(
    () => undefined,
  );
}
