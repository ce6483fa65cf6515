import { existsSync } from 'node:fs';
import { mkdir, readdir, rm, rmdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import type { AccountStore } from '@zolt/agent-runtime/accounts/account-store';
import {
  accountSegmentForId,
  LEGACY_SEGMENT_RE,
  segmentOfHash,
} from '@zolt/agent-runtime/accounts/projects-base';
import { openJsonFile } from '@zolt/agent-runtime/storage/json-store';
import { readIgnoreLines } from '@zolt/sync-engine/project/ignorer';
import {
  getDefaultWorkspaceRoot,
  type LocalProject,
  listLocalProjects,
  renewSlug,
} from '@zolt/sync-engine/project/workspace-store';
import { moveFolderIntoWorkspace, planImport } from '../projects/folder-import';

export interface LegacyMigration {
  accountId: string;
  /** Hashes of sign-in tokens that certainly belong to the account. */
  tokenHashes: readonly string[];
  /** Ids of the account's projects on the web platform; null if they are unknown. */
  ownedSet: ReadonlySet<string> | null;
  accounts: AccountStore;
  /** Called once, after all moves, with the old and new paths of the moved folders. The map may be empty. */
  rekey?(pathRewrites: ReadonlyMap<string, string>): void;
  root?: string;
}

export interface LegacyMigrationResult {
  /** How many folders were moved. */
  adopted: number;
  segmentsRemoved: string[];
  /** Maps old folder paths to new ones, including the moves of an earlier run that was interrupted. */
  pathRewrites: ReadonlyMap<string, string>;
}

/**
 * Moves projects that certainly belong to the account into the account's folder. Older versions kept projects in one
 * folder per sign-in token, and so does the app while the account is unknown.
 */
export async function migrateLegacyTokenFolders(migration: LegacyMigration): Promise<LegacyMigrationResult> {
  const { accountId, tokenHashes, ownedSet, accounts, rekey, root = getDefaultWorkspaceRoot() } = migration;
  const base = join(root, accountSegmentForId(accountId));
  const names = await readdir(root).catch(() => undefined);
  if (!names) return { adopted: 0, segmentsRemoved: [], pathRewrites: new Map() };

  const migrated = new Set(accounts.getMigratedSegments());
  const own = new Set(tokenHashes.map(segmentOfHash));
  const segments = names.filter(
    (name) => own.has(name) || (ownedSet && LEGACY_SEGMENT_RE.test(name) && !migrated.has(name)),
  );
  const journal = openMoveJournal(base);
  const segmentsRemoved: string[] = [];
  let adopted = 0;
  for (const segment of segments) {
    const folder = join(root, segment);
    for (const project of await listLocalProjects(folder)) {
      const { meta, folderPath } = project;
      const isTheirs = meta && ownedSet ? ownedSet.has(meta.projectId) : own.has(segment);
      if (!isTheirs) continue;
      if (!meta && !(await holdsFiles(folderPath))) await remove(folderPath);
      else {
        await adopt(project, folder);
        adopted += 1;
      }
    }
    if ((await segmentDrained(folder)) && (await remove(folder))) segmentsRemoved.push(segment);
  }

  const pathRewrites = journal.finishedMoves();
  rekey?.(pathRewrites);
  if (ownedSet) accounts.markMigratedSegments(segments);
  accounts.markSettled(tokenHashes);
  await journal.remove();
  return { adopted, segmentsRemoved, pathRewrites };

  async function adopt({ slug, folderPath }: LocalProject, segmentFolder: string): Promise<void> {
    await copyIgnoreRules(segmentFolder, base);
    await rmdir(join(base, slug)).catch(() => undefined); // frees the name if the folder is empty
    const plan = planImport(folderPath, base);
    journal.note(plan.src, plan.dest);
    await moveFolderIntoWorkspace(plan);
    await renewSlug(plan.dest);
  }
}

/** Whether only hidden files such as ".DS_Store" and folders without files are left. */
export async function segmentDrained(folder: string): Promise<boolean> {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    for (const entry of entries) {
      if (entry.isFile() && entry.name.startsWith('.')) continue;
      if (!entry.isDirectory() || (await holdsFiles(join(folder, entry.name)))) return false;
    }
    return true;
  } catch {
    return false; // a folder that cannot be read is kept
  }
}

/** Whether the folder contains files; true if it cannot be read. */
async function holdsFiles(folder: string): Promise<boolean> {
  try {
    const entries = await readdir(folder, { recursive: true, withFileTypes: true });
    return entries.some((entry) => !entry.isDirectory());
  } catch {
    return true;
  }
}

async function remove(folder: string): Promise<boolean> {
  try {
    await rm(folder, { recursive: true });
    return true;
  } catch {
    return false; // a leftover empty folder does no harm
  }
}

/** Copies the old folder's ignore rules, so that sync keeps ignoring the same files. */
async function copyIgnoreRules(from: string, to: string): Promise<void> {
  const [rules, known] = await Promise.all([readIgnoreLines(from), readIgnoreLines(to)]);
  // A `!` rule of the old folder must not re-include files that the account ignores.
  const isWanted = (line: string) => known.length === 0 || !(line.startsWith('!') || known.includes(line));
  const missing = rules.filter(isWanted);
  if (missing.length === 0) return;
  await mkdir(to, { recursive: true });
  await writeFile(join(to, '.zoltignore'), [...known, ...missing].join('\n'));
}

/**
 * Records the moves on disk until the conversations use the new paths. After a crash, the next run needs the record.
 */
function openMoveJournal(base: string) {
  const path = join(base, '.moved-folders.json');
  const file = openJsonFile(path, (content) => (isRecord(content) ? content : undefined));
  const moves = new Map(Object.entries(file.read() ?? {}).map(([src, dest]) => [src, String(dest)]));
  return {
    /** Call this before the move. */
    note(src: string, dest: string) {
      moves.set(src, dest);
      file.write(JSON.stringify(Object.fromEntries(moves)));
    },
    finishedMoves: () => new Map([...moves].filter(([src]) => !existsSync(src))),
    remove: () => rm(path, { force: true }),
  };
}
