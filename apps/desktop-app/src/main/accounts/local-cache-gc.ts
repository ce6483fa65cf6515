import { readdir, rm } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import { type LinkedProject, sortOutCopies } from '@zolt/sync-engine/project/copied-folders';
import { type CapturedFile, createFolderReader } from '@zolt/sync-engine/project/folder-capture';
import { scanFolder } from '@zolt/sync-engine/project/folder-scan';
import { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { isOwnPath } from '@zolt/sync-engine/project/project-paths';
import {
  type LocalProject,
  listLocalProjects,
  readBaseManifest,
  type WorkspaceMeta,
} from '@zolt/sync-engine/project/workspace-store';

export interface ReconcileReport {
  /** The folders of the account's projects. */
  ownedFolders: LocalProject[];
  /** Folders of other people's projects. */
  foreign: LocalProject[];
  /** Folders that are not linked to a project on the platform. */
  noId: LocalProject[];
  /** Older copies of a project that can be deleted without losing work. */
  gcCandidates: LocalProject[];
  /** Older copies whose deletion could lose work. */
  unpushedHeld: LocalProject[];
}

export interface CacheGcResult {
  removed: string[];
  failed: string[];
}

/** Matches skill files in `.zolt`, even of replaced or half-installed skills. The student may have edited them. */
const SKILL_FILE = /^\.zolt[\\/][^\\/]*skill[^\\/]*[\\/]/i;

/** Classifies the local project folders and finds older copies. Changes nothing on disk. */
export async function reconcileLocalCaches({
  base,
  ownedSet,
  ignorer = new ZoltIgnorer(),
}: {
  base: string;
  ownedSet: ReadonlySet<string>;
  ignorer?: ZoltIgnorer;
}): Promise<ReconcileReport> {
  const report: ReconcileReport = {
    ownedFolders: [],
    foreign: [],
    noId: [],
    gcCandidates: [],
    unpushedHeld: [],
  };
  for (const project of await listLocalProjects(base)) {
    const id = project.meta?.projectId;
    if (id === undefined) report.noId.push(project);
    else report[ownedSet.has(id) ? 'ownedFolders' : 'foreign'].push(project);
  }

  const { keepers, copies } = await sortOutCopies(report.ownedFolders);
  for (const copy of copies.filter(isNamedByApp)) {
    const keeper = keepers.find(({ meta }) => meta.projectId === copy.meta.projectId);
    if (!keeper || (await recencyMs(copy, ignorer)) >= (await recencyMs(keeper, ignorer))) continue;
    const isHeld =
      (await hasUnpushedWork(copy.folderPath, copy.meta, ignorer)) ||
      !(await hasFilesOf(copy.folderPath, keeper.folderPath, ignorer));
    report[isHeld ? 'unpushedHeld' : 'gcCandidates'].push(copy);
  }
  return report;
}

/**
 * Whether the app has named the folder. A copy made by the student still has the original's slug in its metadata; it
 * may be a backup and is kept.
 */
const isNamedByApp = ({ slug, meta }: LinkedProject) => slug === meta.slug;

/**
 * Deletes students' project folders, not just caches: the older copies in `gcCandidates`. The checks in
 * `reconcileLocalCaches` must make sure that no work is lost.
 */
export async function gcStrandedCaches({ report }: { report: ReconcileReport }): Promise<CacheGcResult> {
  const result: CacheGcResult = { removed: [], failed: [] };
  for (const { folderPath } of report.gcCandidates) {
    try {
      await rm(folderPath, { recursive: true, force: true, maxRetries: 2, retryDelay: 150 });
      result.removed.push(folderPath);
    } catch (error) {
      console.warn('[reconcile] failed to remove stranded duplicate cache', folderPath, error);
      result.failed.push(folderPath);
    }
  }
  return result;
}

/**
 * Returns when the copy was last uploaded or, if never, last downloaded. Without either, returns when its newest file
 * was modified.
 */
export async function recencyMs({ folderPath, meta }: LocalProject, ignorer: ZoltIgnorer): Promise<number> {
  const syncedAt = Date.parse(meta?.lastPushedAt ?? meta?.lastPulledAt ?? '');
  if (!Number.isNaN(syncedAt)) return syncedAt;
  const files = await scanFolder({ path: folderPath, hold: holdFolder }, ignorer);
  return files.reduce((newest, { stamp }) => Math.max(newest, stamp.modifiedMs), 0);
}

/** Whether deleting the folder could lose work; true if that is unknown. */
export async function hasUnpushedWork(
  folder: string,
  meta: WorkspaceMeta | null,
  ignorer: ZoltIgnorer,
): Promise<boolean> {
  try {
    const files = await readFiles(folder, ignorer);
    if ((await listRawFiles(folder)).length > files.length) return true;
    const pushedAt = Date.parse(meta?.lastPushedAt ?? '');
    if (Number.isNaN(pushedAt)) return files.length > 0;

    const { files: pushed } = await readBaseManifest(folder);
    const isNew = ({ relPath, stamp, hash }: CapturedFile) =>
      stamp.modifiedMs > pushedAt || hash !== pushed[relPath]?.hash;
    if (files.some(isNew)) return true;
    const present = new Set(files.map(({ relPath }) => relPath));
    return Object.keys(pushed).some((relPath) => !present.has(relPath));
  } catch {
    return true;
  }
}

/** Whether `folder` contains every file of `copy` with the same content, apart from ignored files. */
async function hasFilesOf(copy: string, folder: string, ignorer: ZoltIgnorer): Promise<boolean> {
  const kept = new Map((await readFiles(folder, ignorer)).map(({ relPath, hash }) => [relPath, hash]));
  return (await readFiles(copy, ignorer)).every(({ relPath, hash }) => kept.get(relPath) === hash);
}

async function readFiles(folder: string, ignorer: ZoltIgnorer): Promise<readonly CapturedFile[]> {
  return (await createFolderReader({ path: folder, hold: holdFolder }, ignorer).capture()).files;
}

/** Lists the student's files and links in the folder, including those that are never synced. */
export async function listRawFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
    .filter((relPath) => !isOwnPath(relPath) || SKILL_FILE.test(relPath));
}
