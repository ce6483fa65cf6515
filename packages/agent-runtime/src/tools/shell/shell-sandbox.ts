import { realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { scrubEnv } from '@zolt/sandbox/env';
import { buildSandboxPolicy, type SandboxPolicyOptions } from '@zolt/sandbox/policy';
import { checkSandboxAvailability, type SandboxStatus } from '@zolt/sandbox/preparation';
import { quote } from '@zolt/sandbox/quote';
import { acquireSandboxSession, type SandboxSession } from '@zolt/sandbox/session';
import { COURSE_ENTRIES } from '../portable/workspace-policy';
import { BROWSER_CACHES, browserProfiles } from './browser-profiles';
import { type RunningCommand, startCommand, startProgram, updateGuard } from './command-process';
import { disableSettingsAfterKill, watchGit } from './git-watch';
import { powerShellArgs, powerShellPath } from './powershell';

export interface ShellSandboxOptions
  extends Pick<SandboxPolicyOptions, 'allowedDomains' | 'onlyOfHome' | 'extraAllowWrite'> {
  workspaceRoot: string;
  /** The app's own data folder, which commands may not read. */
  userDataDir?: string;
}

export interface ConfinedCommandOptions extends ShellSandboxOptions {
  /** ID under which the sandbox records what it has blocked. */
  toolUseId?: string;
  signal?: AbortSignal;
  /** Whether the agent wrote the command. Such commands run in PowerShell on Windows. */
  isByAgent?: boolean;
  /**
   * Whether the command runs in the background. It may then not write to existing `.git` folders, because the student
   * may use git before the command ends.
   */
  isInBackground?: boolean;
  /** Added to the environment variables that every command gets. */
  env?: Readonly<Record<string, string>>;
}

/**
 * The student's terminal runs files from these folders. A command that changed them could start programs outside the
 * sandbox.
 */
const SHELL_CACHES = [
  ...['antidote', 'gitstatus', 'oh-my-posh', 'oh-my-zsh', 'prezto', 'zsh'].map((name) => `~/.cache/${name}`),
  '~/Library/Caches/antidote',
];

/** Whether commands run in a sandbox, by project folder. Set as soon as the sandbox has started or failed. */
const sandboxStatuses = new Map<string, SandboxStatus>();

/**
 * Starts the sandbox of a project folder, or returns the running one. Call this when the project opens: commands are
 * approved automatically only once the sandbox is active.
 */
export async function startShellSandbox(options: ShellSandboxOptions): Promise<SandboxSession> {
  updateGuard(); // the guard also ends the sandbox's own processes if the app is killed
  const { workspaceRoot } = options;
  const courseEntries = COURSE_ENTRIES.map((name) => join(workspaceRoot, name));
  // On macOS, commands could still write to files that they cannot read, so the browser caches are listed here too.
  const extraDenyWrite = [...courseEntries, ...SHELL_CACHES, ...BROWSER_CACHES];
  const session = await acquireSandboxSession(
    buildSandboxPolicy({ ...options, extraDenyWrite, extraDenyRead: browserProfiles() }),
  );
  const before = sandboxStatuses.get(workspaceRoot);
  if (before?.active && !session.status.active) return brokenSession(session, before);
  sandboxStatuses.set(workspaceRoot, session.status);
  if (session.status.active) await disableSettingsAfterKill(workspaceRoot);
  return session;
}

/**
 * Returns a session that refuses every command until the app is restarted. The student was told that commands run in a
 * sandbox, so none may run without it.
 */
function brokenSession(session: SandboxSession, status: SandboxStatus): SandboxSession {
  const wrapCommand = async () => {
    throw new Error('The sandbox of this project has stopped working. Start the app again.');
  };
  return { ...session, status, wrapCommand };
}

/** Returns the status of a folder's sandbox, which is inactive until it has started. */
export function describeShellSandbox(workspaceRoot: string): SandboxStatus {
  const started = sandboxStatuses.get(workspaceRoot);
  if (started) return started;
  const machine = checkSandboxAvailability();
  if (!machine.active) return machine;
  const detail = 'The sandbox of this folder has not started yet.';
  return { active: false, platform: machine.platform, reason: 'runtime_unavailable', detail };
}

/** Starts a command, in a sandbox if this computer has one. Throws if the signal aborts first. */
export async function startConfined(
  command: string,
  cwd: string,
  { toolUseId, signal, isByAgent = false, isInBackground = false, env, ...options }: ConfinedCommandOptions,
): Promise<{ child: RunningCommand; annotateFailure(stderr: string): string }> {
  const session = await startShellSandbox(options);
  const commandId = toolUseId || command;
  const git = session.status.active ? await watchGit(options.workspaceRoot, isInBackground) : undefined;

  async function startWrapped(): Promise<RunningCommand> {
    const denyWrite = git?.readOnlyPaths.map((path) => join(options.workspaceRoot, path)) ?? [];
    const line = await session.wrapCommand(command, { commandId, denyWrite });
    if (signal?.aborted) {
      session.commandEnded();
      throw new Error('The turn was cancelled before the command started.');
    }
    const startOptions = { cwd, env: { ...scrubEnv(process.env), ...env } };
    return isByAgent && process.platform === 'win32'
      ? startProgram(powerShellPath(), powerShellArgs(line), startOptions)
      : startCommand(line, startOptions);
  }

  try {
    const child = await startWrapped();
    const ended = child.ended.then(async (exitCode) => {
      session.commandEnded();
      await git?.disableNewSettings();
      return exitCode;
    });
    return {
      child: { ...child, ended },
      annotateFailure: (stderr) => session.annotateFailure(commandId, stderr),
    };
  } catch (error) {
    await git?.disableNewSettings();
    throw error;
  }
}

/**
 * Starts a program that checks the project, such as a test runner. In the sandbox, the program has no network access,
 * and Node cannot read the student's other folders. Without a sandbox, Node's own permissions limit scripts to the
 * project.
 */
export async function startConfinedProgram(
  command: readonly [program: string, ...args: string[]],
  options: ShellSandboxOptions,
): Promise<RunningCommand> {
  const { workspaceRoot } = options;
  const [program, ...args] = command;
  const isNode = program === process.execPath;
  const env = isNode ? { NODE_OPTIONS: '' } : {}; // `NODE_OPTIONS` could load a script from outside the project
  const { status } = await startShellSandbox(options);
  if (status.active) {
    const limits = {
      allowedDomains: [],
      ...(isNode && { onlyOfHome: withLibraries(program) }),
    };
    // A shell runs this line: a missing program exits with 127, and a killed one with more than 128.
    const line = command.map(quote).join(' ');
    return (await startConfined(line, workspaceRoot, { ...options, ...limits, env })).child;
  }
  const startOptions = { cwd: workspaceRoot, env: { ...scrubEnv(process.env), ...env } };
  if (program === 'npx') return startCommand(command.join(' '), startOptions); // on Windows, `npx` needs a shell
  if (!isNode) return startProgram(program, args, startOptions);
  return startProgram(program, [...nodeLimits(await realpath(workspaceRoot)), ...args], startOptions);
}

/**
 * Returns the files that a program needs. Version managers install programs in the home folder, so these files must
 * stay readable there.
 */
export function withLibraries(program: string): string[] {
  return [program, join(dirname(program), '../lib')];
}

/** Returns Node options that let a script use only one folder and start no programs. */
function nodeLimits(folder: string): string[] {
  const files = join(folder, '*');
  return [
    process.allowedNodeEnvironmentFlags.has('--permission') ? '--permission' : '--experimental-permission',
    '--disable-warning=ExperimentalWarning',
    `--allow-fs-read=${files}`,
    `--allow-fs-write=${files}`,
  ];
}

export function stopOnAbort(signal: AbortSignal | undefined, command: RunningCommand): void {
  if (signal?.aborted) command.stop();
  signal?.addEventListener('abort', command.stop);
  command.ended.then(() => signal?.removeEventListener('abort', command.stop));
}
