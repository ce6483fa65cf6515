import { readdirSync, readFileSync } from 'node:fs';

/** The sandbox's own processes on Linux. As soon as one of them ends, the system kills everything inside it. */
const WALLS: ReadonlySet<string> = new Set(['bwrap', 'apply-seccomp']);
const SHELLS: ReadonlySet<string> = new Set(['bash', 'dash', 'sh', 'zsh']);
const ENDED_CHECK_MS = 25;

/**
 * Asks the programs that run confined below the given process to end, and tells when they have. False when there
 * are none.
 */
export function askConfinedPrograms(pid: number, onEnded: () => void): boolean {
  const first = process.platform === 'linux' ? findFirstInside(pid) : undefined;
  if (first === undefined) return false;
  const programs = descendantsOf(first);
  // The command's own shell would end at once, and all that it started with it; meanwhile it starts nothing new.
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

/** The child of the innermost wall: a shell may stand between two of them. */
function findFirstInside(pid: number): number | undefined {
  for (const child of childrenOf(pid)) {
    const first = findFirstInside(child);
    if (first !== undefined) return first;
    if (WALLS.has(nameOf(pid))) return child;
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
    return []; // it has ended meanwhile
  }
}

function nameOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/comm`, 'utf8').trim();
  } catch {
    return '';
  }
}

/** Also true for one that only waits for its parent to take note. */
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
    // It has ended meanwhile.
  }
}
