import { type DirectoryEntry, getRunnerPlatform } from '@zolt/runner-core/platform/index';
import { isHiddenFromAgent } from './workspace-policy';

export interface WalkedEntry {
  /** Relative to the workspace root. */
  path: string;
  /** `hidden` means that the agent may not see the entry, or that it is a link or another special file. */
  kind: 'folder' | 'file' | 'hidden';
}

export interface WalkOptions {
  /** The folder to start in, relative to the workspace root. */
  from?: string;
  /** Sorts the entries of each folder by name. Otherwise, they come in the file system's order. */
  sorted?: boolean;
  /** Returns whether to read a folder at this depth. The first folder has level 0. */
  mayRead(level: number): boolean;
}

const byName = new Intl.Collator('en');

/**
 * Yields files and folders, each folder before its contents. Does not enter hidden folders. Folders that cannot be read
 * count as empty.
 */
export async function* walkWorkspace(
  root: string,
  { from = '', sorted = false, mayRead }: WalkOptions,
): AsyncGenerator<WalkedEntry> {
  const open: Iterator<WalkedEntry>[] = [];
  const enter = async (folder: string) => {
    if (!mayRead(open.length)) return;
    const entries = await readFolder(root, folder);
    if (sorted) entries.sort((a, b) => byName.compare(a.name, b.name));
    open.push(entries.map((entry) => describe(folder, entry)).values());
  };

  await enter(from);
  for (let folder = open.at(-1); folder; folder = open.at(-1)) {
    const next = folder.next();
    if (next.done) {
      open.pop();
    } else {
      yield next.value;
      if (next.value.kind === 'folder') await enter(next.value.path);
    }
  }
}

async function readFolder(root: string, folder: string): Promise<DirectoryEntry[]> {
  const { fs, path } = getRunnerPlatform();
  try {
    return await fs.readDir(path.join(root, folder));
  } catch {
    return [];
  }
}

function describe(folder: string, { name, isDirectory, isFile }: DirectoryEntry): WalkedEntry {
  const path = folder === '' ? name : `${folder}/${name}`;
  if (isHiddenFromAgent(path) || !(isDirectory || isFile)) return { path, kind: 'hidden' };
  return { path, kind: isDirectory ? 'folder' : 'file' };
}
