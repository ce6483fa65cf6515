import { readFile } from 'node:fs/promises';

/** One end of a TCP connection, or a listener, as Linux lists it. Addresses look like "0100007F:10DD". */
export interface TcpSocket {
  local: string;
  remote: string;
  state: string;
  uid: number;
  /** "0" once no program has the socket open. */
  inode: string;
}

/** Prefix of an IPv4 address in the IPv6 table. */
const MAPPED = '0000000000000000FFFF0000';

/** Reads the system's TCP connections. Rejects if the system has no such list or denies access. */
export async function readTcpTable(): Promise<TcpSocket[]> {
  const tables = await Promise.all([
    readFile('/proc/net/tcp', 'utf8'),
    readFile('/proc/net/tcp6', 'utf8').catch(() => ''), // the file is missing if IPv6 is off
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
