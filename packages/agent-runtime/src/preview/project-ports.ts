import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';
import { join } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import { openJsonFile } from '../storage/json-store';

/**
 * Remembers under which ports each project is served. What its page keeps in the browser, such as a best score, belongs
 * to the port.
 */
export interface ProjectPorts {
  /**
   * The ports of a project folder, which no other gets: for its files as they are, for its development server, and for
   * one that gives the page its data.
   */
  portsOf(folder: string): { files: number; dev: number; data: number };
  /** Whether the pages of a project are served at the port. */
  isOfProject(port: number): boolean;
  /** Follows folders that were moved, given the new path of each. What is there already stays. */
  followFolders(pathRewrites: ReadonlyMap<string, string>): void;
}

/** Below those that systems give to whoever wants any, and apart from the app's own. Each project has two in a row. */
const FIRST_PORT = 25_000;
const LAST_PORT = 31_998;
/** The third is this far below: between the pairs that projects already have there is no room. */
const DATA_DISTANCE = 10_000;

/** Any free port, until the app has set where it remembers them. */
let ports: Pick<ProjectPorts, 'portsOf'> = { portsOf: () => ({ files: 0, dev: 0, data: 0 }) };

export function setProjectPorts(given: ProjectPorts): void {
  ports = given;
}

export const portsOf: ProjectPorts['portsOf'] = (folder) => ports.portsOf(folder);

/** Listens on this computer alone; while somebody else has the port, on a free one. Gives the port. */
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
      return { files: port, dev: port + 1, data: port - DATA_DISTANCE };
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
