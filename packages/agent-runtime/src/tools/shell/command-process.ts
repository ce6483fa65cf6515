import { type ChildProcess, type SpawnOptions, spawn, spawnSync } from 'node:child_process';
import type { Socket } from 'node:net';
import { terminateConfinedPrograms } from '@zolt/sandbox/confined-programs';
import { APP_MARK } from '@zolt/sandbox/env';

export type OutputStream = 'stdout' | 'stderr';

/** A running command, including all processes that it has started. */
export interface RunningCommand {
  /** Missing if the command could not be started. */
  readonly pid?: number;
  /** Settles when the command has exited. Some of its output may still be unread. */
  readonly exited: Promise<unknown>;
  /** The exit code, available once the output has been read. Null if the command was killed or could not start. */
  readonly ended: Promise<number | null>;
  /** Call this right after the start: a command hangs if its output is not read. */
  onOutput(listener: (stream: OutputStream, text: string) => void): void;
  /** Asks the command and all its child processes to end. Kills those that still run after 2 s. */
  stop(): void;
}

const KILL_DELAY_MS = 2_000;
/**
 * How long to wait for the last output after a command has exited. A process that it left running may keep the output
 * open forever.
 */
const LAST_OUTPUT_GRACE_MS = 250;
const LEFTOVER_CHECK_MS = 1_000;
const GONE_CHECK_MS = 25;

/**
 * Script that kills all commands when the app is gone. The app sends it the current process groups. On Linux, the
 * script also finds processes that have left their group: their environment contains `COMMAND_MARK`.
 */
const GUARD_SCRIPT = `
while read -r line; do groups=$line; done
for group in $groups; do kill -9 "-$group"; done
for program in $(grep -lsxzF "$0" /proc/[0-9]*/environ); do
  program=\${program#/proc/}
  kill -9 "\${program%/environ}"
done`;
/** Environment variable of every command, inherited by all its child processes. */
export const COMMAND_MARK = `${APP_MARK}=${process.pid}`;

const onWindows = process.platform === 'win32';

/** Commands that may still have running processes, by process ID. */
const liveGroups = new Map<number, 'running' | 'stopping'>();
let guard: Socket | undefined;

process.once('exit', killEveryGroup);

export interface StartOptions {
  cwd: string;
  env: Readonly<Record<string, string | undefined>>;
}

/** Starts a command line in the system's shell. */
export function startCommand(line: string, options: StartOptions): RunningCommand {
  return start(line, [], { ...options, shell: true });
}

export function startProgram(name: string, args: readonly string[], options: StartOptions): RunningCommand {
  return start(name, args, options);
}

function start(name: string, args: readonly string[], options: SpawnOptions): RunningCommand {
  let child: ChildProcess;
  try {
    child = spawn(name, args, {
      ...options,
      env: { ...options.env, [APP_MARK]: String(process.pid) },
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: !onWindows, // creates a process group, so that signals reach all child processes
      windowsHide: true,
    });
  } catch {
    const ended = Promise.resolve(null);
    return { exited: ended, ended, onOutput() {}, stop() {} }; // the command may be too long or contain a NUL byte
  }

  const { pid } = child;
  const closed = new Promise<void>((resolve) => child.once('close', () => resolve()));
  const exited = new Promise<number | null>((resolve) => {
    child.once('exit', resolve);
    child.once('error', () => resolve(null));
  });
  if (pid !== undefined) {
    liveGroups.set(pid, 'running');
    updateGuard();
    exited.then(() => forgetOnceEmpty(pid));
  }

  return {
    ...(pid !== undefined && { pid }),
    exited,
    ended: exited.then(async (exitCode) => {
      // `nextRead` waits for output that arrived in time but is still unread because the app was busy.
      await Promise.race([closed, wait(LAST_OUTPUT_GRACE_MS).then(nextRead)]);
      return exitCode;
    }),
    onOutput(listener) {
      for (const stream of ['stdout', 'stderr'] as const) {
        child[stream]?.setEncoding('utf8').on('data', (text: string) => listener(stream, text));
      }
    },
    stop() {
      if (pid !== undefined) stopGroup(pid);
    },
  };
}

/**
 * Returns the process IDs of all commands that may still have running processes. Except on Windows, these are also the
 * IDs of their process groups.
 */
export function runningCommands(): number[] {
  return [...liveGroups.keys()];
}

/** Stops all commands and their child processes. Resolves when they have ended, after 2 s at the latest. */
export async function stopEveryCommand(): Promise<void> {
  for (const pid of liveGroups.keys()) stopGroup(pid);
  const deadline = performance.now() + KILL_DELAY_MS;
  while ([...liveGroups.keys()].some(hasMembers) && performance.now() < deadline) await wait(GONE_CHECK_MS);
  killEveryGroup();
}

function stopGroup(pid: number): void {
  if (liveGroups.get(pid) !== 'running') return;
  liveGroups.set(pid, 'stopping');
  const kill = () => {
    if (liveGroups.has(pid)) signalGroup(pid, 'SIGKILL');
  };
  if (!terminateConfinedPrograms(pid, kill)) signalGroup(pid, 'SIGTERM');
  setTimeout(kill, KILL_DELAY_MS).unref();
}

function killEveryGroup(): void {
  for (const pid of liveGroups.keys()) signalGroup(pid, 'SIGKILL');
}

function signalGroup(pid: number, signal: NodeJS.Signals): void {
  if (onWindows) {
    spawnSync('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true });
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    // The group has already ended.
  }
}

/**
 * Removes a process group from `liveGroups` once it has ended. The system may reuse the ID, and `stop` would then kill
 * another program.
 */
function forgetOnceEmpty(pid: number): void {
  if (hasMembers(pid)) {
    setTimeout(forgetOnceEmpty, LEFTOVER_CHECK_MS, pid).unref();
    return;
  }
  liveGroups.delete(pid);
  updateGuard();
}

/** Sends the current process groups to the guard, a separate process that kills them if the app is killed. */
export function updateGuard(): void {
  if (onWindows) return;
  guard ??= startGuard();
  guard.write(`${[...liveGroups.keys()].join(' ')}\n`);
}

function startGuard(): Socket {
  const child = spawn('/bin/sh', ['-c', GUARD_SCRIPT, COMMAND_MARK], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  child.on('error', () => {}); // ignored: the guard matters only if the app is killed
  child.unref();
  const input = child.stdin as Socket;
  input.on('error', () => {});
  input.unref();
  return input;
}

function hasMembers(pid: number): boolean {
  try {
    return process.kill(onWindows ? pid : -pid, 0);
  } catch {
    return false;
  }
}

function nextRead(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}

function wait(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
