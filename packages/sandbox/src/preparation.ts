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

/** Whether commands run confined; if not, `detail` says why in a sentence for people. */
export type SandboxStatus =
  | { active: true; platform: string }
  | { active: false; platform: string; reason: SandboxInactiveReason; detail: string };

/** What is asked of the machine. */
export interface MachineDeps {
  platform: string;
  env: Readonly<Record<string, string | undefined>>;
  hasCommand(name: string): boolean;
  pathExists(path: string): boolean;
  /** The runtime's own executable for Windows; undefined when its folder cannot be found. */
  srtWinPath: string | undefined;
}

/** Looks at the machine only; the sandbox runtime is not loaded. */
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

/** An executable must be a real file, so a path into the packed app leads to its unpacked copy. */
export function defaultSrtWinPath(): string | undefined {
  let programs: string;
  try {
    programs = runtimePrograms();
  } catch {
    return undefined; // not installed beside this build
  }
  const architecture = process.arch === 'arm64' ? 'arm64' : 'x64';
  return join(programs, 'srt-win', architecture, 'srt-win.exe').replace(
    `app.asar${sep}`,
    `app.asar.unpacked${sep}`,
  );
}

/** The folder of the programs that come with the sandbox runtime. */
export function runtimePrograms(): string {
  const entry = createRequire(import.meta.url).resolve('@anthropic-ai/sandbox-runtime');
  return join(dirname(dirname(entry)), 'vendor');
}

/**
 * A folder that does not exist cannot be protected, and the app could not make it while a command runs. Git has to
 * leave ".zolt" alone: it holds the project's key, and no command can put it back.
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
      // The project may be read-only; commands can then write there as little as we can.
    }
  }
  const ignoreFile = joinWorkspacePath(workspaceRoot, '.zolt/.gitignore');
  try {
    // A power cut or a full disk may have left an empty one.
    if (!lstatSync(ignoreFile, { throwIfNoEntry: false })?.size) writeFileSync(ignoreFile, '*\n');
  } catch {
    // As above.
  }
}

export function isFolder(path: string | Buffer): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false; // missing or out of reach
  }
}

function isOnSearchPath(name: string, searchPath = '', pathExists: (path: string) => boolean): boolean {
  return searchPath.split(':').some((folder) => folder !== '' && pathExists(`${folder}/${name}`));
}
