import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** The folder for all temporary files of the sandbox. It is deleted when this process exits. */
export interface RunFolder {
  path: string;
  /** All commands use this temporary folder, because they cannot write to the system's. */
  forCommands: string;
}

/** The process ID follows. Short, because the path of a socket in the folder is limited to about 100 characters. */
const PREFIX = 'zolt-run-';

let runFolder: RunFolder | undefined;

export function getRunFolder(): RunFolder {
  runFolder ??= makeRunFolder(realpathSync(tmpdir()));
  // The system may have deleted the folder, if it was not used for days.
  mkdirSync(runFolder.forCommands, { recursive: true, mode: 0o700 });
  return runFolder;
}

function makeRunFolder(parent: string): RunFolder {
  removeLeftovers(parent);
  const path = mkdtempSync(join(parent, `${PREFIX}${process.pid}-`));
  process.once('exit', () => tryRemove(path));
  return { path, forCommands: join(path, 'tmp') };
}

/** Deletes the folders that killed processes have left behind. */
function removeLeftovers(parent: string): void {
  for (const name of readdirSync(parent)) {
    const pid = name.startsWith(PREFIX) ? Number.parseInt(name.slice(PREFIX.length), 10) : Number.NaN;
    if (pid > 0 && !isRunning(pid)) tryRemove(join(parent, name));
  }
}

function tryRemove(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {
    // The folder belongs to another user of the computer, or a command has left something that cannot be deleted.
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}
