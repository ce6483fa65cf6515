import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

export interface FolderHolder {
  /** Called when another process tries to lock the folder. */
  onSecondInstance(): void;
  /** Whether this process is about to exit. Another process that wants the folder then waits for it. */
  isEnding(): boolean;
  /**
   * Called when the process that holds the folder has not answered for a while. Resolves to true if that process may be
   * killed. The signal aborts when the process answers after all, or exits.
   */
  mayEndSilent(signal: AbortSignal): Promise<boolean>;
}

/** Limit for socket paths. Some systems silently cut off longer ones. */
const SOCKET_PATH_BYTES = 100;

/** How long an exiting process delays its answer. An exit takes less, and the waiting process then gets the folder. */
const END_LIMIT_MS = 10_000;

/** A process that takes longer to answer counts as hanging. Must exceed `END_LIMIT_MS`. */
const SILENCE_LIMIT_MS = 12_000;

/** If two processes find the same stale socket, both replace it. After this pause, only one of them is reachable. */
const TAKEOVER_PAUSE_MS = 100;

/**
 * Locks a folder until this process exits, even by a crash. Returns false if another process holds the folder, and
 * notifies that process.
 */
export async function lockFolder(folder: string, holder: FolderHolder): Promise<boolean> {
  const path = socketPath(folder);
  const ownId = randomUUID();
  let isHeld = false;
  const server = createServer((socket) => {
    socket.on('error', () => {}); // the other process may exit before it has read the answer
    const answer = () => {
      socket.end(ownId);
      if (isHeld) holder.onSecondInstance();
    };
    if (holder.isEnding()) setTimeout(answer, END_LIMIT_MS);
    else answer();
  });
  server.unref();

  isHeld = await listen(server, path);
  if (!isHeld) {
    if (await isTaken(folder, path, holder)) return false;
    removeSocket(path);
    if (!(await listen(server, path))) return false;
    await delay(TAKEOVER_PAUSE_MS);
    // If another process has won, this server stays open: closing it would delete the winner's socket.
    isHeld = (await askHolder(path)) === ownId;
  }
  if (isHeld) {
    saveOwnId(folder);
    process.on('exit', () => removeSocket(path));
  }
  return isHeld;
}

/** Returns false if the holder has exited, or was killed because it did not answer. */
async function isTaken(folder: string, path: string, { mayEndSilent }: FolderHolder): Promise<boolean> {
  const answer = askHolder(path);
  const isSilent = await Promise.race([
    answer.then(() => false),
    delay(SILENCE_LIMIT_MS, true, { ref: false }),
  ]);
  if (isSilent) {
    const settled = new AbortController();
    void answer.then(() => settled.abort());
    const mayEnd = await mayEndSilent(settled.signal);
    // Still no answer and no disconnect: the holder is running, so the saved process id belongs to it.
    if (!settled.signal.aborted && !(mayEnd && killHolder(folder))) return true;
  }
  return (await answer) !== '';
}

const pidFile = (folder: string) => join(folder, 'instance.pid');

/** Saves the process id, so that a later start can kill this process if it hangs. */
function saveOwnId(folder: string): void {
  try {
    rmSync(pidFile(folder), { force: true }); // an old process id must not remain if the write fails
    writeFileSync(pidFile(folder), String(process.pid));
  } catch (error) {
    console.warn('If this process should hang, no later start can end it:', error);
  }
}

function killHolder(folder: string): boolean {
  try {
    const id = Number(readFileSync(pidFile(folder), 'utf8'));
    return id > 1 && process.kill(id, 'SIGKILL'); // 0 and negative ids stand for process groups
  } catch (error) {
    console.error('The process that does not answer cannot be ended:', error);
    return false;
  }
}

function socketPath(folder: string): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\${hashOf(folder.toLowerCase())}`;
  const path = join(folder, 'instance.sock');
  if (Buffer.byteLength(path) <= SOCKET_PATH_BYTES) return path;
  return join(tmpdir(), `${hashOf(folder).slice(0, 32)}.sock`);
}

/** On Windows, the socket is a named pipe, which disappears with its process. */
function removeSocket(path: string): void {
  if (process.platform !== 'win32') rmSync(path, { force: true });
}

function hashOf(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

/** Returns false if the path is in use. */
async function listen(server: Server, path: string): Promise<boolean> {
  try {
    server.listen(path);
    await once(server, 'listening');
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') return false;
    throw error;
  }
}

/** Returns the holder's random id. Empty if there is no holder, or if the holder exits before it answers. */
async function askHolder(path: string): Promise<string> {
  const socket = connect(path).setEncoding('utf8');
  let answer = '';
  socket.on('data', (part) => {
    answer += part;
  });
  try {
    await once(socket, 'close');
    return answer;
  } catch {
    return '';
  }
}
