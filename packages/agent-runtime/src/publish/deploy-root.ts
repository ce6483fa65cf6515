import { join, posix, relative, sep } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import { type FoundFile, scanFolder } from '@zolt/sync-engine/project/folder-scan';
import type { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { type ProjectFolder, subfolderOf } from '@zolt/sync-engine/project/project-folder';
import { decodeText, projectFiles, readProjectFile } from '../project/project-files';

/** The site among a project's folders, and how it was found. */
export interface DeployRootResolution {
  /** Relative to the project; empty for the project folder itself. */
  outputDir: string;
  reason: DeployRootReason;
  /** Every site folder, when there are several to choose from; the project's own top too, where it has a page. */
  candidates: string[];
}

export type DeployRootReason =
  | 'requested'
  | 'declared'
  | 'convention'
  | 'root'
  | 'only-site'
  | 'ranked'
  /** No page to start from: one is made that lists the others. */
  | 'landing';

/** A folder that may go online. */
export interface SiteFolder extends ProjectFolder {
  /** Where it really lies: relative to the project, with forward slashes. */
  place: string;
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

/** Keys, skills and the project's past: whoever names such a folder must not make it public. */
const PRIVATE_FOLDERS = [STATE_DIR, '.git'];
const MAX_NOTE_BYTES = 64 * 1024;

/** Finds the folder to publish, so that nobody has to write a configuration. */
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
 * Undefined when no folder stands there that may go online: what a link leads to outside the project, or to its keys,
 * must not become public.
 */
export function locateSite(folderPath: string, outputDir: string): SiteFolder | undefined {
  try {
    const site = subfolderOf({ path: folderPath, hold: holdFolder }, outputDir);
    if (!site) return undefined;
    const place = relative(folderPath, site.path).replaceAll(sep, '/');
    return isPrivateFolder(place) ? undefined : { ...site, place };
  } catch {
    return undefined; // it lies outside the project, or the project is gone
  }
}

/** Remembers the page that the student looks at: it tells which of several sites they mean. Never fails. */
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
    // Only a hint is lost.
  }
}

export async function readPreviewedEntry(workspaceRoot: string): Promise<string | undefined> {
  const { lastPreviewedPage } = await readNote(workspaceRoot, `${STATE_DIR}/${STATE_FILE}`);
  return typeof lastPreviewedPage === 'string' && lastPreviewedPage !== '' ? lastPreviewedPage : undefined;
}

/** The site folder that the project itself names, as long as it holds a site; empty for the whole project. */
export async function readDeclaredOutputDir(folderPath: string): Promise<string | undefined> {
  const { outputDir } = await readNote(folderPath, DEPLOY_CONFIG_FILE);
  if (typeof outputDir !== 'string') return undefined;
  const folder = normalizeDir(outputDir);
  if (folder === '.' || folder.split('/').includes('..') || isPrivateFolder(folder)) return undefined;
  return (await findEntryPage(folderPath, folder)) ? folder : undefined;
}

/** The folders with an entry page, the upper ones first. Nothing below such a folder counts. */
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
  for (const folder of pages.map(({ relPath }) => posix.dirname(relPath)).sort(byPlace)) {
    if (folder !== '.' && !sites.some((site) => `${folder}/`.startsWith(`${site}/`))) sites.push(folder);
  }
  return sites;
}

/** The site that was looked at last, else the one that changed last. */
export async function rankSites(folderPath: string, sites: readonly string[]): Promise<string> {
  const page = await readPreviewedEntry(folderPath);
  const seen = page?.slice(0, Math.max(0, page.lastIndexOf('/')));
  if (seen !== undefined && sites.includes(seen)) return seen;
  const dated = await Promise.all(
    sites.map(async (site) => {
      const entry = await findEntryPage(folderPath, site);
      return { site, changedAt: entry?.stamp.modifiedMs ?? 0 };
    }),
  );
  dated.sort((a, b) => b.changedAt - a.changedAt || byPlace(a.site, b.site));
  return dated[0]?.site ?? '';
}

/** By its path relative to the project. */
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

async function readNote(folderPath: string, relPath: string): Promise<Record<string, unknown>> {
  const note = await readProjectFile(folderPath, relPath, {
    maxBytes: MAX_NOTE_BYTES,
    isDenied: () => false,
  });
  try {
    const content: unknown = note.ok && JSON.parse(decodeText(note.bytes));
    return isRecord(content) ? content : {};
  } catch {
    return {}; // a broken note is no hint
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

/** Its name may be in capitals, as some disks allow; it goes online in small letters. */
function isEntryPage(relPath: string): boolean {
  return posix.basename(relPath).toLowerCase() === ENTRY_FILE;
}

function byPlace(a: string, b: string): number {
  return a.split('/').length - b.split('/').length || (a < b ? -1 : a > b ? 1 : 0);
}
