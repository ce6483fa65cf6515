import { existsSync, lstatSync, type Stats } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { contentAssetsDir } from '@zolt/agent-runtime/content-delivery/content-channel';
import { decodeText, projectFiles } from '@zolt/agent-runtime/project/project-files';
import { uniquifyRel } from '@zolt/agent-runtime/project/workspace-files';
import type { ProvisionResult } from '@zolt/agent-runtime/protocol/learning';
import { STARTER_MARKER } from '@zolt/agent-runtime/tools/portable/workspace-policy';
import type { ShellApp } from '@zolt/desktop-shell/shell';
import type { FolderFiles } from '@zolt/runner-core/platform/index';

/**
 * Folders that may contain starters and lessons. Downloaded files take precedence over those that came with the app.
 */
export type AssetFolders = Pick<ShellApp, 'userDataDir' | 'resourcesDir' | 'appDir'>;

/** Valid names of starters, and of folders in ".history". */
export const ASSET_ID_PATTERN = /^[a-z0-9][a-z0-9-]{0,63}$/;

const MAX_MARKER_BYTES = 1_000;
/** File that represents an empty folder in a starter. */
const PLACEHOLDER = '.keep';
const HARNESS = 'evals';
const MAX_SHOWN_CONFLICTS = 10;

/**
 * Finds the folder with starters or lessons. If `entry` is given, the folder must contain it. Falls back to the app's
 * own folder.
 */
export function resolveAssetDir(
  { userDataDir, resourcesDir, appDir }: AssetFolders,
  name: 'templates' | 'lessons',
  entry?: string,
): string {
  const wanted = entry !== undefined && ASSET_ID_PATTERN.test(entry) ? entry : '';
  const own = join(appDir, name);
  const candidates = [
    join(contentAssetsDir(userDataDir), name),
    resourcesDir ? join(resourcesDir, name) : own,
  ];
  return candidates.find((dir) => existsSync(join(dir, wanted))) ?? own;
}

export function resolveTemplatesDir(folders: AssetFolders, templateId: string): string {
  return resolveAssetDir(folders, 'templates', templateId);
}

/** Whether the starter exists on this computer, either downloaded or as a part of the app. */
export function hasStarter(folders: AssetFolders, templateId: string): boolean {
  return (
    ASSET_ID_PATTERN.test(templateId) &&
    existsSync(join(resolveTemplatesDir(folders, templateId), templateId))
  );
}

export function resolveLessonsDir(folders: AssetFolders): string {
  return resolveAssetDir(folders, 'lessons');
}

/** Returns the id of the starter from which a project folder was made. Null if there is none. */
export function readTemplateMarker(folder: string): string | null {
  if (folder === '') return null;
  try {
    const marker = projectFiles(folder, denyNothing).readNow(join(folder, STARTER_MARKER), MAX_MARKER_BYTES);
    return decodeText(marker).trim() || null;
  } catch {
    return null; // most folders have no marker
  }
}

/** Copies a starter into a project folder, without changing existing files. */
export async function provisionTemplate(
  templatesDir: string,
  templateId: string,
  workspaceRoot: string,
): Promise<ProvisionResult> {
  const starter = join(templatesDir, templateId);
  if (!ASSET_ID_PATTERN.test(templateId) || !existsSync(starter)) return { status: 'unknown_template' };
  if (readTemplateMarker(workspaceRoot) === templateId) return { status: 'already' };

  const entries = await listTree(starter);
  const conflicts = await findConflicts(starter, entries, workspaceRoot);
  if (conflicts.length > 0) return { status: 'conflict', conflicts: conflicts.slice(0, MAX_SHOWN_CONFLICTS) };
  await copyStarter(starter, entries, workspaceRoot, templateId);
  return { status: 'provisioned', files: filesOf(entries) };
}

/** Recreates the marker file if it is missing: the student cannot see it, and may delete it without knowing. */
export async function renewTemplateMarker(
  templatesDir: string,
  workspaceRoot: string,
  templateId: string,
): Promise<void> {
  if (!ASSET_ID_PATTERN.test(templateId) || !existsSync(join(templatesDir, templateId))) return;
  await projectFiles(workspaceRoot, denyNothing).create(
    join(workspaceRoot, STARTER_MARKER),
    `${templateId}\n`,
  );
}

/** Restores the original test harness, in case its files were changed in the project. */
export async function restoreEvalHarness(
  templatesDir: string,
  workspaceRoot: string,
  templateId = readTemplateMarker(workspaceRoot) ?? '',
): Promise<{ restored: boolean }> {
  const harness = join(templatesDir, templateId, HARNESS);
  if (!ASSET_ID_PATTERN.test(templateId) || !existsSync(harness)) return { restored: false };
  const project = projectFiles(workspaceRoot, denyNothing);
  for (const { path, isFolder } of [{ path: '', isFolder: true }, ...(await listTree(harness))]) {
    const relativePath = path ? `${HARNESS}/${path}` : HARNESS;
    const target = join(workspaceRoot, relativePath);
    const found = entryAt(target);
    // Rename anything else at this path, such as a link, because it may be the student's own.
    if (found && !(isFolder ? found.isDirectory() : found.isFile())) {
      await project.move(target, join(workspaceRoot, await uniquifyRel(workspaceRoot, relativePath)));
    }
    if (isFolder) continue;
    const shipped = await readFile(join(harness, path));
    // Skip unchanged files, because every change reloads the preview.
    if (!(await hasContent(project, target, shipped))) await project.replace(target, shipped);
  }
  return { restored: true };
}

export function missionUsesEvalHarness({ validators }: MissionSpec): boolean {
  return validators.some(
    (check) => check.type === 'code_execution' && check.template.startsWith('node_eval_'),
  );
}

interface StarterEntry {
  /** Relative path, with "/" as separator on every system. */
  path: string;
  isFolder: boolean;
}

/** Lists each folder before its contents. A link counts as the file or folder to which it points. */
async function listTree(root: string, folder = ''): Promise<StarterEntry[]> {
  const lists = (await readdir(join(root, folder))).sort().map(async (name) => {
    const path = folder ? `${folder}/${name}` : name;
    const isFolder = (await stat(join(root, path))).isDirectory();
    return [{ path, isFolder }, ...(isFolder ? await listTree(root, path) : [])];
  });
  return (await Promise.all(lists)).flat();
}

function filesOf(entries: readonly StarterEntry[]): string[] {
  return entries.flatMap(({ path, isFolder }) => (isFolder || basename(path) === PLACEHOLDER ? [] : path));
}

/** Identical files are no conflict: they may come from an earlier copy that was interrupted. */
async function findConflicts(
  starter: string,
  entries: readonly StarterEntry[],
  workspaceRoot: string,
): Promise<string[]> {
  const project = projectFiles(workspaceRoot, denyNothing);
  const conflicts: string[] = [];
  for (const path of filesOf(entries)) {
    const target = join(workspaceRoot, path);
    if (entryAt(target) && !(await hasContent(project, target, await readFile(join(starter, path))))) {
      conflicts.push(path);
    }
  }
  const folders = entries.flatMap(({ path, isFolder }) => (isFolder ? path : []));
  return [
    ...conflicts,
    ...folders.filter((path) => entryAt(join(workspaceRoot, path))?.isDirectory() === false),
  ];
}

/**
 * Copies a starter. If that fails, removes the copied files: a partial starter would look like the student's own work.
 */
async function copyStarter(
  starter: string,
  entries: readonly StarterEntry[],
  workspaceRoot: string,
  templateId: string,
): Promise<void> {
  const project = projectFiles(workspaceRoot, denyNothing);
  const created: string[] = [];
  try {
    for (const { path } of entries.filter(({ isFolder }) => !isFolder)) {
      const target = join(workspaceRoot, path);
      if (!(await project.create(target, await readFile(join(starter, path))))) continue;
      if (basename(path) === PLACEHOLDER) await project.remove(target);
      else created.push(target);
    }
    await project.replace(join(workspaceRoot, STARTER_MARKER), `${templateId}\n`);
  } catch (error) {
    await Promise.allSettled(created.map(project.remove)); // errors here must not hide the first one
    throw error;
  }
}

async function hasContent(project: FolderFiles, path: string, bytes: Buffer): Promise<boolean> {
  return project.read(path, bytes.length).then(
    (found) => bytes.equals(found),
    () => false,
  );
}

function entryAt(path: string): Stats | undefined {
  try {
    return lstatSync(path);
  } catch {
    return undefined; // not found, or a parent folder is a file
  }
}

/** Allows all files, because a starter may contain images and other files that are off limits for the agent. */
function denyNothing(): boolean {
  return false;
}
