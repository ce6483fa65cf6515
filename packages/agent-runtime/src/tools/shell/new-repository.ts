import { lstatSync, readdirSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { type HeldFolder, holdFolder } from '@zolt/runner-core/platform/folder-files';
import { decodeText, projectFiles } from '../../project/project-files';

/**
 * Stands while commands run that began without a repository: they can make one, with hooks and settings that start
 * programs, and the student's own git would start them unconfined.
 */
const MARK = join('.zolt', 'no-repository');
const MAX_CONFIG_BYTES = 1024 * 1024;

/** What git itself writes into a new repository, and where its branches come from. */
const HARMLESS_SETTINGS = [
  /^core\.(autocrlf|bare|eol|filemode|ignorecase|logallrefupdates|precomposeunicode|repositoryformatversion|symlinks)=\w+$/i,
  /^extensions\.(objectformat|refstorage)=\w+$/i,
  /^user\.(name|email)=/i,
  /^remote\.url=(https?:\/\/|ssh:\/\/|[\w.-]+@[\w.-]+:)/i, // a repository on this computer has hooks of its own
  /^remote\.fetch=/i,
  /^branch\.(remote=origin|merge=refs\/.*)$/i,
];

/** The commands that began without a repository and still run, by their project. */
const unwatched = new Map<string, number>();

/** To be called before a command starts; the answer, after its end. */
export async function watchForRepository(root: string): Promise<() => Promise<void>> {
  if (isThere(join(root, '.git'))) return async () => {};
  unwatched.set(root, (unwatched.get(root) ?? 0) + 1);
  // It is only for an app that is killed; a folder that cannot be written gets no repository either.
  await projectFiles(root, () => false)
    .replace(join(root, MARK), '')
    .catch(() => undefined);
  return () => {
    unwatched.set(root, (unwatched.get(root) ?? 0) - 1);
    return disarmNewRepository(root);
  };
}

/** For what a command has made before the app was killed. */
export async function disarmLeftRepository(root: string): Promise<void> {
  if (!unwatched.get(root) && isThere(join(root, MARK))) await disarmNewRepository(root);
}

async function disarmNewRepository(root: string): Promise<void> {
  try {
    if (isThere(join(root, '.git'))) await disarm(root);
    const isMarked = isThere(join(root, MARK));
    if (isMarked && !unwatched.get(root)) await projectFiles(root, () => false).remove(join(root, MARK));
  } catch (error) {
    console.error(`[ZOLT] a new repository may keep its hooks and settings: ${errorMessageOf(error)}`);
  }
}

async function disarm(root: string): Promise<void> {
  inside(holdFolder(root), (project) => {
    if (isFolderIn(project, '.git')) inside(project.enter('.git'), removeHooks);
    else removeFile(project, '.git'); // it leads to a repository elsewhere
  });
  if (!isThere(join(root, '.git'))) return;
  const files = projectFiles(root, () => false);
  const config = join(root, '.git', 'config');
  const settings = await files.read(config, MAX_CONFIG_BYTES).then(decodeText, () => '');
  if (isThere(config)) await files.remove(config);
  await files.replace(config, keepHarmlessSettings(settings));
}

function removeHooks(repository: HeldFolder): void {
  removeFile(repository, 'commondir'); // it leads to the hooks and settings of another one
  if (!isFolderIn(repository, 'hooks')) {
    removeFile(repository, 'hooks');
    return;
  }
  inside(repository.enter('hooks'), (hooks) => {
    const names = readdirSync(hooks.pathOf('.')).filter((name) => !isFolderIn(hooks, name));
    for (const name of names) removeFile(hooks, name);
  });
}

function inside(folder: HeldFolder, work: (folder: HeldFolder) => void): void {
  try {
    work(folder);
  } finally {
    folder.release();
  }
}

function isFolderIn(folder: HeldFolder, name: string): boolean {
  return lstatSync(folder.pathOf(name), { throwIfNoEntry: false })?.isDirectory() === true;
}

function removeFile(folder: HeldFolder, name: string): void {
  if (isThere(folder.pathOf(name))) unlinkSync(folder.pathOf(name));
}

/** Line by line, in the form that git writes: whatever has another one goes. */
export function keepHarmlessSettings(config: string): string {
  let section = '';
  const kept = config.split('\n').filter((line) => {
    const [, name, value] = /^\s*(\w+) = ([^\\"]*)$/.exec(line) ?? [];
    if (name !== undefined)
      return HARMLESS_SETTINGS.some((setting) => setting.test(`${section}.${name}=${value}`));
    if (!line.trimStart().startsWith('[')) return false;
    section = /^\[(\w+)(?: "[^\\"]+")?\]$/.exec(line)?.[1] ?? '';
    return section !== '';
  });
  return `${kept.join('\n')}\n`;
}

function isThere(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}
