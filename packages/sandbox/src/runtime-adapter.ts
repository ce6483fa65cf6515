import { exec } from 'node:child_process';
import { lstatSync } from 'node:fs';
import { promisify } from 'node:util';
import type { SandboxRuntimeConfig } from '@anthropic-ai/sandbox-runtime';
import { APP_MARK } from './env';
import {
  expandHome,
  findOwnProgram,
  followLinks,
  makePackageCaches,
  programsInCaches,
  writablePartOf,
} from './package-caches';
import type { RuntimeConfig } from './policy';
import { runtimePrograms } from './preparation';
import { quote } from './quote';
import { getRunFolder } from './run-folder';

/** What the app asks of the sandbox runtime. */
export interface SandboxRuntime {
  /** To be called once; fails when commands could not run confined. */
  initialize(baseline: RuntimeConfig): Promise<void>;
  /** Gives the line that runs the command confined when it is started through the system shell. */
  wrap(command: string, config: RuntimeConfig, attribution?: CommandAttribution): Promise<string>;
  /** Adds notes on what the sandbox blocked for this command to its error output. */
  annotate(commandId: string, stderr: string): string;
  /** To be called once for each wrapped command, after its end. */
  commandEnded(): void;
}

export interface CommandAttribution {
  commandId: string;
  commandText: string;
}

const PROBE_TIMEOUT_MS = 10_000;
/** It only leads to the command's own shell, and starts quicker than that. */
const STARTING_SHELL = '/bin/sh';

const runLine = promisify(exec);
let commandsBeingWrapped = 0;

export async function loadSandboxRuntime(): Promise<SandboxRuntime> {
  const { SandboxManager } = await import('@anthropic-ai/sandbox-runtime');

  /** The runtime starts gladly on machines that then refuse every confined command, so one has to succeed. */
  async function probe(baseline: RuntimeConfig): Promise<void> {
    const line = await SandboxManager.wrapWithSandbox('true', undefined, adaptConfig(baseline));
    try {
      await runLine(line, { timeout: PROBE_TIMEOUT_MS });
    } catch (error) {
      const { stderr, message } = error as Error & { stderr?: string };
      throw new Error(stderr?.trim() || message);
    } finally {
      SandboxManager.cleanupAfterCommand();
    }
  }

  return {
    async initialize(baseline) {
      if (process.platform === 'win32') throw new Error('Commands cannot run confined on Windows yet.');
      const config = { ...adaptConfig(baseline), ...ownPrograms() };
      // For the programs that link confined commands to the network, and their sockets.
      const variables = { [APP_MARK]: String(process.pid), TMPDIR: getRunFolder().path };
      await withVariables(variables, () =>
        // On Linux the monitor also reports writes that are allowed.
        SandboxManager.initialize(config, undefined, process.platform === 'darwin'),
      );
      // It insists on a program for its search. Once that has no name, no command has to wait for it.
      SandboxManager.updateConfig({ ...config, ripgrep: { command: '' } });
      try {
        await probe(baseline);
      } catch (error) {
        await SandboxManager.reset();
        throw error;
      }
    },

    async wrap(command, config, attribution) {
      const temp = getRunFolder().forCommands;
      const { filesystem } = config;
      if (process.platform === 'linux') makePackageCaches(filesystem.allowWrite);
      const line = await takingPathsAsGiven(() =>
        SandboxManager.wrapWithSandbox(
          `export TMPDIR=${quote(temp)}; exec bash -c ${quote(command)}`,
          STARTING_SHELL,
          adaptConfig({
            ...config,
            filesystem: { ...filesystem, allowWrite: [...filesystem.allowWrite, temp] },
          }),
          undefined,
          attribution,
        ),
      );
      return `exec ${line}`; // the shell that starts it has nothing left to do
    },

    annotate: (commandId, stderr) => SandboxManager.annotateStderrWithSandboxFailures(commandId, stderr),
    commandEnded: () => SandboxManager.cleanupAfterCommand(),
  };
}

async function withVariables(variables: Record<string, string>, work: () => Promise<void>): Promise<void> {
  const before = Object.keys(variables).map((name) => [name, process.env[name]] as const);
  Object.assign(process.env, variables);
  try {
    await work();
  } finally {
    for (const [name, value] of before) {
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
  }
}

/**
 * The runtime starts a program to find the shell, each time anew, and the whole app waits for it. Only Bun would
 * be asked instead; while the runtime wraps a command, this answers in Bun's place.
 */
async function takingPathsAsGiven<T>(wrap: () => Promise<T>): Promise<T> {
  const scope = globalThis as { Bun?: { which(path: string): string } };
  scope.Bun = { which: (path) => path };
  commandsBeingWrapped += 1;
  try {
    return await wrap();
  } finally {
    commandsBeingWrapped -= 1;
    if (commandsBeingWrapped === 0) delete scope.Bun;
  }
}

/**
 * Gives a path that the runtime would take for a pattern: the rule for it would be lost. What may not be written lies
 * in the project, where a command could make such a path and do away with the sandbox.
 */
export function findPattern({ filesystem }: RuntimeConfig): string | undefined {
  const { allowWrite, allowRead, denyRead } = filesystem;
  return [...allowWrite, ...allowRead, ...denyRead].map(resolveProject).find(isPattern);
}

export function isPattern(path: string): boolean {
  return /[*?[\]]/.test(path);
}

function adaptConfig({ network, filesystem, windows }: RuntimeConfig): SandboxRuntimeConfig {
  const { allowedDomains, ...openNetwork } = network;
  const everyDomain = allowedDomains.length === 1 && allowedDomains[0] === '*';
  // Only commands that may reach nobody get to the runtime's proxies, which go by what it was started with.
  const openToAll = { ...openNetwork, deniedDomains: ['*'] };
  return {
    // Any list of domains gives the command a network of its own, where nobody can reach its servers.
    network: (everyDomain ? openToAll : network) as SandboxRuntimeConfig['network'],
    filesystem: {
      ...filesystem,
      allowWrite: filesystem.allowWrite.map(writablePartOf).filter(canMatter).map(resolveProject),
      // One of the runtime's programs starts each command inside, also where the home folder with the app is closed.
      allowRead: [...filesystem.allowRead.map(resolveProject), runtimePrograms()],
      denyRead: filesystem.denyRead.filter(canMatter),
      denyWrite: [...filesystem.denyWrite.map(expandHome).filter(canBeKept), ...programsInCaches()],
    },
    // Its search for files to protect covers the app's own working folder, not the project.
    ripgrep: { command: 'true' },
    ...(windows && { windows }),
  };
}

/** The runtime would take the first of that name on the search path, for every command. */
function ownPrograms(): Pick<SandboxRuntimeConfig, 'bwrapPath' | 'socatPath'> {
  if (process.platform !== 'linux') return {};
  return { bwrapPath: findOwnProgram('bwrap'), socatPath: findOwnProgram('socat') };
}

/**
 * In the place of what is not there the runtime would make an empty file, and with a link it would close whatever
 * place the link leads to.
 */
function canBeKept(path: string): boolean {
  try {
    return !isPattern(path) && !lstatSync(path).isSymbolicLink();
  } catch {
    return false;
  }
}

/** On Linux the runtime passes over what is not there, but only after a long look that every command waits for. */
function canMatter(path: string): boolean {
  return process.platform !== 'linux' || isThere(expandHome(path));
}

function isThere(path: string): boolean {
  try {
    lstatSync(path);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT';
  }
}

/** The runtime leaves out a folder that is named through a link, and the project would be read-only. */
function resolveProject(path: string): string {
  return path.startsWith('~') ? path : followLinks(path);
}
