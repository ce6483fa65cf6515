import { randomUUID } from 'node:crypto';
import { lstatSync, readdirSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { type HeldFolder, holdFolder } from '@zolt/runner-core/platform/folder-files';
import { isPattern } from '@zolt/sandbox/runtime-adapter';
import { decodeText, projectFiles } from '../../project/project-files';
import { shouldSkipDirectory } from '../portable/workspace-policy';
import {
  concatPath,
  findGitSettings,
  type GitSetting,
  gitFolderOf,
  grantOwnerAccess,
  isThere,
  LONG_PATH_BYTES,
  leadsToEnclosingGit,
  type Path,
} from './git-settings';
import { keepHarmlessSettings } from './harmless-git-config';

/**
 * Protects the student while a command runs. The command could add git settings that start programs outside the sandbox
 * as soon as the student uses git.
 */
export interface GitWatch {
  /**
   * Paths in the project that are read-only for the command: existing git settings, or whole `.git` folders if the
   * command runs in the background.
   */
  readOnlyPaths: readonly string[];
  /**
   * Call this after the command. Renames new and changed settings that could start programs, so that git ignores them.
   * A `config` file keeps its harmless lines.
   */
  disableNewSettings(): Promise<void>;
}

/** Git settings that existed before the commands, by path. The value is the target of a link, otherwise empty. */
type KnownSettings = ReadonlyMap<string, string>;

/**
 * File in `.zolt` that lists the known settings while commands run. If the app is killed, the list shows at the next
 * start which settings are new.
 */
const KNOWN_FILE = 'repositories';
const MAX_FILE_BYTES = 1024 * 1024;
const NOTHING = new Uint8Array();
/**
 * A disabled setting keeps only this much of its old name: file names are limited to 255 bytes, and a letter may take
 * three.
 */
const MAX_KEPT_CHARS = 60;

interface Watch {
  /** Number of running commands. */
  commands: number;
  /** Settings that existed before the first running command started. */
  known: Promise<KnownSettings>;
  foregroundCommands: number;
  /**
   * Known settings that foreground commands may change, because they are checked afterwards. They stay writable until
   * all commands have ended: the sandbox cannot protect a path after a command has deleted the file.
   */
  writable: Set<string>;
  /** Original contents of the known `config` files that are not in `writable`. */
  configTexts: ReadonlyMap<string, string>;
}

const watches = new Map<string, Watch>();
/** Absolute paths of settings that appeared while commands ran. Some may be the student's own. */
const madeDuringCommands = new Set<string>();
/**
 * Timestamp in the name of the last disabled setting. The next one gets a later timestamp, so that no name is used
 * twice.
 */
let lastDisabledTime = 0;

/** Call this before a command starts. A background command may not write to any existing `.git` folder. */
export async function watchGit(
  root: string,
  isInBackground = false,
  findKnown = saveKnown,
): Promise<GitWatch> {
  const watch = watches.get(root) ?? {
    commands: 0,
    known: findKnown(root),
    foregroundCommands: 0,
    writable: new Set(),
    configTexts: new Map(),
  };
  watches.set(root, watch);
  watch.commands += 1;
  const known = await watch.known;
  const paths = [...known.keys()];
  if (!isInBackground && watch.foregroundCommands++ === 0) {
    for (const path of paths.filter((path) => isWritable(root, path))) watch.writable.add(path);
    // The sandbox protects only the existing file. If the student's git replaces the file meanwhile, a command can
    // change the new one, so the contents are compared afterwards.
    const isConfig = (path: string) => basename(path) === 'config' && known.get(path) === '';
    const configs = paths.filter((path) => isConfig(path) && !watch.writable.has(path));
    watch.configTexts = new Map(
      configs.map((path) => [path, decodeText(readOrEmpty(root, join(root, path)))]),
    );
  }
  const { writable } = watch;
  const configTexts: Watch['configTexts'] = isInBackground ? new Map() : watch.configTexts;
  const isReadOnly = (path: string) => !writable.has(path) && !isSubmoduleConfig(path);
  return {
    readOnlyPaths: isInBackground ? paths.map(gitFolderOf) : paths.filter(isReadOnly),
    async disableNewSettings() {
      for (const setting of await findGitSettings(root)) {
        const { name, settingPath, target } = setting;
        const text = configTexts.get(settingPath);
        if (known.get(settingPath) === target && text === undefined && !writable.has(settingPath)) continue;
        if (!known.has(settingPath)) madeDuringCommands.add(join(root, settingPath));
        tryOrLog(() =>
          inFolder(holdFolder(root), folderNamesTo(root, setting), (folder) => {
            const path = concatPath(folder.pathOf(''), name);
            if (!isHarmless(root, settingPath, path, text)) disableSetting(root, folder, name, text);
          }),
        );
      }
      if (!isInBackground) watch.foregroundCommands -= 1;
      watch.commands -= 1;
      if (watch.commands > 0) return;
      watches.delete(root);
      if (isThere(join(root, '.zolt', KNOWN_FILE))) {
        tryOrLog(() => inFolder(holdFolder(root), ['.zolt'], (folder) => rmSync(folder.pathOf(KNOWN_FILE))));
      }
    },
  };
}

/** If the app was killed while commands ran, disables the settings that they had created. */
export async function disableSettingsAfterKill(root: string): Promise<void> {
  if (watches.has(root) || !isThere(join(root, '.zolt', KNOWN_FILE))) return;
  await (await watchGit(root, false, readSaved)).disableNewSettings();
}

async function saveKnown(root: string): Promise<KnownSettings> {
  const found = (await findGitSettings(root)).map(
    ({ settingPath, target }) => [settingPath, target] as const,
  );
  // Settings that the sandbox cannot protect do not count as known, because any command may change them.
  const isTooLong = (path: string) => Buffer.byteLength(join(root, path)) > LONG_PATH_BYTES;
  const known = found.filter(([path]) => !isPattern(path) && !path.includes('\uFFFD') && !isTooLong(path));
  const list = JSON.stringify(known.filter(([path]) => !isSubmoduleConfig(path) && !isWritable(root, path)));
  // Errors are ignored: the list is needed only if the app is killed. If the folder is read-only, commands cannot
  // create a repository there either.
  await projectFiles(root, () => false)
    .replace(join(root, '.zolt', KNOWN_FILE), list)
    .catch(() => undefined);
  return new Map(known);
}

function readSaved(root: string): Promise<KnownSettings> {
  return projectFiles(root, () => false)
    .read(join(root, '.zolt', KNOWN_FILE), MAX_FILE_BYTES)
    .then((bytes) => new Map<string, string>(JSON.parse(decodeText(bytes))))
    .catch(() => new Map()); // without the list, all settings count as new
}

/**
 * Whether commands may change a known setting, which is then checked afterwards. Most settings are read-only, because
 * the student may use git meanwhile. Repositories in build folders or made by earlier commands stay writable, because
 * commands could not delete a folder that contains a read-only file.
 */
function isWritable(root: string, settingPath: string): boolean {
  if (!isThere(join(root, settingPath))) return true; // the sandbox cannot protect a missing file
  const gitFolder = gitFolderOf(settingPath);
  if (gitFolder === '.git' && !settingPath.startsWith('.git/worktrees/')) return false;
  const isRebuilt = dirname(gitFolder).split('/').some(shouldSkipDirectory);
  if (!isRebuilt && !madeDuringCommands.has(join(root, settingPath))) return false;
  try {
    return isHarmless(root, settingPath);
  } catch {
    return true; // not accessible, so the sandbox cannot protect it either
  }
}

/**
 * Whether this is the `config` of a submodule. `git submodule update` always writes this file, so it must not be
 * read-only.
 */
function isSubmoduleConfig(settingPath: string): boolean {
  const gitFolder = gitFolderOf(settingPath);
  return (
    settingPath.endsWith('/config') && settingPath !== gitFolder && settingPath !== `${gitFolder}/config`
  );
}

/** Whether the setting cannot start programs. Lines that were already in `before` are accepted. */
function isHarmless(
  root: string,
  settingPath: string,
  path: Path = join(root, settingPath),
  before?: string,
): boolean {
  const status = lstatSync(path);
  const name = basename(String(path));
  if (status.isDirectory()) {
    const isSample = (file: string) => name === 'hooks' && file.endsWith('.sample'); // git never runs sample hooks
    return readdirSync(grantOwnerAccess(path)).every(isSample);
  }
  // A file with a second hard link could be changed later under its other name.
  if (!status.isFile() || status.nlink > 1) return false;
  const settings = decodeText(readOrEmpty(root, path));
  if (name !== 'config') return leadsToEnclosingGit(realpathSync.native(root), settingPath, settings);
  const isRead = settings !== '' || status.size === 0;
  return isRead && keepHarmlessSettings(settings, before) === settings;
}

function disableSetting(root: string, folder: HeldFolder, name: Path, before?: string): void {
  grantOwnerAccess(folder.pathOf('.'));
  const path = concatPath(folder.pathOf(''), name);
  const status = lstatSync(path);
  const isConfig = basename(String(path)) === 'config' && status.isFile();
  const settings = isConfig ? readOrEmpty(root, path) : NOTHING;
  // Git does not allow `~` in branch names, so it can never write a branch through the renamed link.
  const linkMark = status.isSymbolicLink() ? '~' : '';
  const shortened = concatPath(folder.pathOf(''), name.slice(0, MAX_KEPT_CHARS), linkMark);
  const disabledPathAt = (time: number) => concatPath(shortened, `.off-${time}`);
  lastDisabledTime = Math.max(Date.now(), lastDisabledTime + 1);
  // A command may have guessed this name and already used it.
  while (isThere(disabledPathAt(lastDisabledTime))) lastDisabledTime += 1;
  const disabledPath = disabledPathAt(lastDisabledTime);
  if (settings.length === 0) {
    renameSync(path, disabledPath);
    return;
  }
  // Replaces the file in one step. If `config` were missing for a moment, a git command of the student could lose all
  // settings.
  const fresh = folder.pathOf(`config.${randomUUID()}`);
  try {
    writeFileSync(disabledPath, settings, { flag: 'wx' });
    writeFileSync(fresh, keepHarmlessSettings(decodeText(settings), before), { flag: 'wx' });
    renameSync(fresh, path);
  } catch {
    renameSync(path, disabledPath); // the disk may be full; git also works without a `config`
    rmSync(fresh, { force: true });
  }
}

function readOrEmpty(root: string, path: Path): Uint8Array {
  try {
    return projectFiles(root, () => false).readNow(String(path), MAX_FILE_BYTES);
  } catch {
    return NOTHING; // a file that cannot be read is disabled as a whole: git also works without it
  }
}

/** Logs a failure instead of throwing: a program that still runs may be changing the same files. */
function tryOrLog(work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`[ZOLT] could not clean up git settings after a command: ${errorMessageOf(error)}`);
  }
}

/**
 * Returns the names of the folders that lead to the setting. They are buffers, because commands can create names that
 * are not valid UTF-8.
 */
function folderNamesTo(root: string, { folder }: GitSetting): Buffer[] {
  const folderPath = Buffer.from(folder).subarray(Buffer.byteLength(root) + 1);
  const names = folderPath.toString('latin1').split('/').filter(Boolean);
  return names.map((name) => Buffer.from(name, 'latin1'));
}

/**
 * Opens nested folders one by one and runs `work` in the last. A full path would be unsafe, because a running program
 * could replace a folder in it with a link.
 */
function inFolder(root: HeldFolder, names: readonly Path[], work: (folder: HeldFolder) => void): void {
  let folder = root;
  try {
    for (const name of names) {
      const outer = folder; // closed at once: a path may have a thousand folders, too many to keep open
      folder = outer.enter(name);
      outer.release();
    }
    work(folder);
  } finally {
    folder.release();
  }
}
