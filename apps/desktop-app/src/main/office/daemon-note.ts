import { execFile } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { replaceFile } from '@zolt/agent-runtime/storage/replace-file';

const NOTE_FILE = 'daemon.pid';
/** What `handOffToDaemon` starts. The number in an old note may be another program's by now. */
const DAEMON_COMMAND = /--workspace .*--skills .*--user-data-dir=/;

const run = promisify(execFile);

/** Lets the app find this daemon also while it is too busy to answer. False when another one runs already. */
export async function noteDaemon(userDataDir: string): Promise<boolean> {
  if (await findDaemon(userDataDir)) return false;
  const note = join(userDataDir, NOTE_FILE);
  try {
    replaceFile(note, String(process.pid));
  } catch (error) {
    console.warn('[ZOLT] the daemon could not leave its note:', error);
  }
  process.on('exit', () => rmSync(note, { force: true }));
  return true;
}

/** The process id of the daemon that works with what is stored there. */
export async function findDaemon(userDataDir: string): Promise<number | undefined> {
  const pid = readNote(userDataDir);
  if (pid === undefined || pid === process.pid) return undefined;
  return DAEMON_COMMAND.test(await commandOf(pid)) ? pid : undefined;
}

function readNote(userDataDir: string): number | undefined {
  try {
    return Number.parseInt(readFileSync(join(userDataDir, NOTE_FILE), 'utf8'), 10) || undefined;
  } catch {
    return undefined; // no daemon runs
  }
}

/** Empty when there is no such process. */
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
