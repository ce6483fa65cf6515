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
  /** The hashes of tokens that are surely the account's. */
  tokenHashes: readonly string[];
  /** The ids of the account's projects on the web platform; null when that did not tell. */
  ownedSet: ReadonlySet<string> | null;
  accounts: AccountStore;
  /** Hears once where all folders have gone, also when none has moved. */
  rekey?(pathRewrites: ReadonlyMap<string, string>): void;
  root?: string;
}

export interface LegacyMigrationResult {
  /** How many folders were moved. */
  adopted: number;
  segmentsRemoved: string[];
  /** The new path of every folder that has moved, also in a run that was cut short. */
  pathRewrites: ReadonlyMap<string, string>;
}

/**
 * A sign-in token has a folder of projects of its own in older installations, and as long as nobody can tell whose it
 * is. Moves what is surely the account's from there to the account's own folder.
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
    await takeOverIgnoreRules(segmentFolder, base);
    await rmdir(join(base, slug)).catch(() => undefined); // only an empty folder gives way
    const plan = planImport(folderPath, base);
    journal.note(plan.src, plan.dest);
    await moveFolderIntoWorkspace(plan);
    await renewSlug(plan.dest);
  }
}

/** Nothing is left but files like ".DS_Store" and folders without any file. */
export async function segmentDrained(folder: string): Promise<boolean> {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    for (const entry of entries) {
      if (entry.isFile() && entry.name.startsWith('.')) continue;
      if (!entry.isDirectory() || (await holdsFiles(join(folder, entry.name)))) return false;
    }
    return true;
  } catch {
    return false; // what cannot be looked at stays
  }
}

/** A folder that cannot be read may well hold some. */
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
    return false; // an empty folder more does no harm
  }
}

/** The rules lie beside the projects. What they kept out of sync must stay out. */
async function takeOverIgnoreRules(from: string, to: string): Promise<void> {
  const [rules, known] = await Promise.all([readIgnoreLines(from), readIgnoreLines(to)]);
  // An exception for the old projects must not let out what the account keeps back.
  const isWanted = (line: string) => known.length === 0 || !(line.startsWith('!') || known.includes(line));
  const missing = rules.filter(isWanted);
  if (missing.length === 0) return;
  await mkdir(to, { recursive: true });
  await writeFile(join(to, '.zoltignore'), [...known, ...missing].join('\n'));
}

/** Remembers where folders have gone until the conversations have followed, also over a kill in the middle. */
function openMoveJournal(base: string) {
  const path = join(base, '.moved-folders.json');
  const file = openJsonFile(path, (content) => (isRecord(content) ? content : undefined));
  const moves = new Map(Object.entries(file.read() ?? {}).map(([src, dest]) => [src, String(dest)]));
  return {
    /** To be called before the move. */
    note(src: string, dest: string) {
      moves.set(src, dest);
      file.write(JSON.stringify(Object.fromEntries(moves)));
    },
    finishedMoves: () => new Map([...moves].filter(([src]) => !existsSync(src))),
    remove: () => rm(path, { force: true }),
  };
}
