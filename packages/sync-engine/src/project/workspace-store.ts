import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import type { RemoteProject } from '../platform/platform-records';
import { OWN_FOLDER, recordByPath } from './project-paths';
import { makeOwnFolder } from './project-writes';

/** ".zolt/workspace.json": which platform project a folder belongs to. */
export interface WorkspaceMeta {
  projectId: string;
  /** The folder's name when the app last checked. After a rename, the folder's current name counts. */
  slug: string;
  name: string;
  template: string;
  visibility: string;
  /** ISO 8601 times of the last push and pull that succeeded. */
  lastPushedAt: string | null;
  lastPulledAt: string | null;
  metaVersion: number;
}

/** ".zolt/sync-manifest.json": the files on which both sides agreed at the last sync, by relative path. */
export interface BaseManifest {
  manifestVersion: number;
  files: Record<string, ManifestEntry>;
}

export interface ManifestEntry {
  /** SHA-256 of the file's bytes on disk, in lower-case hexadecimal. */
  hash: string;
  remoteUpdatedAt: string;
  /** The local spelling of the path, if it differs from the platform's. */
  localPath?: string | undefined;
}

/**
 * ".zolt/way-back.json": the version that brings back the local files which the platform's files last replaced. Several
 * restores in a row count as one.
 */
export interface WayBack {
  projectId: string;
  versionId: string;
  /** ISO 8601. */
  createdAt: string;
  /** Hash of the folder's paths and contents after a restore. While it matches, nothing has changed here since. */
  fingerprint?: string | undefined;
  /** Versions of the student's work that an undo button may still bring back. */
  work?: string[] | undefined;
  /** The previous way back, kept until it is known whether the last restore has happened. */
  last?: WayBack | undefined;
}

/** One folder in the root folder of an account's projects. */
export interface LocalProject {
  /** The folder's name. */
  slug: string;
  folderPath: string;
  /** Null when the folder belongs to no platform project. */
  meta: WorkspaceMeta | null;
}

const META_VERSION = 1;
const MANIFEST_VERSION = 1;

const META_FILE = 'workspace.json';
const MANIFEST_FILE = 'sync-manifest.json';
const WAY_BACK_FILE = 'way-back.json';
const OPEN_TURN_FILE = 'open-turn.json';

/** Returns the folder "zolt-projects" in the home folder. It contains a folder for each account. */
export function getDefaultWorkspaceRoot(): string {
  return join(homedir(), 'zolt-projects');
}

/** Hidden folders and folders without a project are listed too. */
export async function listLocalProjects(root: string): Promise<LocalProject[]> {
  const names = await readdir(root).catch(() => []);
  const projects = await Promise.all(
    names.map(async (slug) => {
      const folderPath = join(root, slug);
      const isFolder = await stat(folderPath).then(
        (stats) => stats.isDirectory(),
        () => false,
      );
      return isFolder ? [{ slug, folderPath, meta: await readWorkspaceMeta(folderPath) }] : [];
    }),
  );
  return projects.flat();
}

/** Null if the folder's metadata does not name a platform project. */
export async function readWorkspaceMeta(folder: string): Promise<WorkspaceMeta | null> {
  const { projectId, slug, ...rest } = await readRecord(join(folder, OWN_FOLDER, META_FILE));
  if (typeof projectId !== 'string' || typeof slug !== 'string' || !projectId || !slug) return null;
  const { name, template, visibility, lastPushedAt, lastPulledAt, metaVersion } =
    rest as Partial<WorkspaceMeta>;
  return {
    projectId,
    slug,
    name: name ?? slug,
    template: template ?? 'dynamic',
    visibility: visibility ?? 'shared',
    lastPushedAt: lastPushedAt ?? null,
    lastPulledAt: lastPulledAt ?? null,
    metaVersion: metaVersion ?? META_VERSION,
  };
}

/** Whether the metadata file exists, even if it is damaged. */
export function hasWorkspaceMeta(folder: string): boolean {
  return existsSync(join(folder, OWN_FOLDER, META_FILE));
}

export function newWorkspaceMeta({ id, slug, name, template, visibility }: RemoteProject): WorkspaceMeta {
  const neverSynced = { lastPushedAt: null, lastPulledAt: null };
  return { projectId: id, slug, name, template, visibility, ...neverSynced, metaVersion: META_VERSION };
}

export function writeWorkspaceMeta(folder: string, meta: WorkspaceMeta): Promise<void> {
  return writeOwnFile(folder, META_FILE, meta);
}

/** Updates the name in the folder's metadata. With the old name, the folder would count as renamed. */
export async function renewSlug(folder: string): Promise<void> {
  const meta = await readWorkspaceMeta(folder);
  const slug = basename(folder);
  if (meta && meta.slug !== slug) await writeWorkspaceMeta(folder, { ...meta, slug });
}

export async function unlinkFolder(folder: string): Promise<void> {
  for (const name of [META_FILE, MANIFEST_FILE]) await rm(join(folder, OWN_FOLDER, name), { force: true });
}

export function manifestPath(folder: string): string {
  return join(folder, OWN_FOLDER, MANIFEST_FILE);
}

/** Returns a manifest without files if the folder was never synced. */
export async function readBaseManifest(folder: string): Promise<BaseManifest> {
  const { manifestVersion, files } = await readRecord(manifestPath(folder));
  return {
    manifestVersion: (manifestVersion as number | undefined) ?? MANIFEST_VERSION,
    files: recordByPath(isRecord(files) ? Object.entries(files as BaseManifest['files']) : []),
  };
}

export function writeBaseManifest(folder: string, manifest: BaseManifest): Promise<void> {
  return writeOwnFile(folder, MANIFEST_FILE, manifest);
}

export async function readWayBack(folder: string): Promise<WayBack | undefined> {
  const path = join(folder, OWN_FOLDER, WAY_BACK_FILE);
  // Older versions of the app have stored no `work`.
  const { projectId, versionId, createdAt, fingerprint, work = [versionId], last } = await readRecord(path);
  const isWhole = [projectId, versionId, createdAt].every((value) => typeof value === 'string');
  return isWhole ? ({ projectId, versionId, createdAt, fingerprint, work, last } as WayBack) : undefined;
}

export function writeWayBack(folder: string, wayBack: WayBack | undefined): Promise<void> {
  return writeOwnFile(folder, WAY_BACK_FILE, wayBack ?? {});
}

/** Returns the agent's turn that may not have all its versions on the platform yet. */
export async function readOpenTurn(folder: string): Promise<string | undefined> {
  const { turnId } = await readRecord(join(folder, OWN_FOLDER, OPEN_TURN_FILE));
  return typeof turnId === 'string' ? turnId : undefined;
}

export function writeOpenTurn(folder: string, turnId: string | undefined): Promise<void> {
  return writeOwnFile(folder, OPEN_TURN_FILE, { turnId });
}

/** Creates the project's folder, or reuses the one with that name, and returns its path. */
export async function createWorkspaceFolder(
  root: string,
  slug: string,
  meta: WorkspaceMeta,
): Promise<string> {
  const folder = projectFolder(root, slug);
  await mkdir(folder, { recursive: true });
  await writeWorkspaceMeta(folder, meta);
  return folder;
}

/**
 * Throws unless the slug names a folder directly in the root: the slug may come from the platform or an edited file.
 */
export function projectFolder(root: string, slug: string): string {
  if (/[/\\]/.test(slug) || dirname(resolve(root, slug)) !== resolve(root)) {
    throw new Error('invalid_local_path');
  }
  return join(root, slug);
}

async function readRecord(path: string): Promise<Record<string, unknown>> {
  try {
    const value: unknown = JSON.parse(await readFile(path, 'utf8'));
    return isRecord(value) ? value : {};
  } catch {
    return {}; // an unreadable file counts as missing
  }
}

/** Writes the whole file or nothing, even if the process or the computer stops meanwhile. */
async function writeOwnFile(folder: string, name: string, value: unknown): Promise<void> {
  const path = join(await makeOwnFolder(folder), name);
  await writeFile(`${path}.tmp`, JSON.stringify(value, null, 2), { flush: true });
  await rename(`${path}.tmp`, path);
}
