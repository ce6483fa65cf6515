import { type ChildProcess, type SpawnOptions, spawn, spawnSync } from 'node:child_process';
import type { Socket } from 'node:net';
import { askConfinedPrograms } from '@zolt/sandbox/confined-programs';
import { APP_MARK } from '@zolt/sandbox/env';

export type OutputStream = 'stdout' | 'stderr';

/** A shell command or program together with everything that it starts. */
export interface RunningCommand {
  /** Absent when the command could not be started. */
  readonly pid?: number;
  /** Settles as soon as the command itself is over, whatever is still to be read of its output. */
  readonly exited: Promise<unknown>;
  /** The exit code, once the output has been read; null after a signal or a failed start. */
  readonly ended: Promise<number | null>;
  /** To be called right after the start: a command whose output nobody takes stands still. */
  onOutput(listener: (stream: OutputStream, text: string) => void): void;
  /** Asks the command and all that it started to end, and forces what is still there 2 s later. */
  stop(): void;
}

const KILL_DELAY_MS = 2_000;
/** What a command leaves running may hold its output open for ever. */
const LAST_OUTPUT_GRACE_MS = 250;
const LEFTOVER_CHECK_MS = 1_000;
const GONE_CHECK_MS = 25;

/**
 * Reads lists of process groups until the app is gone, and then ends those of the last list. On Linux it also finds
 * programs that have left their group, by the mark in their environment.
 */
const GUARD_SCRIPT = `
while read -r line; do groups=$line; done
for group in $groups; do kill -9 "-$group"; done
for program in $(grep -lsxzF "$0" /proc/[0-9]*/environ); do
  program=\${program#/proc/}
  kill -9 "\${program%/environ}"
done`;
/** Stands in the environment of every command, and of all that it starts. */
export const MARK = `${APP_MARK}=${process.pid}`;

const onWindows = process.platform === 'win32';

/** The process groups in which something may still run, by the process id of their shell. */
const liveGroups = new Map<number, 'running' | 'stopping'>();
let guard: Socket | undefined;

process.once('exit', killEveryGroup);

export interface StartOptions {
  cwd: string;
  env: Readonly<Record<string, string | undefined>>;
}

/** Starts a line of the system's shell. */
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
      detached: !onWindows, // leads a process group of its own, so that a signal reaches all of it
      windowsHide: true,
    });
  } catch {
    const ended = Promise.resolve(null);
    return { exited: ended, ended, onOutput() {}, stop() {} }; // a line too long for the system, say
  }

  const { pid } = child;
  const closed = new Promise<void>((resolve) => child.once('close', () => resolve()));
  const exited = new Promise<number | null>((resolve) => {
    child.once('exit', resolve);
    child.once('error', () => resolve(null));
  });
  if (pid !== undefined) {
    liveGroups.set(pid, 'running');
    tellGuard();
    exited.then(() => forgetOnceEmpty(pid));
  }

  return {
    ...(pid !== undefined && { pid }),
    exited,
    ended: exited.then(async (exitCode) => {
      // The app may have been too busy to read meanwhile, so what has arrived by then still counts.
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

/** The process ids of the commands of which something still runs; elsewhere than on Windows, their groups' too. */
export function runningCommands(): number[] {
  return [...liveGroups.keys()];
}

/** Ends all commands and what they left running; settles when everything is gone, after 2 s at the latest. */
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
  if (!askConfinedPrograms(pid, kill)) signalGroup(pid, 'SIGTERM');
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
    // Nothing is left of the group.
  }
}

/** The system gives an empty group's number to somebody else, so it must not be kept for long. */
function forgetOnceEmpty(pid: number): void {
  if (hasMembers(pid)) {
    setTimeout(forgetOnceEmpty, LEFTOVER_CHECK_MS, pid).unref();
    return;
  }
  liveGroups.delete(pid);
  tellGuard();
}

/** An app that is killed cannot end its commands itself, so another process stands by. */
export function tellGuard(): void {
  if (onWindows) return;
  guard ??= startGuard();
  guard.write(`${[...liveGroups.keys()].join(' ')}\n`);
}

function startGuard(): Socket {
  const child = spawn('/bin/sh', ['-c', GUARD_SCRIPT, MARK], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  child.on('error', () => {}); // without a guard, commands end only with an app that quits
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
