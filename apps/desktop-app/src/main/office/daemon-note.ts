import { execFile } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { replaceFile } from '@zolt/agent-runtime/storage/replace-file';

const PID_FILE = 'daemon.pid';
/** Matches the daemon's command line. The process id in an old file may belong to another program by now. */
const DAEMON_COMMAND = /--workspace .*--skills .*--user-data-dir=/;

const run = promisify(execFile);

/**
 * Saves this daemon's process id, so that the app can find the daemon even if it hangs. Returns false if another daemon
 * runs.
 */
export async function saveDaemonPid(userDataDir: string): Promise<boolean> {
  if (await findDaemon(userDataDir)) return false;
  const pidFile = join(userDataDir, PID_FILE);
  try {
    replaceFile(pidFile, String(process.pid));
  } catch (error) {
    console.warn('[ZOLT] the daemon could not save its process id:', error);
  }
  process.on('exit', () => rmSync(pidFile, { force: true }));
  return true;
}

/** Returns the process id of the daemon that uses this data folder. */
export async function findDaemon(userDataDir: string): Promise<number | undefined> {
  const pid = readPid(userDataDir);
  if (pid === undefined || pid === process.pid) return undefined;
  return DAEMON_COMMAND.test(await commandOf(pid)) ? pid : undefined;
}

function readPid(userDataDir: string): number | undefined {
  try {
    return Number.parseInt(readFileSync(join(userDataDir, PID_FILE), 'utf8'), 10) || undefined;
  } catch {
    return undefined; // no daemon runs
  }
}

/** Returns the command line of a process; empty if there is no such process. */
async function commandOf(pid: number): Promise<string> {
  const [program, ...args] =
    process.platform === 'win32'
      ? [
          'powershell',
          '-NoProfile',
          '-Command',
          `(Get-CimInstance Win32_Process -Filter 'ProcessId=${pid}').CommandLine`,
        ]
      : ['ps', '-ww', '-o', 'args=', '-p', String(pid)];
  try {
    return (await run(program as string, args, { windowsHide: true })).stdout;
  } catch {
    return '';
  }
}
