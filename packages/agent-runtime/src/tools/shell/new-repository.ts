import { type Dirent, lstatSync, readdirSync, unlinkSync } from 'node:fs';
import { join, sep } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { type HeldFolder, holdFolder } from '@zolt/runner-core/platform/folder-files';
import { decodeText, projectFiles } from '../../project/project-files';

/**
 * Stands while commands run, and names the repositories that were there before: commands can make new ones, with hooks
 * and settings that start programs, and the student's own git would start them unconfined.
 */
const MARK = join('.zolt', 'repositories');
const MAX_FILE_BYTES = 1024 * 1024;

/** What git itself writes into a new repository, and where its branches come from. */
const HARMLESS_SETTINGS = [
  /^core\.(autocrlf|bare|eol|filemode|ignorecase|logallrefupdates|precomposeunicode|repositoryformatversion|symlinks)=\w+$/i,
  /^extensions\.(objectformat|refstorage)=\w+$/i,
  /^user\.(name|email)=/i,
  /^remote\.url=(https?:\/\/|ssh:\/\/|[\w.-]+@[\w.-]+:)/i, // a repository on this computer has hooks of its own
  /^remote\.fetch=/i,
  /^branch\.(remote=origin|merge=refs\/.*)$/i,
];

/** Deeper than anybody looks for one by hand, or an editor by itself. */
const MAX_DEPTH = 3;

/** By project, the commands that run there, and the repositories from before the first of them. */
const watched = new Map<string, { commands: number; known: ReadonlySet<string> }>();

/** The folders with a repository of their own, relative to the project; the project itself is "". */
export function findRepositories(root: string, place = '', depth = 0): string[] {
  let entries: Dirent[];
  try {
    entries = readdirSync(join(root, place), { withFileTypes: true });
  } catch {
    return []; // missing, or nobody can work there either
  }
  const own = entries.some(({ name }) => name === '.git') ? [place] : [];
  if (depth === MAX_DEPTH) return own;
  const folders = entries.filter(
    (entry) => entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'node_modules',
  );
  return [...own, ...folders.flatMap(({ name }) => findRepositories(root, join(place, name), depth + 1))];
}

/** To be called before a command starts; the answer, after its end. */
export async function watchForRepository(root: string): Promise<() => Promise<void>> {
  const watch = watched.get(root) ?? { commands: 0, known: new Set(findRepositories(root)) };
  watched.set(root, watch);
  watch.commands += 1;
  // It is only for an app that is killed; a folder that cannot be written gets no repository either.
  await projectFiles(root, () => false)
    .replace(join(root, MARK), JSON.stringify([...watch.known]))
    .catch(() => undefined);
  return () => {
    watch.commands -= 1;
    if (watch.commands === 0) watched.delete(root);
    return disarmNewRepositories(root, watch.known);
  };
}

/** For what a command has made before the app was killed. */
export async function disarmLeftRepository(root: string): Promise<void> {
  if (watched.has(root) || !isThere(join(root, MARK))) return;
  const known = await projectFiles(root, () => false)
    .read(join(root, MARK), MAX_FILE_BYTES)
    .then((bytes): string[] => JSON.parse(decodeText(bytes)))
    .catch(() => []); // then the student sets their own ones up again
  await disarmNewRepositories(root, new Set(known));
}

async function disarmNewRepositories(root: string, known: ReadonlySet<string>): Promise<void> {
  const tell = (error: unknown) =>
    console.error(`[ZOLT] a new repository may keep its hooks and settings: ${errorMessageOf(error)}`);
  for (const place of findRepositories(root)) if (!known.has(place)) await disarm(root, place).catch(tell);
  const isMarked = isThere(join(root, MARK));
  if (isMarked && !watched.has(root)) {
    await projectFiles(root, () => false)
      .remove(join(root, MARK))
      .catch(tell);
  }
}

async function disarm(root: string, place: string): Promise<void> {
  insidePlace(holdFolder(root), place.split(sep).filter(Boolean), (folder) => {
    if (isFolderIn(folder, '.git')) inside(folder.enter('.git'), removeHooks);
    else removeFile(folder, '.git'); // it leads to a repository elsewhere
  });
  const repository = join(root, place, '.git');
  if (!isThere(repository)) return;
  const files = projectFiles(root, () => false);
  const config = join(repository, 'config');
  const settings = await files.read(config, MAX_FILE_BYTES).then(decodeText, () => '');
  if (isThere(config)) await files.remove(config);
  await files.replace(config, keepHarmlessSettings(settings));
}

/** Step by step: a program that still runs can put a link in the place of a folder. */
function insidePlace(
  folder: HeldFolder,
  [name, ...names]: readonly string[],
  work: (folder: HeldFolder) => void,
): void {
  inside(folder, () => {
    if (name === undefined) work(folder);
    else insidePlace(folder.enter(name), names, work);
  });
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
