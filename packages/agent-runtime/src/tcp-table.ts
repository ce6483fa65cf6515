import { readFile } from 'node:fs/promises';

/** An end of a connection, or a listener, as Linux lists it. An address reads like "0100007F:10DD". */
export interface TcpSocket {
  local: string;
  remote: string;
  state: string;
  uid: number;
  /** "0" once no program has it any more. */
  inode: string;
}

/** What the system writes before the address of a program that reaches IPv4 by way of IPv6. */
const MAPPED = '0000000000000000FFFF0000';

/** Rejects where the system keeps no such list, or not for everybody. */
export async function readTcpTable(): Promise<TcpSocket[]> {
  const tables = await Promise.all([
    readFile('/proc/net/tcp', 'utf8'),
    readFile('/proc/net/tcp6', 'utf8').catch(() => ''), // IPv6 is off
  ]);
  return tables
    .join('')
    .replaceAll(MAPPED, '')
    .split('\n')
    .map((row) => row.trim().split(/\s+/))
    .map(([, local = '', remote = '', state = '', , , , uid, , inode = '']) => ({
      local,
      remote,
      state,
      uid: Number(uid),
      inode,
    }));
}
