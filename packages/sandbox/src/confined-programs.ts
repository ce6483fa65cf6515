import { readdirSync, readFileSync } from 'node:fs';

/** The sandbox's own processes on Linux. When one of them ends, the system kills all processes in the sandbox. */
const SANDBOX_PROGRAMS: ReadonlySet<string> = new Set(['bwrap', 'apply-seccomp']);
const SHELLS: ReadonlySet<string> = new Set(['bash', 'dash', 'sh', 'zsh']);
const ENDED_CHECK_MS = 25;

/**
 * Sends SIGTERM to the sandboxed programs that the given process has started, and calls `onEnded` when they have ended.
 * Returns false if there are none, and always on other systems than Linux.
 */
export function terminateConfinedPrograms(pid: number, onEnded: () => void): boolean {
  const first = process.platform === 'linux' ? findFirstConfined(pid) : undefined;
  if (first === undefined) return false;
  const programs = descendantsOf(first);
  // If the command's shell ended first, the system would kill its programs at once. So the shell is only paused, which
  // also keeps it from starting new programs.
  const isShell = programs.length > 0 && SHELLS.has(nameOf(first));
  signal(first, isShell ? 'SIGSTOP' : 'SIGTERM');
  for (const program of programs) signal(program, 'SIGTERM');

  const waitForEnd = () => {
    const remaining = isShell ? descendantsOf(first) : [first];
    if (remaining.every(hasEnded)) onEnded();
    else setTimeout(waitForEnd, ENDED_CHECK_MS).unref();
  };
  waitForEnd();
  return true;
}

/** Returns the child of the innermost sandbox process. There may be a shell between two sandbox processes. */
function findFirstConfined(pid: number): number | undefined {
  for (const child of childrenOf(pid)) {
    const first = findFirstConfined(child);
    if (first !== undefined) return first;
    if (SANDBOX_PROGRAMS.has(nameOf(pid))) return child;
  }
  return undefined;
}

function descendantsOf(pid: number): number[] {
  return childrenOf(pid).flatMap((child) => [child, ...descendantsOf(child)]);
}

function childrenOf(pid: number): number[] {
  try {
    return readdirSync(`/proc/${pid}/task`).flatMap((thread) => {
      const children = readFileSync(`/proc/${pid}/task/${thread}/children`, 'utf8');
      return children.split(' ').filter(Boolean).map(Number);
    });
  } catch {
    return []; // the process has just ended
  }
}

function nameOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/comm`, 'utf8').trim();
  } catch {
    return '';
  }
}

/** Also returns true for a zombie process. */
function hasEnded(pid: number): boolean {
  try {
    return /\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return true;
  }
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // The process has just ended.
  }
}
