import { mkdir, mkdtemp, realpath, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { findTrustedProgram, followLinks } from '@zolt/sandbox/package-caches';
import { quote } from '@zolt/sandbox/quote';
import { getRunFolder } from '@zolt/sandbox/run-folder';
import { projectFiles } from '../project/project-files';
import { assertRealPathInside, isHiddenFromAgent } from './portable/workspace-policy';
import { type RunningCommand, type StartOptions, startCommand, startProgram } from './shell/command-process';
import { type ShellSandboxOptions, startShellSandbox, withLibraries } from './shell/shell-sandbox';

/**
 * Runs git commands on a project. Hides files that the agent may not read, and ignores the project's git configuration
 * except for `CHECKOUT_SETTINGS`.
 */
export interface GitView {
  /** Rejects with git's error output, or with the reason why git was stopped. */
  run(args: readonly string[], maxChars: number): Promise<GitOutput>;
  close(): Promise<void>;
}

export interface GitOutput {
  /** The first `maxChars` characters of the output. */
  text: string;
  /** Length of the whole output, even if `text` is cut. */
  length: number;
}

const GIT_TIMEOUT_MS = 30_000;
const MAX_CONFIG_BYTES = 1024 * 1024;
const MAX_INDEX_BYTES = 256 * 1024 * 1024;
const NO_MATCH = 1;

/** Settings for line endings, file modes and so on. Without them, git on some systems reports every file as changed. */
const CHECKOUT_SETTINGS =
  '^(core\\.(autocrlf|eol|filemode|ignorecase|precomposeunicode|symlinks)|extensions\\.objectformat)$';

/**
 * Paths that lead outside the project or into a `.git` folder. A manipulated index may contain them, and git would then
 * show those files.
 */
const UNSAFE_PATH = /(^|[/\\])(\.{0,2}|\.git)([/\\]|$)|^[a-z]:/i;

/**
 * Creates a temporary repository that uses the project's objects and a copy of its index, and runs git there. The
 * project's own repository would be unsafe: its configuration can make git start programs or read other folders, and
 * could change right after a check.
 */
export async function openGitView(options: ShellSandboxOptions, signal?: AbortSignal): Promise<GitView> {
  const root = await realpath(options.workspaceRoot); // in the sandbox, only the real path is sure to exist
  if (!(await stat(join(root, '.git'))).isDirectory()) throw new Error("'.git' names a repository elsewhere");
  const objects = join(root, '.git', 'objects');
  const checked = await assertRealPathInside(root, objects);
  if (!checked.ok) throw new Error(checked.reason);

  const tempRepo = await mkdtemp(join(getRunFolder().path, 'git-')); // commands cannot write to this folder
  const close = () => rm(tempRepo, { recursive: true, force: true });
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'));
  const userEnvironment = { ...Object.fromEntries(inherited), GIT_DIR: tempRepo };
  const environment = {
    ...userEnvironment,
    HOME: tempRepo,
    XDG_CONFIG_HOME: tempRepo,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_WORK_TREE: root,
    GIT_OBJECT_DIRECTORY: objects,
    GIT_ALLOW_PROTOCOL: 'none', // git must not fetch missing objects from a URL that the project names
  };
  const view: GitView = {
    async run(args, maxChars) {
      const git = await startConfinedGit(['-C', root, ...args], { cwd: tempRepo, env: environment }, options);
      return readGit(git, maxChars, signal);
    },
    close,
  };
  /** Runs git outside the sandbox. Only for commands that do not read the project's files. */
  const readUnconfined = async (args: readonly string[], env: StartOptions['env'], accepted?: number[]) =>
    (await readGit(startProgram('git', args, { cwd: tempRepo, env }), MAX_INDEX_BYTES, signal, accepted))
      .text;

  /** Removes the paths from the copied index. The project's own index stays as it is. */
  async function removeFromIndex(paths: readonly string[]): Promise<void> {
    if (paths.length === 0) return;
    const list = join(tempRepo, 'denied-paths');
    await writeFile(list, paths.join('\0'));
    const named = [`--pathspec-from-file=${list}`, '--pathspec-file-nul'];
    await view.run(['--literal-pathspecs', 'rm', '--cached', '--force', '--quiet', ...named], 0);
  }

  const readSettings = (...source: string[]) => {
    const args = ['config', '--null', ...source, '--get-regexp', CHECKOUT_SETTINGS];
    return readUnconfined(args, userEnvironment, [0, NO_MATCH]);
  };

  try {
    await mkdir(join(tempRepo, 'refs'));
    await writeFile(join(tempRepo, 'HEAD'), 'ref: refs/heads/main\n');
    await copyFromProject(root, 'config', join(tempRepo, 'project-config'), MAX_CONFIG_BYTES);
    await copyFromProject(root, 'index', join(tempRepo, 'index'), MAX_INDEX_BYTES);
    const project = ['--file', join(tempRepo, 'project-config'), '--no-includes'];
    const settings = (await readSettings()) + (await readSettings(...project));
    await writeFile(join(tempRepo, 'config'), configOf(settings));

    const index = await readUnconfined(['ls-files', '-z'], environment);
    const paths = index.split('\0').filter((path) => path !== '');
    const unsafe = paths.find((path) => UNSAFE_PATH.test(path));
    if (unsafe !== undefined) throw new Error(`its index names '${unsafe}'`);
    await removeFromIndex(paths.filter(isHiddenFromAgent));
    return view;
  } catch (error) {
    await close();
    throw error;
  }
}

/**
 * Copies a file from the project's `.git` folder. Does nothing if the file is missing: a new repository has no index
 * yet.
 */
async function copyFromProject(root: string, name: string, copy: string, maxBytes: number): Promise<void> {
  const original = join(root, '.git', name);
  const status = await stat(original).catch(() => undefined);
  if (!status) return;
  await writeFile(copy, await projectFiles(root, () => false).read(original, maxBytes));
  // Git trusts a file's modification time only if it is older than the index. With a newer index, git could miss a
  // recent change, so the copy gets an older time.
  await utimes(copy, status.atime, Math.floor(status.mtimeMs / 1000) - 1);
}

/**
 * Converts the output of `git config --null` to the text of a config file. If a setting appears twice, git uses the
 * last value.
 */
function configOf(settings: string): string {
  const lines = settings.split('\0').flatMap((setting) => {
    const [, section, name, value = 'true'] = /^(\w+)\.(\w+)(?:\n(\w+))?$/.exec(setting) ?? [];
    return section ? [`[${section}]\n\t${name} = ${value}`] : [];
  });
  // Without `quotePath = false`, git prints Korean file names as octal codes.
  return ['[core]\n\trepositoryformatversion = 1\n\tquotePath = false', ...lines, ''].join('\n');
}

/**
 * Starts git in the sandbox if there is one, with no access to the network or the home folder. Without these limits, a
 * program in the project could make git show private files by replacing a folder with a link.
 */
async function startConfinedGit(
  args: readonly string[],
  startOptions: StartOptions,
  options: ShellSandboxOptions,
): Promise<RunningCommand> {
  const program = followLinks(findTrustedProgram('git'));
  const limits = {
    allowedDomains: [],
    onlyOfHome: withLibraries(program),
    extraAllowWrite: [getRunFolder().path],
  };
  const { status, wrapCommand, commandEnded } = await startShellSandbox({ ...options, ...limits });
  // The working directory must not be the project: Windows would first look for `git.exe` there.
  if (!status.active) return startProgram('git', args, startOptions);
  const git = startCommand(await wrapCommand([program, ...args].map(quote).join(' ')), startOptions);
  git.ended.then(commandEnded);
  return git;
}

async function readGit(
  git: RunningCommand,
  maxChars: number,
  signal: AbortSignal | undefined,
  accepted = [0],
): Promise<GitOutput> {
  const output = { stdout: { text: '', length: 0 }, stderr: { text: '', length: 0 } };
  git.onOutput((stream, piece) => {
    const printed = output[stream];
    printed.length += piece.length;
    printed.text += piece.slice(0, Math.max(0, maxChars - printed.text.length));
  });
  let problem = '';
  const stop = (reason: string) => () => {
    problem = reason;
    git.stop();
  };
  const onAbort = stop('the turn was cancelled');
  const timer = setTimeout(stop('git took too long'), GIT_TIMEOUT_MS);
  signal?.addEventListener('abort', onAbort);
  if (signal?.aborted) onAbort();
  const exitCode = await git.ended;
  clearTimeout(timer);
  signal?.removeEventListener('abort', onAbort);
  if (exitCode !== null && accepted.includes(exitCode)) return output.stdout;
  throw new Error(problem || output.stderr.text.trim() || 'git could not be started');
}
