import type { RequestListener } from 'node:http';
import type { Socket } from 'node:net';
import { readTcpTable } from './tcp-table';

/**
 * Answers only programs of the person whom this one works for: on a computer that several share, each of them reaches
 * its ports. Where the system does not say who connects, everybody is answered.
 */
export function forOwnUser(answer: RequestListener): RequestListener {
  /** Browsers send many requests through one connection. */
  const checks = new WeakMap<Socket, Promise<boolean>>();
  return async (request, response) => {
    const { socket } = request;
    const check = checks.get(socket) ?? isOfOwnUser(socket);
    checks.set(socket, check);
    if (await check) answer(request, response);
    else socket.destroy();
  };
}

/** The list is read in pieces, and can miss a connection while others come and go. */
const READINGS = 3;
/** The system keeps no list, or shows it to nobody. Other failures, such as too many open files, can be brought about. */
const NO_LIST = ['ENOENT', 'EACCES', 'EPERM'];
const ROOT = 0;

async function isOfOwnUser({ remoteAddress, remotePort, localAddress, localPort }: Socket): Promise<boolean> {
  const caller = writeAddress(remoteAddress, remotePort);
  const server = writeAddress(localAddress, localPort);
  for (let reading = 0; reading < READINGS; reading++) {
    const sockets = await readTcpTable().catch(({ code }) => (NO_LIST.includes(code) ? undefined : []));
    if (!sockets) return true;
    const found = sockets.find(({ local, remote }) => local === caller && remote === server);
    // Root may read everything anyway, and hands on what a browser outside a virtual Linux asks for. But a connection
    // that its program has left is listed as root's, too.
    if (found) return found.inode !== '0' && [process.getuid?.(), ROOT].includes(found.uid);
  }
  return false;
}

/** As in the system's list: 127.0.0.1 and port 4317 are "0100007F:10DD". */
function writeAddress(address = '', port = 0): string {
  const hex = (value: number, length: number) => value.toString(16).toUpperCase().padStart(length, '0');
  const bytes = address.split('.').map((part) => hex(Number(part), 2));
  return `${bytes.reverse().join('')}:${hex(port, 4)}`;
}
