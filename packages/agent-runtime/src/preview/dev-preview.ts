import { once } from 'node:events';
import { get } from 'node:http';
import { createServer } from 'node:net';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import type { Failure } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import { isFolder } from '@zolt/sandbox/preparation';
import { readPackageManifest } from '../project/project-manifest';
import { createSerialChain } from '../serial-chain';
import {
  findBackgroundShell,
  killBackgroundShell,
  listBackgroundShells,
} from '../tools/shell/background-shells';
import type { RunningCommand } from '../tools/shell/command-process';
import { startConfined } from '../tools/shell/shell-sandbox';
import { listenOn, portsOf } from './project-ports';

/** The package.json script that starts a project's development server. */
export interface DevCommand {
  script: 'dev' | 'start';
  isVite: boolean;
}

type DevPreview = { url: string } | { error: string; failure: Failure };

interface DevServer {
  root: string;
  url: string;
  command: RunningCommand;
  hasEnded: boolean;
  outputTail: string;
  /** Shared by all callers that wait for the server to start. */
  firstAnswer?: Promise<DevPreview | null>;
}

export const READY_TIMEOUT_MS = 45_000;
const PROBE_INTERVAL_MS = 400;
const PROBE_TIMEOUT_MS = 1_500;
const OUTPUT_TAIL_CHARS = 2_000;
const STOP_LIMIT_MS = 3_000;

const VITE_COMMAND = /(^|[\s/])vite(\s|$)/;
/**
 * URLs are ignored in the search for a port: a command with "ws://localhost:25001" connects to that port, but does not
 * listen on it.
 */
const URL_IN_COMMAND = /(http|ws)s?:\S+/g;
const MISSING_PACKAGES = /not found|ENOENT|Cannot find module/i;
/** The second half of an emoji that `slice` cut in two. */
const HALF_CHARACTER = /^[\uDC00-\uDFFF]/;
const HINT_INSTALL = '의존성 설치가 필요할 수 있어요 (npm install).';
const HINT_TIMEOUT = '개발 서버가 시간 안에 응답하지 않았습니다.';

/**
 * The server that the student started. Starting one for another project stops it. The agent's servers are background
 * shells instead.
 */
let running: DevServer | undefined;
const changes = createSerialChain();

/**
 * Starts the project's development server unless it is running already, and waits until it responds. Returns null if
 * the project has no start script, or if the server was stopped or replaced meanwhile. `userDataDir` holds the app's
 * own data, which the server may not read.
 */
export async function ensureDevPreview(root: string, userDataDir = ''): Promise<DevPreview | null> {
  const server = await changes.run(async () => {
    const dev = root === '' ? undefined : await detectDevCommand(root);
    if (!dev) return undefined;
    const folder = resolve(root);
    if (running?.root === folder && !running.hasEnded) return running;
    await stopRunning();
    running = await startDevServer(folder, dev, userDataDir);
    return running;
  });
  if (!server) return null;
  server.firstAnswer ??= awaitAnswer(server);
  return server.firstAnswer;
}

/** Returns null if the server was stopped or replaced meanwhile. */
async function awaitAnswer(server: DevServer): Promise<DevPreview | null> {
  const isOurs = () => running === server;
  const isReady = await waitForHttp(server.url, {
    timeoutMs: READY_TIMEOUT_MS,
    isAlive: () => isOurs() && !server.hasEnded,
  });
  if (!isOurs()) return null;
  if (isReady) return { url: server.url };
  await changes.run(async () => {
    if (isOurs()) await stopRunning();
  });
  const needsInstall = MISSING_PACKAGES.test(server.outputTail) || (await lacksPackages(server.root));
  const output = stripVTControlCharacters(server.outputTail).trim();
  const error = [needsInstall ? HINT_INSTALL : HINT_TIMEOUT, output].filter(Boolean).join('\n');
  console.warn(`[ZOLT] development server failed: ${error}`); // the page shows only the kind of failure, not the output
  return {
    error,
    failure: { code: needsInstall ? 'packagesMissing' : 'serverSilent' },
  };
}

/** Returns the URL of the server that the student started for the project, if it is still running. */
export function startedServerOf(root: string): string | undefined {
  return running?.root === resolve(root) && !running.hasEnded ? running.url : undefined;
}

/**
 * Returns the URLs of the project's running servers, whether the student or the agent started them. The server of the
 * project's page comes first. Servers that only provide data are left out.
 */
export function serversOf(root: string): string[] {
  const byStudent = { status: 'running', serves: 'page', previewUrl: startedServerOf(root) };
  return [...listBackgroundShells(root), byStudent]
    .filter(({ status, serves }) => status === 'running' && serves !== 'data')
    .toSorted((a, b) => Number(b.serves === 'page') - Number(a.serves === 'page'))
    .map(({ previewUrl }) => previewUrl)
    .filter((url): url is string => URL.canParse(url ?? ''));
}

export function stopDevPreview(): Promise<void> {
  return changes.run(stopRunning);
}

/**
 * Frees the port of the project's page before the agent runs a background command that mentions this port: the command
 * probably starts a new server. Commands of clients, such as a tunnel, look the same, so they stop the running server
 * too.
 */
export async function makeWayFor(command: string, root: string): Promise<void> {
  const port = String(portsOf(root).dev);
  const mentionsPort = (text: string) => text.replace(URL_IN_COMMAND, '').split(/\D+/).includes(port);
  if (!mentionsPort(command)) return;
  await changes.run(async () => {
    if (startedServerOf(root)?.includes(port)) await stopRunning();
    const shells = listBackgroundShells(root).filter(
      (shell) => shell.status === 'running' && (shell.serves === 'page' || mentionsPort(shell.command)),
    );
    for (const { id } of shells) killBackgroundShell(id);
    const ends = shells.map(({ id }) => findBackgroundShell(id)?.child.ended);
    await Promise.race([Promise.all(ends), wait(STOP_LIMIT_MS)]);
  });
}

export async function detectDevCommand(root: string): Promise<DevCommand | undefined> {
  const manifest = await readPackageManifest(root);
  const scripts = isRecord(manifest.scripts) ? manifest.scripts : {};
  const script = (['dev', 'start'] as const).find((name) => typeof scripts[name] === 'string');
  if (!script) return undefined;
  const isDependency = [manifest.dependencies, manifest.devDependencies].some(
    (packages) => isRecord(packages) && Object.hasOwn(packages, 'vite'),
  );
  return { script, isVite: isDependency || VITE_COMMAND.test(String(scripts[script])) };
}

/** Returns the wanted port, or any free one if the wanted port is taken. */
export async function pickFreePort(wanted: number): Promise<number> {
  const server = createServer();
  const port = await listenOn(wanted, server);
  server.close();
  await once(server, 'close');
  return port;
}

/** Polls the URL until a server responds. Returns false on a timeout, or as soon as `isAlive` returns false. */
export async function waitForHttp(
  url: string,
  {
    timeoutMs,
    intervalMs = PROBE_INTERVAL_MS,
    isAlive,
  }: { timeoutMs: number; intervalMs?: number; isAlive(): boolean },
): Promise<boolean> {
  const deadline = performance.now() + timeoutMs;
  while (performance.now() < deadline && isAlive()) {
    if (await probeHttp(url)) return true;
    await wait(intervalMs);
  }
  return false;
}

/** Whether a server responds at all, even with an error status. */
export function probeHttp(url: string, timeoutMs = PROBE_TIMEOUT_MS): Promise<boolean> {
  return new Promise((answer) => {
    const request = get(url, (response) => {
      response.on('error', () => {}).resume();
      answer(true);
    });
    request.setTimeout(timeoutMs, () => request.destroy());
    request.on('error', () => answer(false)).on('close', () => answer(false));
  });
}

/** Sandboxes the server like a command of the agent, because the agent may have written the server's code. */
async function startDevServer(
  root: string,
  { script, isVite }: DevCommand,
  userDataDir: string,
): Promise<DevServer> {
  const port = await pickFreePort(portsOf(root).dev);
  const flags = isVite ? ` -- --port ${port} --strictPort --host 127.0.0.1` : '';
  const { child: command } = await startConfined(`npm run ${script}${flags}`, root, {
    workspaceRoot: root,
    userDataDir,
    isInBackground: true,
    env: { PORT: String(port), BROWSER: 'none', FORCE_COLOR: '0', NO_COLOR: '1' },
  });
  const server: DevServer = {
    root,
    url: `http://127.0.0.1:${port}/`,
    command,
    hasEnded: false,
    outputTail: '',
  };
  command.onOutput((_stream, text) => {
    server.outputTail = (server.outputTail + text).slice(-OUTPUT_TAIL_CHARS).replace(HALF_CHARACTER, '');
  });
  void command.ended.then(() => {
    server.hasEnded = true;
  });
  return server;
}

async function stopRunning(): Promise<void> {
  const server = running;
  running = undefined; // makes `awaitAnswer` stop polling
  if (!server || server.hasEnded) return;
  server.command.stop();
  await Promise.race([server.command.ended, wait(STOP_LIMIT_MS)]);
}

/**
 * Whether the project's packages are missing. The server's output may not tell, because the system reports errors in
 * its own language.
 */
async function lacksPackages(root: string): Promise<boolean> {
  const { dependencies, devDependencies } = await readPackageManifest(root);
  const needsSome = [dependencies, devDependencies].some(
    (packages) => isRecord(packages) && Object.keys(packages).length > 0,
  );
  return needsSome && !isFolder(join(root, 'node_modules'));
}
