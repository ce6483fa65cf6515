import { mkdir, mkdtemp, realpath, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { findOwnProgram, followLinks } from '@zolt/sandbox/package-caches';
import { quote } from '@zolt/sandbox/quote';
import { getRunFolder } from '@zolt/sandbox/run-folder';
import { projectFiles } from '../project/project-files';
import { assertRealPathInside, isHiddenFromAgent } from './portable/workspace-policy';
import { type RunningCommand, type StartOptions, startCommand, startProgram } from './shell/command-process';
import { type ShellSandboxOptions, startShellSandbox, withLibraries } from './shell/shell-sandbox';

/**
 * A project's files and index as git sees them, without those that the agent may not read, and without anything else
 * that the project may say to git.
 */
export interface GitView {
  /** Fails with what git complains about. */
  run(args: readonly string[], maxChars: number): Promise<GitOutput>;
  close(): Promise<void>;
}

export interface GitOutput {
  /** The beginning of what git printed. */
  text: string;
  /** The length of all that it printed. */
  length: number;
}

const GIT_TIMEOUT_MS = 30_000;
const MAX_CONFIG_BYTES = 1024 * 1024;
const MAX_INDEX_BYTES = 256 * 1024 * 1024;
const NO_MATCH = 1;

/** How files are checked out; without these, git would take every file for changed on some systems. */
const CHECKOUT_SETTINGS =
  '^(core\\.(autocrlf|eol|filemode|ignorecase|precomposeunicode|symlinks)|extensions\\.objectformat)$';

/** An index can name files outside the project, and git would show them. */
const UNSAFE_PATH = /(^|[/\\])(\.{0,2}|\.git)([/\\]|$)|^[a-z]:/i;

/**
 * A project's configuration can name programs for git to run and folders for it to read, and can change at any
 * moment. So git is given a repository of ours that has only the index and the objects in common with the project's.
 */
export async function openGitView(options: ShellSandboxOptions, signal?: AbortSignal): Promise<GitView> {
  const root = await realpath(options.workspaceRoot); // the sandbox may lack a link that leads there
  if (!(await stat(join(root, '.git'))).isDirectory()) throw new Error("'.git' names a repository elsewhere");
  const objects = join(root, '.git', 'objects');
  const place = await assertRealPathInside(root, objects);
  if (!place.ok) throw new Error(place.reason);

  const own = await mkdtemp(join(getRunFolder().path, 'git-')); // commands cannot write there
  const close = () => rm(own, { recursive: true, force: true });
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'));
  const userEnvironment = { ...Object.fromEntries(inherited), GIT_DIR: own };
  const environment = {
    ...userEnvironment,
    HOME: own,
    XDG_CONFIG_HOME: own,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_WORK_TREE: root,
    GIT_OBJECT_DIRECTORY: objects,
    GIT_ALLOW_PROTOCOL: 'none', // a repository may lack objects and name a way to fetch them
  };
  const view: GitView = {
    async run(args, maxChars) {
      const git = await startConfinedGit(['-C', root, ...args], { cwd: own, env: environment }, options);
      return readGit(git, maxChars, signal);
    },
    close,
  };
  /** For what asks for none of the project's files, and so needs no sandbox. */
  const readOwn = async (args: readonly string[], env: StartOptions['env'], accepted?: number[]) =>
    (await readGit(startProgram('git', args, { cwd: own, env }), MAX_INDEX_BYTES, signal, accepted)).text;

  /** Only our copy of the index lets go of them. */
  async function forget(paths: readonly string[]): Promise<void> {
    if (paths.length === 0) return;
    const list = join(own, 'denied-paths');
    await writeFile(list, paths.join('\0'));
    const named = [`--pathspec-from-file=${list}`, '--pathspec-file-nul'];
    await view.run(['--literal-pathspecs', 'rm', '--cached', '--force', '--quiet', ...named], 0);
  }

  const readSettings = (...source: string[]) => {
    const args = ['config', '--null', ...source, '--get-regexp', CHECKOUT_SETTINGS];
    return readOwn(args, userEnvironment, [0, NO_MATCH]);
  };

  try {
    await mkdir(join(own, 'refs'));
    await writeFile(join(own, 'HEAD'), 'ref: refs/heads/main\n');
    await copyFromProject(root, 'config', join(own, 'project-config'), MAX_CONFIG_BYTES);
    await copyFromProject(root, 'index', join(own, 'index'), MAX_INDEX_BYTES);
    const project = ['--file', join(own, 'project-config'), '--no-includes'];
    const settings = (await readSettings()) + (await readSettings(...project));
    await writeFile(join(own, 'config'), configOf(settings));

    const index = await readOwn(['ls-files', '-z'], environment);
    const paths = index.split('\0').filter((path) => path !== '');
    const unsafe = paths.find((path) => UNSAFE_PATH.test(path));
    if (unsafe !== undefined) throw new Error(`its index names '${unsafe}'`);
    await forget(paths.filter(isHiddenFromAgent));
    return view;
  } catch (error) {
    await close();
    throw error;
  }
}

/** A new repository has no index yet. */
async function copyFromProject(root: string, name: string, copy: string, maxBytes: number): Promise<void> {
  const original = join(root, '.git', name);
  const status = await stat(original).catch(() => undefined);
  if (!status) return;
  await writeFile(copy, await projectFiles(root, () => false).read(original, maxBytes));
  // Git looks more closely at files that changed when the index did, or later.
  await utimes(copy, status.atime, Math.floor(status.mtimeMs / 1000) - 1);
}

/** Takes "name LF value NUL" for each setting; the later of two wins. */
function configOf(settings: string): string {
  const lines = settings.split('\0').flatMap((setting) => {
    const [, section, name, value = 'true'] = /^(\w+)\.(\w+)(?:\n(\w+))?$/.exec(setting) ?? [];
    return section ? [`[${section}]\n\t${name} = ${value}`] : [];
  });
  // Git would write the bytes of a Korean name as octal numbers.
  return ['[core]\n\trepositoryformatversion = 1\n\tquotePath = false', ...lines, ''].join('\n');
}

/**
 * Without the network and the home folder, where there is a sandbox: a program that runs in the project can put a link
 * in the place of a folder that git is about to read.
 */
async function startConfinedGit(
  args: readonly string[],
  place: StartOptions,
  options: ShellSandboxOptions,
): Promise<RunningCommand> {
  const program = followLinks(findOwnProgram('git'));
  const limits = {
    allowedDomains: [],
    onlyOfHome: withLibraries(program),
    extraAllowWrite: [getRunFolder().path],
  };
  const { status, wrapCommand, commandEnded } = await startShellSandbox({ ...options, ...limits });
  // Not in the project: Windows would look for the program there first.
  if (!status.active) return startProgram('git', args, place);
  const git = startCommand(await wrapCommand([program, ...args].map(quote).join(' ')), place);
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
