import { join, posix, relative, sep } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import { type FoundFile, scanFolder } from '@zolt/sync-engine/project/folder-scan';
import type { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { type ProjectFolder, subfolderOf } from '@zolt/sync-engine/project/project-folder';
import { decodeText, projectFiles, readProjectFile } from '../project/project-files';

/** The folder of a project that is published, and why it was chosen. */
export interface DeployRootResolution {
  /** Relative to the project; empty for the project folder itself. */
  outputDir: string;
  reason: DeployRootReason;
  /** All folders with a site if several subfolders have one, or else empty. '' stands for the project folder. */
  candidates: string[];
}

export type DeployRootReason =
  | 'requested'
  | 'declared'
  | 'convention'
  | 'root'
  | 'only-site'
  | 'ranked'
  /** The project has no start page, so one with links to the other pages is generated. */
  | 'landing';

/** A folder that may be published. */
export interface SiteFolder extends ProjectFolder {
  /** The real path relative to the project, with forward slashes. */
  realRelPath: string;
}

export interface DeployRootOptions {
  folderPath: string;
  outputSubdir?: string;
  ignorer?: ZoltIgnorer;
}

export const DEFAULT_OUTPUT_CANDIDATES: readonly string[] = ['dist', 'build', 'out'];
export const MAX_SITE_DEPTH = 3;
export const NEVER_WALK: readonly string[] = ['node_modules', '.git'];
export const DEPLOY_CONFIG_FILE = 'zolt.deploy.json';
export const ENTRY_FILE = 'index.html';
export const STATE_DIR = '.zolt';
export const STATE_FILE = 'deploy-intent.json';

/** Never published, not even on request: these folders contain keys, skills and the project's history. */
const PRIVATE_FOLDERS = [STATE_DIR, '.git'];
const MAX_JSON_BYTES = 64 * 1024;

/** Chooses the folder to publish, so that the student needs no configuration file. */
export async function resolveDeployRoot({
  folderPath,
  outputSubdir,
  ignorer,
}: DeployRootOptions): Promise<DeployRootResolution> {
  const sites = await siteDirs(folderPath, ignorer);
  const isSite = (await findEntryPage(folderPath, '')) !== undefined;
  const candidates = sites.length > 1 ? [...(isSite ? [''] : []), ...sites] : [];
  const choose = (outputDir: string, reason: DeployRootReason) => ({ outputDir, reason, candidates });

  if (outputSubdir !== undefined) return choose(requestedDir(outputSubdir), 'requested');
  const declared = await readDeclaredOutputDir(folderPath);
  if (declared !== undefined) return choose(declared, 'declared');
  for (const name of DEFAULT_OUTPUT_CANDIDATES) {
    if (await findEntryPage(folderPath, name)) return choose(name, 'convention');
  }
  if (isSite) return choose('', 'root');
  const [first] = sites;
  if (first === undefined) return choose('', 'landing');
  return sites.length === 1
    ? choose(first, 'only-site')
    : choose(await rankSites(folderPath, sites), 'ranked');
}

/**
 * Finds a folder of the project. Returns undefined if the folder does not exist or must not become public. A link may
 * lead out of the project, or into the folder that holds its keys.
 */
export function locateSite(folderPath: string, outputDir: string): SiteFolder | undefined {
  try {
    const site = subfolderOf({ path: folderPath, hold: holdFolder }, outputDir);
    if (!site) return undefined;
    const realRelPath = relative(folderPath, site.path).replaceAll(sep, '/');
    return isPrivateFolder(realRelPath) ? undefined : { ...site, realRelPath };
  } catch {
    return undefined; // the folder lies outside the project, or the project is gone
  }
}

/**
 * Remembers the page that the agent opened in the preview last, as a hint for `rankSites`, which chooses between
 * several sites. Never throws.
 */
export async function recordPreviewedEntry(workspaceRoot: string, relPath: string): Promise<void> {
  const lastPreviewedPage = relPath.replaceAll('\\', '/');
  if (!/\.html?$/i.test(lastPreviewedPage)) return;
  const intent = { lastPreviewedPage, at: new Date().toISOString() };
  try {
    await projectFiles(workspaceRoot, () => false).replace(
      join(workspaceRoot, STATE_DIR, STATE_FILE),
      `${JSON.stringify(intent, null, 2)}\n`,
    );
  } catch {
    // Not reported, because only a hint is lost.
  }
}

export async function readPreviewedEntry(workspaceRoot: string): Promise<string | undefined> {
  const { lastPreviewedPage } = await readJsonRecord(workspaceRoot, `${STATE_DIR}/${STATE_FILE}`);
  return typeof lastPreviewedPage === 'string' && lastPreviewedPage !== '' ? lastPreviewedPage : undefined;
}

/** Returns the folder that `zolt.deploy.json` names, if there is a site in it; '' stands for the project folder. */
export async function readDeclaredOutputDir(folderPath: string): Promise<string | undefined> {
  const { outputDir } = await readJsonRecord(folderPath, DEPLOY_CONFIG_FILE);
  if (typeof outputDir !== 'string') return undefined;
  const folder = normalizeDir(outputDir);
  if (folder === '.' || folder.split('/').includes('..') || isPrivateFolder(folder)) return undefined;
  return (await findEntryPage(folderPath, folder)) ? folder : undefined;
}

/**
 * Returns the subfolders that have an entry page, the least nested ones first. Does not look for further sites inside a
 * site.
 */
export async function siteDirs(folderPath: string, ignorer?: ZoltIgnorer): Promise<string[]> {
  const isSkipped = (folder: string) => {
    const names = folder.split('/');
    const name = names.at(-1) ?? '';
    if (names.length > MAX_SITE_DEPTH || name.startsWith('.') || NEVER_WALK.includes(name)) return true;
    return !DEFAULT_OUTPUT_CANDIDATES.includes(name) && (ignorer?.isIgnored(folder, true) ?? false);
  };
  const pages = await scanFolder(
    { path: folderPath, hold: holdFolder },
    { isIgnored: (relPath, isFolder) => (isFolder ? isSkipped(relPath) : !isEntryPage(relPath)) },
  );
  const sites: string[] = [];
  for (const folder of pages.map(({ relPath }) => posix.dirname(relPath)).sort(byDepth)) {
    if (folder !== '.' && !sites.some((site) => `${folder}/`.startsWith(`${site}/`))) sites.push(folder);
  }
  return sites;
}

/** Returns the site that was opened in the preview last, or else the one whose entry page changed last. */
export async function rankSites(folderPath: string, sites: readonly string[]): Promise<string> {
  const page = await readPreviewedEntry(folderPath);
  const previewedDir = page?.slice(0, Math.max(0, page.lastIndexOf('/')));
  if (previewedDir !== undefined && sites.includes(previewedDir)) return previewedDir;
  const dated = await Promise.all(
    sites.map(async (site) => {
      const entry = await findEntryPage(folderPath, site);
      return { site, changedAt: entry?.stamp.modifiedMs ?? 0 };
    }),
  );
  dated.sort((a, b) => b.changedAt - a.changedAt || byDepth(a.site, b.site));
  return dated[0]?.site ?? '';
}

/** Whether a path relative to the project is a private folder or lies in one. */
export function isPrivateFolder(folder: string): boolean {
  return folder.split(/[/\\]/).some((name) => PRIVATE_FOLDERS.includes(name.toLowerCase()));
}

function requestedDir(requested: string): string {
  const folder = normalizeDir(requested);
  if (folder.split('/').includes('..') || isPrivateFolder(folder)) {
    throw failureError(`output_dir_missing: ${requested}`, 'publishFolderGone');
  }
  return folder;
}

function normalizeDir(folder: string): string {
  return folder.replaceAll('\\', '/').replace(/^\/+/, '').replace(/\/+$/, '');
}

async function readJsonRecord(folderPath: string, relPath: string): Promise<Record<string, unknown>> {
  const file = await readProjectFile(folderPath, relPath, {
    maxBytes: MAX_JSON_BYTES,
    isDenied: () => false,
  });
  try {
    const content: unknown = file.ok && JSON.parse(decodeText(file.bytes));
    return isRecord(content) ? content : {};
  } catch {
    return {}; // a damaged file counts as empty
  }
}

async function findEntryPage(folderPath: string, folder: string): Promise<FoundFile | undefined> {
  const site = locateSite(folderPath, folder);
  if (!site) return undefined;
  const [page] = await scanFolder(site, {
    isIgnored: (relPath, isFolder = false) => isFolder || !isEntryPage(relPath),
  });
  return page;
}

/** Also accepts "Index.html", because many disks ignore letter case. The published site gets an "index.html" too. */
function isEntryPage(relPath: string): boolean {
  return posix.basename(relPath).toLowerCase() === ENTRY_FILE;
}

function byDepth(a: string, b: string): number {
  return a.split('/').length - b.split('/').length || (a < b ? -1 : a > b ? 1 : 0);
}
