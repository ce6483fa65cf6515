import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { projectFiles } from '@zolt/agent-runtime/project/project-files';
import type { WorldCovers } from '@zolt/agent-runtime/protocol/learning';
import { freeRootPath, listProjectFolders } from '../accounts/project-folders';
import type { Stores } from '../accounts/stores';
import type { HostManager } from '../hosts/host-manager';
import type { PreviewView } from '../preview/preview-view';
import type { Workspace } from './learning';

/** Describes a cover, which is a screenshot of the student's game. */
export interface CoverMeta {
  missionId: string;
  capturedAt: string;
}

export const COVER_WIDTH = 640;
export const COVER_MAX_BYTES = 4 * 1024 * 1024;

/** The mission's result appears only after the screenshot, which takes about a second on a slow computer. */
const CAPTURE_LIMIT_MS = 3_000;
const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');

/** Saves a screenshot of the student's game in its project folder. */
export async function writeCover(folder: string, png: Uint8Array, meta: CoverMeta): Promise<void> {
  const project = coverFiles(folder);
  await project.replace(join(folder, '.zolt', 'cover.png'), png);
  await project.replace(join(folder, '.zolt', 'cover.json'), `${JSON.stringify(meta, null, 2)}\n`);
}

export async function readCoverDataUrl(folder: string): Promise<string | null> {
  try {
    const png = Buffer.from(
      await coverFiles(folder).read(join(folder, '.zolt', 'cover.png'), COVER_MAX_BYTES),
    );
    const isPng = png.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE);
    return isPng ? `data:image/png;base64,${png.toString('base64')}` : null;
  } catch {
    return null; // most folders have no cover
  }
}

/**
 * Returns a cover for each pack ("world") that has one. Prefers the open folder, then a folder with a mission of the
 * pack.
 */
export async function collectWorldCovers(
  { account: { projectsBase }, workspaceRoot }: Workspace,
  { missions, scopes, packs }: Stores,
): Promise<WorldCovers> {
  const byPack = new Map<string, string[]>();
  for (const folder of new Set([workspaceRoot, ...(await listProjectFolders(projectsBase))])) {
    const isFree = folder === freeRootPath(projectsBase);
    const packId = isFree ? null : packs.packOf(folder, scopes.missionPackFor(folder));
    if (packId !== null) byPack.set(packId, [...(byPack.get(packId) ?? []), folder]);
  }
  const covers = await Promise.all(
    [...byPack].map(async ([packId, folders]) => {
      const isHere = (folder: string) => folder === workspaceRoot;
      const hasMission = (folder: string) => missions.readMission(folder)?.packId === packId;
      for (const folder of new Set([...folders.filter(isHere), ...folders.filter(hasMission), ...folders])) {
        const cover = await readCoverDataUrl(folder);
        if (cover) return [[packId, cover]];
      }
      return [];
    }),
  );
  return Object.fromEntries(covers.flat());
}

/**
 * Saves a screenshot of the game that was just finished, if the preview shows it. Await this before showing anything
 * over the game. Never rejects.
 */
export async function saveGameCover(
  folder: string,
  missionId: string,
  hosts: HostManager,
  preview: PreviewView,
): Promise<void> {
  if (hosts.currentWorkspaceRoot !== folder) return;
  const png = await Promise.race([preview.captureGameCover(COVER_WIDTH), wait(CAPTURE_LIMIT_MS, null)]);
  if (!png || hosts.currentWorkspaceRoot !== folder) return;
  try {
    await writeCover(folder, png, { missionId, capturedAt: new Date().toISOString() });
  } catch (error) {
    console.warn('[ZOLT] no cover of the game:', error);
  }
}

function coverFiles(folder: string) {
  return projectFiles(folder, () => false);
}
