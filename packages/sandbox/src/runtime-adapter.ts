import { exec } from 'node:child_process';
import { lstatSync } from 'node:fs';
import { promisify } from 'node:util';
import type { SandboxRuntimeConfig } from '@anthropic-ai/sandbox-runtime';
import { APP_MARK } from './env';
import {
  expandHome,
  findTrustedProgram,
  followLinks,
  makePackageCaches,
  programsInCaches,
  writablePartOf,
} from './package-caches';
import type { RuntimeConfig } from './policy';
import { runtimeProgramsDir } from './preparation';
import { quote } from './quote';
import { getRunFolder } from './run-folder';

/** The functions of the sandbox runtime that the app uses. */
export interface SandboxRuntime {
  /** Starts the runtime. Call this once. Rejects if commands cannot run in the sandbox. */
  initialize(baseline: RuntimeConfig): Promise<void>;
  /** Returns a command line for the system shell, which runs the command in the sandbox. */
  wrap(command: string, config: RuntimeConfig, attribution?: CommandAttribution): Promise<string>;
  /** Adds notes to a command's error output about what the sandbox has blocked. */
  annotate(commandId: string, stderr: string): string;
  /** Call this once for each wrapped command, after it has ended. */
  commandEnded(): void;
}

export interface CommandAttribution {
  commandId: string;
  commandText: string;
}

const PROBE_TIMEOUT_MS = 10_000;
/** This shell only starts the `bash` that runs the command. `sh` starts faster than a second `bash`. */
const OUTER_SHELL = '/bin/sh';

const runLine = promisify(exec);
let commandsBeingWrapped = 0;

export async function loadSandboxRuntime(): Promise<SandboxRuntime> {
  const { SandboxManager } = await import('@anthropic-ai/sandbox-runtime');

  /** Runs `true` in the sandbox: the runtime also starts on computers where every sandboxed command fails. */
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
      const config = { ...adaptConfig(baseline), ...trustedPrograms() };
      // For the runtime's network helpers: because of `APP_MARK`, they are killed when the app ends. Their sockets are
      // in `TMPDIR`.
      const variables = { [APP_MARK]: String(process.pid), TMPDIR: getRunFolder().path };
      await withVariables(variables, () =>
        // Monitors blocked access only on macOS: on Linux, the monitor would report allowed writes, too.
        SandboxManager.initialize(config, undefined, process.platform === 'darwin'),
      );
      // The runtime needs a search program only to start. An empty name makes later searches fail without delay.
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
      const line = await withoutWhich(() =>
        SandboxManager.wrapWithSandbox(
          `export TMPDIR=${quote(temp)}; exec bash -c ${quote(command)}`,
          OUTER_SHELL,
          adaptConfig({
            ...config,
            filesystem: { ...filesystem, allowWrite: [...filesystem.allowWrite, temp] },
          }),
          undefined,
          attribution,
        ),
      );
      return `exec ${line}`; // replaces the system shell, which has nothing left to do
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
 * Keeps the runtime from running `which` for each command, which would block the whole app. The runtime calls
 * `Bun.which` instead if that exists, so this provides it while a command is wrapped.
 */
async function withoutWhich<T>(wrap: () => Promise<T>): Promise<T> {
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
 * Returns a path that the runtime would mistake for a glob pattern. The runtime would then ignore the rule for that
 * path. Leaves out `denyWrite`: otherwise a command could disable the sandbox by creating such a path in the project.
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
  // Commands with open network access bypass the runtime's proxies. The proxies serve only commands without access, and
  // follow the config that the runtime started with. So that config must deny all domains.
  const openToAll = { ...openNetwork, deniedDomains: ['*'] };
  return {
    // Any `allowedDomains` would isolate the command's network, and other programs could not reach its servers.
    network: (everyDomain ? openToAll : network) as SandboxRuntimeConfig['network'],
    filesystem: {
      ...filesystem,
      allowWrite: filesystem.allowWrite.map(writablePartOf).filter(hasEffect).map(resolveProject),
      // Each command starts through a program in the runtime's folder, which may be inside a `denyRead` folder.
      allowRead: [...filesystem.allowRead.map(resolveProject), runtimeProgramsDir()],
      denyRead: filesystem.denyRead.filter(hasEffect),
      denyWrite: [...filesystem.denyWrite.map(expandHome).filter(canProtect), ...programsInCaches()],
    },
    // Replaces `rg`: the runtime would search the app's working folder for files to protect, not the project.
    ripgrep: { command: 'true' },
    ...(windows && { windows }),
  };
}

/** By default, the runtime uses the first `bwrap` and `socat` on the PATH, which a command may have put there. */
function trustedPrograms(): Pick<SandboxRuntimeConfig, 'bwrapPath' | 'socatPath'> {
  if (process.platform !== 'linux') return {};
  return { bwrapPath: findTrustedProgram('bwrap'), socatPath: findTrustedProgram('socat') };
}

/**
 * Whether the runtime can protect exactly this path. For a missing path, the runtime would create an empty file.
 * For a link, it would protect the target instead.
 */
function canProtect(path: string): boolean {
  try {
    return !isPattern(path) && !lstatSync(path).isSymbolicLink();
  } catch {
    return false;
  }
}

/** Whether a rule for this path has an effect. On Linux, missing paths have none, but would delay each command. */
function hasEffect(path: string): boolean {
  return process.platform !== 'linux' || exists(expandHome(path));
}

function exists(path: string): boolean {
  try {
    lstatSync(path);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT';
  }
}

/** Resolves links: the runtime ignores a writable folder behind a link, and the project would be read-only. */
function resolveProject(path: string): string {
  return path.startsWith('~') ? path : followLinks(path);
}
