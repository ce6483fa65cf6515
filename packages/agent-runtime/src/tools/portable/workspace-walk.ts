import { type DirectoryEntry, getRunnerPlatform } from '@zolt/runner-core/platform/index';
import { isHiddenFromAgent } from './workspace-policy';

export interface WalkedEntry {
  /** Relative to the workspace root. */
  path: string;
  /** Hidden is what the policy denies, and what is neither a folder nor a file, such as a link. */
  kind: 'folder' | 'file' | 'hidden';
}

export interface WalkOptions {
  /** The folder to begin in, relative to the workspace root. */
  from?: string;
  /** By name; otherwise the entries come in the file system's order. */
  sorted?: boolean;
  /** Asked before a folder is read; the first folder has level 0. */
  mayRead(level: number): boolean;
}

const byName = new Intl.Collator('en');

/** Visits every entry depth first, a folder before its contents. Folders that cannot be read are left out. */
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
    return []; // the walk reports what it can see
  }
}

function describe(folder: string, { name, isDirectory, isFile }: DirectoryEntry): WalkedEntry {
  const path = folder === '' ? name : `${folder}/${name}`;
  if (isHiddenFromAgent(path) || !(isDirectory || isFile)) return { path, kind: 'hidden' };
  return { path, kind: isDirectory ? 'folder' : 'file' };
}
