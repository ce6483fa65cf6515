import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

export interface FolderHolder {
  /** Another process has asked for the folder. */
  onSecondInstance(): void;
  /** While this process is about to end, another one that asks for the folder waits and then gets it. */
  isEnding(): boolean;
  /**
   * The process that holds the folder has not answered for long: true ends it. The signal ends when it has answered
   * after all, or is gone.
   */
  mayEndSilent(signal: AbortSignal): Promise<boolean>;
}

/** The system takes no longer address for a socket, and some cut it off without a word. */
const SOCKET_PATH_BYTES = 100;

/** Longer than an end takes: a process that is still there then has been held back. */
const END_LIMIT_MS = 10_000;

/** Longer than a process on its way out lets others wait. */
const SILENCE_LIMIT_MS = 12_000;

/** Long enough for a rival that found the same remains to clear them too. */
const TAKEOVER_PAUSE_MS = 100;

/**
 * Holds a folder for this process until it ends. False when another process holds it, which is then told.
 * The system itself forgets a holder that has died.
 */
export async function lockFolder(folder: string, holder: FolderHolder): Promise<boolean> {
  const path = socketPath(folder);
  const own = randomUUID();
  let isHeld = false;
  const server = createServer((socket) => {
    socket.on('error', () => {}); // the caller may be gone before it has read the answer
    const answer = () => {
      socket.end(own);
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
    // The loser leaves its server to the end of the process: closing it would remove the winner's socket.
    isHeld = (await askHolder(path)) === own;
  }
  if (isHeld) {
    noteOwnId(folder);
    process.on('exit', () => removeSocket(path));
  }
  return isHeld;
}

/** False when the holder has died, or was ended because it did not answer. */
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
    // Still unanswered, so the process that has noted its id is there.
    if (!settled.signal.aborted && !(mayEnd && endHolder(folder))) return true;
  }
  return (await answer) !== '';
}

const idFile = (folder: string) => join(folder, 'instance.pid');

/** A process that hangs cannot say which one it is. */
function noteOwnId(folder: string): void {
  try {
    rmSync(idFile(folder), { force: true }); // the id of another must not stay when there is no room for this one
    writeFileSync(idFile(folder), String(process.pid));
  } catch (error) {
    console.warn('If this process should hang, no later start can end it:', error);
  }
}

function endHolder(folder: string): boolean {
  try {
    const id = Number(readFileSync(idFile(folder), 'utf8'));
    return id > 1 && process.kill(id, 'SIGKILL'); // 0 and less stand for groups of processes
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

/** On Windows it is no file, and goes with its process. */
function removeSocket(path: string): void {
  if (process.platform !== 'win32') rmSync(path, { force: true });
}

function hashOf(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

/** False when something stands at the path already. */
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

/** What the holder calls itself; empty when there is none, or when it ends before it answers. */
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
