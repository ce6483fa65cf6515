import { execFile } from 'node:child_process';
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { promisify } from 'node:util';
import { readTcpTable } from '../../tcp-table';
import { MARK, runningCommands } from './command-process';
import { powerShellPath } from './powershell';

/**
 * Whether a command that the app runs, or something that it has started, answers on a port of this computer. Not when
 * another program listens there as well: either could be the one that is reached.
 */
export async function isCommandListening(port: number): Promise<boolean> {
  const find = { linux: findOnLinux, darwin: findOnMac, win32: findOnWindows }[process.platform as string];
  try {
    const isOwn = (await find?.(port)) ?? [];
    return isOwn.length > 0 && isOwn.every(Boolean);
  } catch {
    return false; // nobody listens there, or the system does not say who
  }
}

// For each listener on the port, these tell whether it belongs to a command.

const LISTENING = '0A';
const run = promisify(execFile);
const ANSWER_LIMIT = { timeout: 10_000 };

async function findOnLinux(port: number): Promise<boolean[]> {
  const listeners = (await readTcpTable()).filter(
    ({ local, state }) => state === LISTENING && Number(`0x${local.split(':')[1]}`) === port,
  );
  const own = new Set(readdirSync('/proc').filter(isMarked).flatMap(openFilesOf));
  return listeners.map(({ inode }) => own.has(`socket:[${inode}]`));
}

function isMarked(pid: string): boolean {
  try {
    return readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(MARK);
  } catch {
    return false; // no process, or somebody else's
  }
}

function openFilesOf(pid: string): string[] {
  const folder = `/proc/${pid}/fd`;
  try {
    return readdirSync(folder).map((name) => readlinkSync(`${folder}/${name}`));
  } catch {
    return []; // it has just ended
  }
}

async function findOnMac(port: number): Promise<boolean[]> {
  const { stdout } = await run('lsof', ['-nP', `-iTCP:${port}`, '-sTCP:LISTEN', '-Fg'], ANSWER_LIMIT);
  const groups = [...stdout.matchAll(/^g(\d+)$/gm)].map(([, group]) => Number(group));
  return groups.map((group) => runningCommands().includes(group));
}

/** Goes from each listener up to the program that has started it, until that is a command. */
async function findOnWindows(port: number): Promise<boolean[]> {
  const script = `
    $commands = ${runningCommands().join(',') || 0}
    foreach ($id in (Get-NetTCPConnection -State Listen -LocalPort ${port}).OwningProcess) {
      while ($id -and $commands -notcontains $id) {
        $id = (Get-CimInstance Win32_Process -Filter "ProcessId=$id").ParentProcessId
      }
      [bool]$id
    }`;
  const { stdout } = await run(powerShellPath(), ['-NoProfile', '-Command', script], ANSWER_LIMIT);
  return stdout
    .trim()
    .split(/\s+/)
    .map((answer) => answer === 'True');
}
