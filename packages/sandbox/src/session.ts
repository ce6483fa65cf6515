import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { baselineConfig, policyKey, type RuntimeConfig, type SandboxPolicy, toRuntimeConfig } from './policy';
import {
  checkSandboxAvailability,
  defaultSrtWinPath,
  ensureProtectedPathsExist,
  type MachineDeps,
  type SandboxInactiveReason,
  type SandboxStatus,
} from './preparation';
import { findPattern, loadSandboxRuntime, type SandboxRuntime } from './runtime-adapter';

/** Prepares commands to run in the sandbox with one policy. If `status.active` is false, they run without a sandbox. */
export interface SandboxSession {
  readonly status: SandboxStatus;
  readonly policy: SandboxPolicy;
  /**
   * Returns a command line for the system shell, which runs the command in the sandbox. Call `commandEnded` once after
   * the command has ended. `annotateFailure` needs the same `commandId`. `denyWrite` adds paths that this command must
   * not write to.
   */
  wrapCommand(
    command: string,
    options?: { commandId?: string; denyWrite?: readonly string[] },
  ): Promise<string>;
  /** Adds notes to the error output of a failed command about what the sandbox has blocked. */
  annotateFailure(commandId: string, stderr: string): string;
  commandEnded(): void;
}

export interface SessionDeps extends MachineDeps {
  loadRuntime(): Promise<SandboxRuntime>;
}

const liveSessions = new Map<string, SandboxSession>();
let baselineReady: Promise<void> | undefined;

/** Never rejects: without a working sandbox, the returned session is inactive and its status says why. */
export async function acquireSandboxSession(
  policy: SandboxPolicy,
  deps: Partial<SessionDeps> = {},
): Promise<SandboxSession> {
  const key = policyKey(policy);
  const session = liveSessions.get(key) ?? (await openSession(policy, deps));
  liveSessions.set(key, session);
  return session;
}

export function inactiveSession(policy: SandboxPolicy, status: SandboxStatus): SandboxSession {
  return {
    status,
    policy,
    wrapCommand: async (command) => command,
    annotateFailure: (_commandId, stderr) => stderr,
    commandEnded() {},
  };
}

async function openSession(policy: SandboxPolicy, deps: Partial<SessionDeps>): Promise<SandboxSession> {
  ensureProtectedPathsExist(policy);
  const status = checkSandboxAvailability(deps);
  if (!status.active) return inactiveSession(policy, status);
  const failed = (reason: SandboxInactiveReason, error: unknown) =>
    inactiveSession(policy, {
      active: false,
      platform: status.platform,
      reason,
      detail: errorMessageOf(error),
    });

  const config = toRuntimeConfig(policy);
  const pattern = findPattern(config);
  if (pattern !== undefined) {
    return failed('initialization_failed', `Paths with one of * ? [ ] cannot be confined: ${pattern}`);
  }

  let runtime: SandboxRuntime;
  try {
    runtime = await (deps.loadRuntime ?? loadSandboxRuntime)();
  } catch (error) {
    return failed('runtime_unavailable', error);
  }

  try {
    const srtWinPath = 'srtWinPath' in deps ? deps.srtWinPath : defaultSrtWinPath();
    await startOnce(runtime, baselineConfig(policy, status.platform === 'win32' ? srtWinPath : undefined));
  } catch (error) {
    return failed('initialization_failed', error);
  }
  return activeSession(policy, status, runtime, config);
}

/** Starts the runtime once for all sessions. If that fails, the next new session tries again. */
function startOnce(runtime: SandboxRuntime, baseline: RuntimeConfig): Promise<void> {
  baselineReady ??= runtime.initialize(baseline).catch((error) => {
    baselineReady = undefined;
    throw error;
  });
  return baselineReady;
}

function activeSession(
  policy: SandboxPolicy,
  status: SandboxStatus,
  runtime: SandboxRuntime,
  config: RuntimeConfig,
): SandboxSession {
  return {
    status,
    policy,
    async wrapCommand(command, { commandId, denyWrite = [] } = {}) {
      ensureProtectedPathsExist(policy);
      const { filesystem } = config;
      return runtime.wrap(
        command,
        { ...config, filesystem: { ...filesystem, denyWrite: [...filesystem.denyWrite, ...denyWrite] } },
        commandId === undefined ? undefined : { commandId, commandText: command },
      );
    },
    annotateFailure(commandId, stderr) {
      try {
        return runtime.annotate(commandId, stderr);
      } catch {
        return stderr; // the output is still useful without the notes
      }
    },
    commandEnded: () => runtime.commandEnded(),
  };
}
