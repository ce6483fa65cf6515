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

/** Runs the commands of one policy, confined while `status.active`. */
export interface SandboxSession {
  readonly status: SandboxStatus;
  readonly policy: SandboxPolicy;
  /**
   * Gives the line to start through the system shell. `commandId` is the key under which the runtime notes
   * what it blocked, and `denyWrite` names more that this command may not write. Each wrapped command wants one call of
   * `commandEnded` after its end.
   */
  wrapCommand(
    command: string,
    options?: { commandId?: string; denyWrite?: readonly string[] },
  ): Promise<string>;
  /** The error output of a failed command with notes on what the sandbox blocked. */
  annotateFailure(commandId: string, stderr: string): string;
  commandEnded(): void;
}

export interface SessionDeps extends MachineDeps {
  loadRuntime(): Promise<SandboxRuntime>;
}

const liveSessions = new Map<string, SandboxSession>();
let baselineReady: Promise<void> | undefined;

/** Never fails: where commands cannot be confined, the session is inactive and its status says why. */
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

/** Everybody waits for the same start; after a failed one the next policy tries again. */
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
        return stderr; // the notes are an extra; the command's own words stay
      }
    },
    commandEnded: () => runtime.commandEnded(),
  };
}
