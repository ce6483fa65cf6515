import { realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { scrubEnv } from '@zolt/sandbox/env';
import { buildSandboxPolicy, type SandboxPolicyOptions } from '@zolt/sandbox/policy';
import { checkSandboxAvailability, type SandboxStatus } from '@zolt/sandbox/preparation';
import { quote } from '@zolt/sandbox/quote';
import { acquireSandboxSession, type SandboxSession } from '@zolt/sandbox/session';
import { COURSE_ENTRIES } from '../portable/workspace-policy';
import { BROWSER_CACHES, browserProfiles } from './browser-profiles';
import { type RunningCommand, startCommand, startProgram, tellGuard } from './command-process';
import { settleAfterKill, watchGit } from './git-watch';
import { powerShellArgs, powerShellPath } from './powershell';

export interface ShellSandboxOptions
  extends Pick<SandboxPolicyOptions, 'allowedDomains' | 'onlyOfHome' | 'extraAllowWrite'> {
  workspaceRoot: string;
  /** The app's own data, which commands may not read. */
  userDataDir?: string;
}

export interface ConfinedCommandOptions extends ShellSandboxOptions {
  /** What the sandbox blocks is noted under it. */
  toolUseId?: string;
  signal?: AbortSignal;
  /** The agent wrote the command: on Windows it writes for PowerShell. */
  isByAgent?: boolean;
  /** It runs on while the student works with git, so it may write to no `.git` that the project has. */
  isInBackground?: boolean;
  /** Beside the environment that every command inherits. */
  env?: Readonly<Record<string, string>>;
}

/** What lies there is run by each new terminal of the student's, or for each of its prompts. */
const SHELL_CACHES = [
  ...['antidote', 'gitstatus', 'oh-my-posh', 'oh-my-zsh', 'prezto', 'zsh'].map((name) => `~/.cache/${name}`),
  '~/Library/Caches/antidote',
];

/** The sandbox of each project folder, from the moment it has started or failed to. */
const sandboxStatuses = new Map<string, SandboxStatus>();

/**
 * Gives the sandbox of a project folder. To be started with the folder's host: until it stands, no command is
 * approved by itself.
 */
export async function startShellSandbox(options: ShellSandboxOptions): Promise<SandboxSession> {
  tellGuard(); // the sandbox has programs of its own running
  const { workspaceRoot } = options;
  const courseEntries = COURSE_ENTRIES.map((name) => join(workspaceRoot, name));
  // A Mac lets commands write what they may not read.
  const extraDenyWrite = [...courseEntries, ...SHELL_CACHES, ...BROWSER_CACHES];
  const session = await acquireSandboxSession(
    buildSandboxPolicy({ ...options, extraDenyWrite, extraDenyRead: browserProfiles() }),
  );
  const before = sandboxStatuses.get(workspaceRoot);
  if (before?.active && !session.status.active) return brokenSession(session, before);
  sandboxStatuses.set(workspaceRoot, session.status);
  if (session.status.active) await settleAfterKill(workspaceRoot);
  return session;
}

/** Where commands ran confined, and cards say so, none runs without the sandbox until the app is started anew. */
function brokenSession(session: SandboxSession, status: SandboxStatus): SandboxSession {
  const wrapCommand = async () => {
    throw new Error('The sandbox of this project has stopped working. Start the app again.');
  };
  return { ...session, status, wrapCommand };
}

/** Whether the commands of this folder run confined: no, until its sandbox has started. */
export function describeShellSandbox(workspaceRoot: string): SandboxStatus {
  const started = sandboxStatuses.get(workspaceRoot);
  if (started) return started;
  const machine = checkSandboxAvailability();
  if (!machine.active) return machine;
  const detail = 'The sandbox of this folder has not started yet.';
  return { active: false, platform: machine.platform, reason: 'runtime_unavailable', detail };
}

/** Starts a command as far confined as this machine can; a signal that fires before has it fail. */
export async function startConfined(
  command: string,
  cwd: string,
  { toolUseId, signal, isByAgent = false, isInBackground = false, env, ...options }: ConfinedCommandOptions,
): Promise<{ child: RunningCommand; annotateFailure(stderr: string): string }> {
  const session = await startShellSandbox(options);
  const commandId = toolUseId || command;
  const git = session.status.active ? await watchGit(options.workspaceRoot, isInBackground) : undefined;

  async function startWrapped(): Promise<RunningCommand> {
    const denyWrite = git?.closedPaths.map((path) => join(options.workspaceRoot, path)) ?? [];
    const line = await session.wrapCommand(command, { commandId, denyWrite });
    if (signal?.aborted) {
      session.commandEnded();
      throw new Error('The turn was cancelled before the command started.');
    }
    const place = { cwd, env: { ...scrubEnv(process.env), ...env } };
    return isByAgent && process.platform === 'win32'
      ? startProgram(powerShellPath(), powerShellArgs(line), place)
      : startCommand(line, place);
  }

  try {
    const child = await startWrapped();
    const ended = child.ended.then(async (exitCode) => {
      session.commandEnded();
      await git?.settle();
      return exitCode;
    });
    return {
      child: { ...child, ended },
      annotateFailure: (stderr) => session.annotateFailure(commandId, stderr),
    };
  } catch (error) {
    await git?.settle();
    throw error;
  }
}

/**
 * The same for a program that checks the project, in the project's folder and without the network. Node reads nothing
 * else of the home folder; where there is no sandbox, it keeps its scripts to the project. Inside one, a shell tells by
 * its exit code of a signal or a missing program.
 */
export async function startConfinedProgram(
  command: readonly [program: string, ...args: string[]],
  options: ShellSandboxOptions,
): Promise<RunningCommand> {
  const { workspaceRoot } = options;
  const [program, ...args] = command;
  const isNode = program === process.execPath;
  const env = isNode ? { NODE_OPTIONS: '' } : {}; // they may name a script that lies elsewhere
  const { status } = await startShellSandbox(options);
  if (status.active) {
    const limits = {
      allowedDomains: [],
      ...(isNode && { onlyOfHome: withLibraries(program) }),
    };
    const line = command.map(quote).join(' ');
    return (await startConfined(line, workspaceRoot, { ...options, ...limits, env })).child;
  }
  const place = { cwd: workspaceRoot, env: { ...scrubEnv(process.env), ...env } };
  if (program === 'npx') return startCommand(command.join(' '), place); // on Windows, only a shell can start it
  if (!isNode) return startProgram(program, args, place);
  return startProgram(program, [...nodeLimits(await realpath(workspaceRoot)), ...args], place);
}

/** What a program needs that a version manager, say, keeps in the home folder. */
export function withLibraries(program: string): string[] {
  return [program, join(dirname(program), '../lib')];
}

/** Lets a script reach the files of one folder, and start nothing. */
function nodeLimits(folder: string): string[] {
  const files = join(folder, '*');
  return [
    process.allowedNodeEnvironmentFlags.has('--permission') ? '--permission' : '--experimental-permission',
    '--disable-warning=ExperimentalWarning',
    `--allow-fs-read=${files}`,
    `--allow-fs-write=${files}`,
  ];
}

/** Ends a command, and all that it started, when nobody waits for it any more. */
export function endWith(signal: AbortSignal | undefined, command: RunningCommand): void {
  if (signal?.aborted) command.stop();
  signal?.addEventListener('abort', command.stop);
  command.ended.then(() => signal?.removeEventListener('abort', command.stop));
}
