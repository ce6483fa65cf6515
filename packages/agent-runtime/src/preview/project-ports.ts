import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';
import { join } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import { openJsonFile } from '../storage/json-store';

/**
 * Remembers the ports of each project. Browsers store a page's data, such as a best score, by port: on another port,
 * the page would start without that data.
 */
export interface ProjectPorts {
  /**
   * Returns the ports reserved for a project folder: `files` for the static preview, `dev` for the development server,
   * and `data` for a server that provides the page with data.
   */
  portsOf(folder: string): { files: number; dev: number; data: number };
  /** Whether the port is reserved for the pages of any project. Ports for data don't count. */
  isOfProject(port: number): boolean;
  /** Moves the ports along with moved folders (old path → new path). A new path that has ports already keeps them. */
  followFolders(pathRewrites: ReadonlyMap<string, string>): void;
}

/**
 * Each project gets two consecutive ports from this range. The range avoids the app's own ports, and the higher ports
 * that systems assign to any program.
 */
const FIRST_PORT = 25_000;
const LAST_PORT = 31_998;
/**
 * How far a project's `data` port lies below its `files` port. The ports right next to `files` and `dev` may belong to
 * other projects.
 */
const DATA_PORT_OFFSET = 10_000;

/** Until the app calls `setProjectPorts`, port 0 lets the system choose any free port. */
let ports: Pick<ProjectPorts, 'portsOf'> = { portsOf: () => ({ files: 0, dev: 0, data: 0 }) };

export function setProjectPorts(given: ProjectPorts): void {
  ports = given;
}

export const portsOf: ProjectPorts['portsOf'] = (folder) => ports.portsOf(folder);

/** Listens on 127.0.0.1 only. Returns the port, which is any free one if the wanted port is taken. */
export async function listenOn(port: number, server: Server): Promise<number> {
  try {
    server.listen(port, '127.0.0.1');
    await once(server, 'listening');
  } catch (error) {
    if (port === 0) throw error;
    return listenOn(0, server);
  }
  return (server.address() as AddressInfo).port;
}

export function initProjectPorts(userDataDir: string): ProjectPorts {
  const file = openJsonFile(join(userDataDir, 'zolt-preview-ports.json'), acceptStore);
  let cached: Map<string, number> | undefined;
  const load = () => {
    cached ??= file.read() ?? new Map();
    return cached;
  };

  function save(): void {
    try {
      file.write(JSON.stringify({ version: 1, byFolder: Object.fromEntries(load()) }));
    } catch (error) {
      console.warn(`[ZOLT] preview ports persist failed: ${errorMessageOf(error)}`);
    }
  }

  function choosePort(): number {
    const taken = new Set(load().values());
    const port = FIRST_PORT + 2 * randomInt((LAST_PORT - FIRST_PORT) / 2);
    return taken.has(port) ? choosePort() : port;
  }

  return {
    portsOf(folder) {
      const port = load().get(folder) ?? choosePort();
      if (!load().has(folder)) {
        load().set(folder, port);
        save();
      }
      return { files: port, dev: port + 1, data: port - DATA_PORT_OFFSET };
    },
    isOfProject: (port) => [...load().values()].some((files) => port === files || port === files + 1),
    followFolders(pathRewrites) {
      for (const [from, to] of pathRewrites) {
        const port = load().get(from);
        if (port === undefined) continue;
        if (!load().has(to)) load().set(to, port);
        load().delete(from);
        save();
      }
    },
  };
}

function acceptStore(content: unknown): Map<string, number> | undefined {
  if (!isRecord(content) || !isRecord(content.byFolder)) return undefined;
  return new Map(
    Object.entries(content.byFolder).filter((entry): entry is [string, number] => Number.isInteger(entry[1])),
  );
}
