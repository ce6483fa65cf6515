import { existsSync, lstatSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join, sep } from 'node:path';
import { joinWorkspacePath, type SandboxPolicy } from './policy';

export type SandboxInactiveReason =
  | 'disabled_by_env'
  | 'missing_dependency'
  | 'needs_setup'
  | 'unsupported_platform'
  | 'runtime_unavailable'
  | 'initialization_failed';

/** Whether commands run in the sandbox. If not, `detail` explains why. */
export type SandboxStatus =
  | { active: true; platform: string }
  | { active: false; platform: string; reason: SandboxInactiveReason; detail: string };

/** What `checkSandboxAvailability` needs to know about the computer. */
export interface MachineDeps {
  platform: string;
  env: Readonly<Record<string, string | undefined>>;
  hasCommand(name: string): boolean;
  pathExists(path: string): boolean;
  /** Path of the runtime's executable for Windows. Undefined if the runtime is not installed. */
  srtWinPath: string | undefined;
}

/** Checks whether this computer has what the sandbox needs, without loading the sandbox runtime. */
export function checkSandboxAvailability(deps: Partial<MachineDeps> = {}): SandboxStatus {
  const { platform = process.platform, env = process.env, pathExists = existsSync } = deps;
  const inactive = (reason: SandboxInactiveReason, detail: string): SandboxStatus => ({
    active: false,
    platform,
    reason,
    detail,
  });

  if (env.ZOLT_SANDBOX === '0') return inactive('disabled_by_env', 'ZOLT_SANDBOX=0 is set.');
  if (platform === 'darwin') {
    if (!pathExists('/usr/bin/sandbox-exec')) {
      return inactive('missing_dependency', '/usr/bin/sandbox-exec is missing.');
    }
  } else if (platform === 'linux') {
    const hasCommand = deps.hasCommand ?? ((name) => isOnSearchPath(name, env.PATH, pathExists));
    const missing = ['bwrap', 'socat'].filter((name) => !hasCommand(name));
    if (missing.length > 0) {
      return inactive('missing_dependency', `Install ${missing.join(' and ')} to enable the sandbox.`);
    }
  } else if (platform === 'win32') {
    if (env.ZOLT_WINDOWS_SANDBOX !== '1') {
      return inactive('needs_setup', 'Windows sandboxing needs a one-time setup by an administrator.');
    }
    const srtWinPath = 'srtWinPath' in deps ? deps.srtWinPath : defaultSrtWinPath();
    if (srtWinPath === undefined || !pathExists(srtWinPath)) {
      return inactive('missing_dependency', 'srt-win.exe is missing from this build.');
    }
  } else {
    return inactive('unsupported_platform', 'Shell sandboxing is not available on this platform yet.');
  }
  return { active: true, platform };
}

/** Returns a path outside the `app.asar` archive, because the system cannot run a program inside an archive. */
export function defaultSrtWinPath(): string | undefined {
  let programs: string;
  try {
    programs = runtimeProgramsDir();
  } catch {
    return undefined; // the runtime is not installed
  }
  const architecture = process.arch === 'arm64' ? 'arm64' : 'x64';
  return join(programs, 'srt-win', architecture, 'srt-win.exe').replace(
    `app.asar${sep}`,
    `app.asar.unpacked${sep}`,
  );
}

/** Returns the folder of the programs that ship with the sandbox runtime. */
export function runtimeProgramsDir(): string {
  const entry = createRequire(import.meta.url).resolve('@anthropic-ai/sandbox-runtime');
  return join(dirname(dirname(entry)), 'vendor');
}

/**
 * Creates the folders that commands must not change. The sandbox cannot protect missing folders, and the app could not
 * create them while a command runs.
 */
export function ensureProtectedPathsExist({ workspaceRoot }: SandboxPolicy): void {
  if (!isFolder(workspaceRoot)) return;
  const wanted = [joinWorkspacePath(workspaceRoot, '.zolt')];
  if (isFolder(joinWorkspacePath(workspaceRoot, '.git'))) {
    wanted.push(joinWorkspacePath(workspaceRoot, '.git/hooks'));
  }
  for (const folder of wanted) {
    try {
      mkdirSync(folder, { recursive: true });
    } catch {
      // If the project is read-only, commands cannot write there either.
    }
  }
  // Git must ignore the project's key in `.zolt`. If the key were committed, commands such as `git stash` could fail,
  // because they cannot write to `.zolt`.
  const ignoreFile = joinWorkspacePath(workspaceRoot, '.zolt/.gitignore');
  try {
    // The file may be empty after a power cut or on a full disk.
    if (!lstatSync(ignoreFile, { throwIfNoEntry: false })?.size) writeFileSync(ignoreFile, '*\n');
  } catch {
    // The project may be read-only.
  }
}

export function isFolder(path: string | Buffer): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false; // missing or not accessible
  }
}

function isOnSearchPath(name: string, searchPath = '', pathExists: (path: string) => boolean): boolean {
  return searchPath.split(':').some((folder) => folder !== '' && pathExists(`${folder}/${name}`));
}
