import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';
import { join } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import { openJsonFile } from '../storage/json-store';
import { probeHttp } from './probe-http';

/**
 * Remembers under which addresses each project is served. What its page keeps in the browser, such as a best score,
 * belongs to the address.
 */
export interface ProjectPorts {
  /** The ports of a project folder, which no other gets: for its files as they are, and for its development server. */
  portsOf(folder: string): { files: number; dev: number };
  /** Where the project's development server usually answers, whoever started it. */
  serverOf(folder: string): string | undefined;
  setServer(folder: string, url: string): void;
  /** Whether the port is that of a project. */
  isOfProject(port: number): boolean;
  /** Follows folders that were moved, given the new path of each. What is there already stays. */
  followFolders(pathRewrites: ReadonlyMap<string, string>): void;
}

/** Below those that systems give to whoever wants any, and apart from the app's own. Each project has two. */
const FIRST_PORT = 25_000;
const LAST_PORT = 31_998;

/** Any free port, until the app has set where it remembers them. */
let ports: Pick<ProjectPorts, 'portsOf' | 'serverOf' | 'setServer'> = {
  portsOf: () => ({ files: 0, dev: 0 }),
  serverOf: () => undefined,
  setServer: () => {},
};

export function setProjectPorts(given: ProjectPorts): void {
  ports = given;
}

export const portsOf: ProjectPorts['portsOf'] = (folder) => ports.portsOf(folder);

export const serverOf: ProjectPorts['serverOf'] = (folder) => ports.serverOf(folder);

/** The usual address stays while somebody answers there: a second server of the project has had to go elsewhere. */
export async function noteServer(folder: string, url: string): Promise<void> {
  const usual = ports.serverOf(folder);
  const isInUse = usual !== undefined && (await probeHttp(usual).catch(() => false)); // it may be an https address
  if (!isInUse) ports.setServer(folder, url);
}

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
  let cached: Store | undefined;
  const load = () => {
    cached ??= file.read() ?? { ports: new Map(), servers: new Map() };
    return cached;
  };

  function save(): void {
    try {
      const { ports, servers } = load();
      const content = {
        version: 1,
        byFolder: Object.fromEntries(ports),
        servers: Object.fromEntries(servers),
      };
      file.write(JSON.stringify(content));
    } catch (error) {
      console.warn(`[ZOLT] preview ports persist failed: ${errorMessageOf(error)}`);
    }
  }

  function choosePort(): number {
    const taken = new Set(load().ports.values());
    const port = FIRST_PORT + 2 * randomInt((LAST_PORT - FIRST_PORT) / 2);
    return taken.has(port) ? choosePort() : port;
  }

  return {
    portsOf(folder) {
      const { ports } = load();
      const port = ports.get(folder) ?? choosePort();
      if (!ports.has(folder)) {
        ports.set(folder, port);
        save();
      }
      return { files: port, dev: port + 1 };
    },
    serverOf: (folder) => load().servers.get(folder),
    setServer(folder, url) {
      if (!URL.canParse(url) || load().servers.get(folder) === url) return;
      load().servers.set(folder, url);
      save();
    },
    isOfProject: (port) => [...load().ports.values()].some((files) => port === files || port === files + 1),
    followFolders(pathRewrites) {
      for (const [from, to] of pathRewrites) {
        for (const known of Object.values(load()) as Map<string, unknown>[]) {
          if (!known.has(from)) continue;
          if (!known.has(to)) known.set(to, known.get(from));
          known.delete(from);
          save();
        }
      }
    },
  };
}

interface Store {
  ports: Map<string, number>;
  servers: Map<string, string>;
}

function acceptStore(content: unknown): Store | undefined {
  if (!isRecord(content) || !isRecord(content.byFolder)) return undefined;
  const { byFolder, servers = {} } = content;
  const isPort = (entry: [string, unknown]): entry is [string, number] => Number.isInteger(entry[1]);
  const isAddress = (entry: [string, unknown]): entry is [string, string] => URL.canParse(String(entry[1]));
  return {
    ports: new Map(Object.entries(byFolder).filter(isPort)),
    servers: new Map(Object.entries(isRecord(servers) ? servers : {}).filter(isAddress)),
  };
}
