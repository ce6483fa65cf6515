import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

/** Long enough for a rival that found the same remains to clear them too. */
const TAKEOVER_PAUSE_MS = 100;

/**
 * Holds a folder for this process until it ends. False when another process holds it, which is then told by
 * `onSecondInstance`. The system itself forgets a holder that has died.
 */
export async function lockFolder(folder: string, onSecondInstance: () => void): Promise<boolean> {
  const path = socketPath(folder);
  const own = randomUUID();
  let isHeld = false;
  const server = createServer((socket) => {
    socket.on('error', () => {}); // the caller may be gone before it has read the answer
    socket.end(own);
    if (isHeld) onSecondInstance();
  });
  server.unref();

  isHeld = await listen(server, path);
  if (!isHeld) {
    if ((await askHolder(path)) !== undefined) return false;
    rmSync(path, { force: true });
    if (!(await listen(server, path))) return false;
    await delay(TAKEOVER_PAUSE_MS);
    // The loser leaves its server to the end of the process: closing it would remove the winner's socket.
    isHeld = (await askHolder(path)) === own;
  }
  if (isHeld) process.on('exit', () => rmSync(path, { force: true }));
  return isHeld;
}

function socketPath(folder: string): string {
  if (process.platform !== 'win32') return join(folder, 'instance.sock');
  return `\\\\.\\pipe\\${createHash('sha256').update(folder.toLowerCase()).digest('hex')}`;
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

/** What the holder calls itself; undefined when nobody answers. */
async function askHolder(path: string): Promise<string | undefined> {
  const socket = connect(path).setEncoding('utf8');
  let answer = '';
  socket.on('data', (part) => {
    answer += part;
  });
  try {
    await once(socket, 'close');
    return answer;
  } catch {
    return undefined;
  }
}
