import { execFile } from 'node:child_process';
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { promisify } from 'node:util';
import { readTcpTable } from '../../tcp-table';
import { COMMAND_MARK, runningCommands } from './command-process';
import { powerShellPath } from './powershell';

/**
 * Whether the server on this port was started by the app, for example by a command of the agent. False if another
 * program listens there too, because it could receive the requests.
 */
export async function isCommandListening(port: number): Promise<boolean> {
  const find = { linux: findOnLinux, darwin: findOnMac, win32: findOnWindows }[process.platform as string];
  try {
    const isOwn = (await find?.(port)) ?? [];
    return isOwn.length > 0 && isOwn.every(Boolean);
  } catch {
    return false; // nothing listens there, or the listener cannot be identified
  }
}

// Each of these functions returns, for every program that listens on the port, whether the app started it.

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
    return readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(COMMAND_MARK);
  } catch {
    return false; // not a process, or it belongs to another user
  }
}

function openFilesOf(pid: string): string[] {
  const folder = `/proc/${pid}/fd`;
  try {
    return readdirSync(folder).map((name) => readlinkSync(`${folder}/${name}`));
  } catch {
    return []; // the process has just ended
  }
}

async function findOnMac(port: number): Promise<boolean[]> {
  const { stdout } = await run('lsof', ['-nP', `-iTCP:${port}`, '-sTCP:LISTEN', '-Fg'], ANSWER_LIMIT);
  const groups = [...stdout.matchAll(/^g(\d+)$/gm)].map(([, group]) => Number(group));
  return groups.map((group) => runningCommands().includes(group));
}

/** For each listener, checks whether it or one of its parent processes is a command of the app. */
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
