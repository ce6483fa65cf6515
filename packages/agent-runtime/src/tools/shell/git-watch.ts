import { randomUUID } from 'node:crypto';
import { lstatSync, readdirSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { type HeldFolder, holdFolder } from '@zolt/runner-core/platform/folder-files';
import { isPattern } from '@zolt/sandbox/runtime-adapter';
import { decodeText, projectFiles } from '../../project/project-files';
import { shouldSkipDirectory } from '../portable/workspace-policy';
import {
  findGitSettings,
  type GitSetting,
  gitFolderOf,
  isThere,
  joined,
  LONG_PATH_BYTES,
  leadsBackInside,
  openToUs,
  type Path,
} from './git-settings';
import { keepHarmlessSettings } from './harmless-git-config';

/** Stands while a command runs: it can make repositories, whose programs the student's own git would start unconfined. */
export interface GitWatch {
  /** What git obeyed before, by its path in the project: the command may not write there. */
  closedPaths: readonly string[];
  /** To be called after the end of the command. What git obeys only since then goes on under another name. */
  settle(): Promise<void>;
}

/** By its path in the project, where it leads if it is a link. */
type Known = ReadonlyMap<string, string>;

/** Stands in ".zolt" while commands run, and tells what was there before them, should the app be killed. */
const MARK = 'repositories';
const MAX_FILE_BYTES = 1024 * 1024;
const NOTHING = new Uint8Array();
/** In letters of up to three bytes: a link's name may be as long as the system allows, and what follows it is added. */
const MAX_KEPT_NAME = 60;

interface Watch {
  /** How many run. */
  commands: number;
  /** What was there before the first of them. */
  known: Promise<Known>;
  /** How many of them are not in the background. */
  awaited: number;
  /**
   * The known places that those may change. Once one has deleted them, the sandbox has no hold of what the others put
   * there, so they are looked at to the end.
   */
  open: Set<string>;
  /** What stood in the other known settings files before the first of those. */
  texts: ReadonlyMap<string, string>;
}

/** By project. */
const watched = new Map<string, Watch>();
/** What git obeys only since a command, until the app ends. */
const madeMeanwhile = new Set<string>();
/** In the name of what was set aside last. */
let lastTime = 0;

/** To be called before a command starts. One in the background may write to no `.git` at all. */
export async function watchGit(
  root: string,
  isInBackground = false,
  findKnown = noteKnown,
): Promise<GitWatch> {
  const watch = watched.get(root) ?? {
    commands: 0,
    known: findKnown(root),
    awaited: 0,
    open: new Set(),
    texts: new Map(),
  };
  watched.set(root, watch);
  watch.commands += 1;
  const known = await watch.known;
  const places = [...known.keys()];
  if (!isInBackground && watch.awaited++ === 0) {
    for (const place of places.filter((place) => mayChange(root, place))) watch.open.add(place);
    // The sandbox loses hold of a file as soon as the student's own git puts a new one in its place.
    const isConfig = (place: string) => basename(place) === 'config' && known.get(place) === '';
    const configs = places.filter((place) => isConfig(place) && !watch.open.has(place));
    watch.texts = new Map(configs.map((place) => [place, decodeText(readNow(root, join(root, place)))]));
  }
  const { open } = watch;
  const texts: Watch['texts'] = isInBackground ? new Map() : watch.texts;
  const isClosed = (place: string) => !open.has(place) && !isOfSubmodule(place);
  return {
    closedPaths: isInBackground ? places.map(gitFolderOf) : places.filter(isClosed),
    async settle() {
      for (const setting of await findGitSettings(root)) {
        const { name, place, target } = setting;
        const text = texts.get(place);
        if (known.get(place) === target && text === undefined && !open.has(place)) continue;
        if (!known.has(place)) madeMeanwhile.add(join(root, place));
        orTell(() =>
          insidePlace(holdFolder(root), stepsTo(root, setting), (folder) => {
            const path = joined(folder.pathOf(''), name);
            if (!isHarmless(root, place, path, text)) setAside(root, folder, name, text);
          }),
        );
      }
      if (!isInBackground) watch.awaited -= 1;
      watch.commands -= 1;
      if (watch.commands > 0) return;
      watched.delete(root);
      if (isThere(join(root, '.zolt', MARK))) {
        orTell(() => insidePlace(holdFolder(root), ['.zolt'], (folder) => rmSync(folder.pathOf(MARK))));
      }
    },
  };
}

/** For what a command has made before the app was killed. */
export async function settleAfterKill(root: string): Promise<void> {
  if (watched.has(root) || !isThere(join(root, '.zolt', MARK))) return;
  await (await watchGit(root, false, readMark)).settle();
}

async function noteKnown(root: string): Promise<Known> {
  const found = (await findGitSettings(root)).map(({ place, target }) => [place, target] as const);
  // What the sandbox can't protect may be a command's work each time.
  const isTooLong = (place: string) => Buffer.byteLength(join(root, place)) > LONG_PATH_BYTES;
  const known = found.filter(
    ([place]) => !isPattern(place) && !place.includes('\uFFFD') && !isTooLong(place),
  );
  const mark = JSON.stringify(known.filter(([place]) => !isOfSubmodule(place) && !mayChange(root, place)));
  // It is only for an app that is killed; a folder that cannot be written gets no repository either.
  await projectFiles(root, () => false)
    .replace(join(root, '.zolt', MARK), mark)
    .catch(() => undefined);
  return new Map(known);
}

function readMark(root: string): Promise<Known> {
  return projectFiles(root, () => false)
    .read(join(root, '.zolt', MARK), MAX_FILE_BYTES)
    .then((bytes) => new Map<string, string>(JSON.parse(decodeText(bytes))))
    .catch(() => new Map()); // then the student finds their own ones under the other names
}

/**
 * Whether a look after the command is enough. No command can move or delete a folder in which something is closed to it,
 * so what an earlier one has cloned stays open, and so does what lies in a folder that each build empties. The student's
 * other repositories don't: they may be at work there.
 */
function mayChange(root: string, place: string): boolean {
  if (!isThere(join(root, place))) return true; // the sandbox can't keep a command from making it anew
  const gitFolder = gitFolderOf(place);
  if (gitFolder === '.git' && !place.startsWith('.git/worktrees/')) return false;
  const isRebuilt = dirname(gitFolder).split('/').some(shouldSkipDirectory);
  if (!isRebuilt && !madeMeanwhile.has(join(root, place))) return false;
  try {
    return isHarmless(root, place);
  } catch {
    return true; // it is out of reach for the sandbox too
  }
}

/** `git submodule update` writes its settings anew each time, though they say the same. */
function isOfSubmodule(place: string): boolean {
  const gitFolder = gitFolderOf(place);
  return place.endsWith('/config') && place !== gitFolder && place !== `${gitFolder}/config`;
}

/** Whether it starts no program, or none that it did not start before. */
function isHarmless(root: string, place: string, path: Path = join(root, place), before?: string): boolean {
  const status = lstatSync(path);
  const name = basename(String(path));
  if (status.isDirectory()) {
    const isSample = (file: string) => name === 'hooks' && file.endsWith('.sample'); // git never starts it
    return readdirSync(openToUs(path)).every(isSample);
  }
  // Under a second name, somebody could change the file later.
  if (!status.isFile() || status.nlink > 1) return false;
  const settings = decodeText(readNow(root, path));
  if (name !== 'config') return leadsBackInside(realpathSync.native(root), place, settings);
  const isRead = settings !== '' || status.size === 0;
  return isRead && keepHarmlessSettings(settings, before) === settings;
}

function setAside(root: string, folder: HeldFolder, name: Path, before?: string): void {
  openToUs(folder.pathOf('.'));
  const path = joined(folder.pathOf(''), name);
  const status = lstatSync(path);
  const isConfig = basename(String(path)) === 'config' && status.isFile();
  const settings = isConfig ? readNow(root, path) : NOTHING;
  const mark = status.isSymbolicLink() ? '~' : ''; // no branch may have it in its name, and so be written through the link
  const shortened = joined(folder.pathOf(''), name.slice(0, MAX_KEPT_NAME), mark);
  const asideAt = (time: number) => joined(shortened, `.off-${time}`);
  lastTime = Math.max(Date.now(), lastTime + 1);
  while (isThere(asideAt(lastTime))) lastTime += 1; // the command could guess the name and take it
  const aside = asideAt(lastTime);
  if (settings.length === 0) {
    renameSync(path, aside);
    return;
  }
  // The student's git may write just now: had it no settings for a moment, it would lose them all.
  const fresh = folder.pathOf(`config.${randomUUID()}`);
  try {
    writeFileSync(aside, settings, { flag: 'wx' });
    writeFileSync(fresh, keepHarmlessSettings(decodeText(settings), before), { flag: 'wx' });
    renameSync(fresh, path);
  } catch {
    renameSync(path, aside); // a command may have filled the disk: then git does without
    rmSync(fresh, { force: true });
  }
}

function readNow(root: string, path: Path): Uint8Array {
  try {
    return projectFiles(root, () => false).readNow(String(path), MAX_FILE_BYTES);
  } catch {
    return NOTHING; // git does without
  }
}

/** A program that still runs may get in the way. */
function orTell(work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`[ZOLT] git may obey what a command has left: ${errorMessageOf(error)}`);
  }
}

/** The names of the folders that lead there, as bytes: one may be no valid text. */
function stepsTo(root: string, { folder }: GitSetting): Buffer[] {
  const way = Buffer.from(folder).subarray(Buffer.byteLength(root) + 1);
  const names = way.toString('latin1').split('/').filter(Boolean);
  return names.map((name) => Buffer.from(name, 'latin1'));
}

/** Step by step: a program that still runs can put a link in the place of a folder. */
function insidePlace(root: HeldFolder, names: readonly Path[], work: (folder: HeldFolder) => void): void {
  let folder = root;
  try {
    for (const name of names) {
      const outer = folder; // a way of a thousand folders would be too many to hold at once
      folder = outer.enter(name);
      outer.release();
    }
    work(folder);
  } finally {
    folder.release();
  }
}
