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

/** How a project starts its own development server. */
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
  /** The end of what the server has printed. */
  outputTail: string;
  /** Who asks again while it is starting waits as well. */
  firstAnswer?: Promise<DevPreview | null>;
}

export const READY_TIMEOUT_MS = 45_000;
const PROBE_INTERVAL_MS = 400;
const PROBE_TIMEOUT_MS = 1_500;
const OUTPUT_TAIL_CHARS = 2_000;
const STOP_LIMIT_MS = 3_000;

const VITE_COMMAND = /(^|[\s/])vite(\s|$)/;
/** A command that contains one, such as "ws://localhost:25001", only connects to the server there. */
const WRITTEN_ADDRESS = /(http|ws)s?:\S+/g;
const MISSING_PACKAGES = /not found|ENOENT|Cannot find module/i;
/** The second half of an emoji that a cut went through. */
const HALF_CHARACTER = /^[\uDC00-\uDFFF]/;
const HINT_INSTALL = '의존성 설치가 필요할 수 있어요 (npm install).';
const HINT_TIMEOUT = '개발 서버가 시간 안에 응답하지 않았습니다.';

/** The server that the student has started: one at a time, for the folder that asked last. */
let running: DevServer | undefined;
const changes = createSerialChain();

/**
 * Starts the development server of a project, or finds it running, and waits until it answers. Null when the
 * project has none, or when somebody stopped or replaced it meanwhile. It may not read the app's own data.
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

/** Null when somebody stopped or replaced it meanwhile. */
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
  console.warn(`[ZOLT] development server failed: ${error}`); // the page shows only what kind of failure it is
  return {
    error,
    failure: { code: needsInstall ? 'packagesMissing' : 'serverSilent' },
  };
}

/** Where the server of the project answers that the student has started. */
export function startedServerOf(root: string): string | undefined {
  return running?.root === resolve(root) && !running.hasEnded ? running.url : undefined;
}

/** Where the project's pages are served now, whoever has started the servers: first its own page. */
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
 * Stops the server of the project's page before the agent starts a background command that names its port. Such a
 * command usually starts that server anew, and would find the port taken. A client that names the port, such as a
 * tunnel, stops the server too: the text does not tell them apart.
 */
export async function makeWayFor(command: string, root: string): Promise<void> {
  const port = String(portsOf(root).dev);
  const isServer = (text: string) => text.replace(WRITTEN_ADDRESS, '').split(/\D+/).includes(port);
  if (!isServer(command)) return;
  await changes.run(async () => {
    if (startedServerOf(root)?.includes(port)) await stopRunning();
    const before = listBackgroundShells(root).filter(
      (shell) => shell.status === 'running' && (shell.serves === 'page' || isServer(shell.command)),
    );
    for (const { id } of before) killBackgroundShell(id);
    const ends = before.map(({ id }) => findBackgroundShell(id)?.child.ended);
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

/** The wanted port, or another one while somebody has it. */
export async function pickFreePort(wanted: number): Promise<number> {
  const server = createServer();
  const port = await listenOn(wanted, server);
  server.close();
  await once(server, 'close');
  return port;
}

/** Asks again and again until something answers; false when the time is over or nobody is alive to answer. */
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

/** Whether a server answers at all; what it answers does not matter. */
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

/** The agent may have written its code, so it runs as confined as the agent's commands. */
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
  running = undefined; // whoever waits for it to answer gives up
  if (!server || server.hasEnded) return;
  server.command.stop();
  await Promise.race([server.command.ended, wait(STOP_LIMIT_MS)]);
}

/** The system tells of a missing program in its own language, so the output alone does not show it. */
async function lacksPackages(root: string): Promise<boolean> {
  const { dependencies, devDependencies } = await readPackageManifest(root);
  const needsSome = [dependencies, devDependencies].some(
    (packages) => isRecord(packages) && Object.keys(packages).length > 0,
  );
  return needsSome && !isFolder(join(root, 'node_modules'));
}
