import type { RequestListener } from 'node:http';
import type { Socket } from 'node:net';
import { readTcpTable } from './tcp-table';

/**
 * Answers only requests from programs of the same user, since other users of the computer can reach the port too. If
 * the system does not tell who connects, answers all requests.
 */
export function forOwnUser(answer: RequestListener): RequestListener {
  /** One check per connection, since browsers send many requests over the same one. */
  const checks = new WeakMap<Socket, Promise<boolean>>();
  return async (request, response) => {
    const { socket } = request;
    const check = checks.get(socket) ?? isOfOwnUser(socket);
    checks.set(socket, check);
    if (await check) answer(request, response);
    else socket.destroy();
  };
}

/** How often to search the list of connections, which may lack one while others open and close. */
const MAX_ATTEMPTS = 3;
/**
 * Errors that mean that the system has no list of connections or does not show it. Any other error counts as a failed
 * attempt, not as permission: an attacker could cause such errors, for example with too many open files.
 */
const NO_LIST_ERRORS = ['ENOENT', 'EACCES', 'EPERM'];
const ROOT = 0;

async function isOfOwnUser({ remoteAddress, remotePort, localAddress, localPort }: Socket): Promise<boolean> {
  const caller = formatAddress(remoteAddress, remotePort);
  const server = formatAddress(localAddress, localPort);
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const sockets = await readTcpTable().catch(({ code }) =>
      NO_LIST_ERRORS.includes(code) ? undefined : [],
    );
    if (!sockets) return true;
    const found = sockets.find(({ local, remote }) => local === caller && remote === server);
    // Root is allowed, since it can read everything anyway. It also forwards the requests of a browser outside a
    // virtual Linux. But connections that their program has closed are listed under root too, with the inode "0".
    if (found) return found.inode !== '0' && [process.getuid?.(), ROOT].includes(found.uid);
  }
  return false;
}

/** Formats an address as in the system's list: 127.0.0.1 and port 4317 become "0100007F:10DD". */
function formatAddress(address = '', port = 0): string {
  const hex = (value: number, length: number) => value.toString(16).toUpperCase().padStart(length, '0');
  const bytes = address.split('.').map((part) => hex(Number(part), 2));
  return `${bytes.reverse().join('')}:${hex(port, 4)}`;
}
