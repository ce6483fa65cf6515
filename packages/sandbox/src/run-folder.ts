import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** All that the sandbox keeps among the system's temporary files while this process runs. */
export interface RunFolder {
  path: string;
  /** The system's folder for temporary files is closed to commands; they share this one. */
  forCommands: string;
}

/** Followed by the id of the process. Short, since the path of a socket may have a hundred characters only. */
const PREFIX = 'zolt-run-';

let runFolder: RunFolder | undefined;

export function getRunFolder(): RunFolder {
  runFolder ??= makeRunFolder(realpathSync(tmpdir()));
  // The system clears away temporary files that nobody has used for days.
  mkdirSync(runFolder.forCommands, { recursive: true, mode: 0o700 });
  return runFolder;
}

function makeRunFolder(parent: string): RunFolder {
  removeLeftovers(parent);
  const path = mkdtempSync(join(parent, `${PREFIX}${process.pid}-`));
  process.once('exit', () => clearAway(path));
  return { path, forCommands: join(path, 'tmp') };
}

/** A process that was killed could not clear its folder away. */
function removeLeftovers(parent: string): void {
  for (const name of readdirSync(parent)) {
    const pid = name.startsWith(PREFIX) ? Number.parseInt(name.slice(PREFIX.length), 10) : Number.NaN;
    if (pid > 0 && !isRunning(pid)) clearAway(join(parent, name));
  }
}

function clearAway(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {
    // It belongs to another user of the computer, or a command has closed a folder in it.
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}
