import { join } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import { type FoundFile, scanFolder } from '@zolt/sync-engine/project/folder-scan';
import type { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { isMissing, isOwnPath } from '@zolt/sync-engine/project/project-paths';
import { projectFiles } from '../project/project-files';
import { deniedFileNames, HISTORY_DIR } from '../tools/portable/workspace-policy';
import { DEFAULT_OUTPUT_CANDIDATES, DEPLOY_CONFIG_FILE, locateSite } from './deploy-root';

/** The files of a site that may be published, by their paths relative to the site's folder. */
export interface SiteFiles {
  files: FoundFile[];
  /** Returns undefined if the file was deleted meanwhile. */
  read(file: FoundFile, maxBytes: number): Promise<Uint8Array | undefined>;
}

const NEVER_AT_TOP: ReadonlySet<string> = new Set([HISTORY_DIR, DEPLOY_CONFIG_FILE]);
/**
 * Names of files with credentials, in lower case. Only whole names count, so that a page called "secret-level.html" is
 * published.
 */
const NEVER_PUBLISHED: ReadonlySet<string> = new Set([
  ...deniedFileNames,
  '.aws',
  '.envrc',
  '.git-credentials',
  '.netrc',
  '.npmrc',
  'credentials.json',
  'secrets.json',
  'service-account.json',
]);
const SECRET_FILE = /^\.env\.|^id_(ed25519|rsa)|\.(cert|key|p12|pem|pfx)$/i;

export async function openSite(
  folderPath: string,
  outputDir: string,
  ignorer: ZoltIgnorer,
): Promise<SiteFiles> {
  const site = locateSite(folderPath, outputDir);
  if (!site)
    throw failureError(
      outputDir === '' ? 'workspace_folder_missing' : `output_dir_missing: ${outputDir}`,
      'publishFolderGone',
    );

  const isLeftOut = (relPath: string, isFolder?: boolean) =>
    isNeverPublished(relPath) || ignorer.isIgnored(withoutBuildFolders(relPath), isFolder);
  const start = site.realRelPath === '' ? '' : `${site.realRelPath}/`;
  // Checks the real path again for each read, because a folder may have been replaced by a link since the scan.
  const contents = projectFiles(
    folderPath,
    (realPath) => !realPath.startsWith(start) || isLeftOut(realPath.slice(start.length)),
  );
  return {
    files: await scanFolder(site, { isIgnored: isLeftOut }),
    read: ({ relPath }, maxBytes) =>
      contents.read(join(site.path, relPath), maxBytes).catch((error) => {
        if (!isMissing(error)) throw error;
        return undefined;
      }),
  };
}

function isNeverPublished(relPath: string): boolean {
  const names = relPath.split('/');
  return isOwnPath(relPath) || NEVER_AT_TOP.has(names[0] ?? '') || names.some(hasCredentials);
}

function hasCredentials(name: string): boolean {
  return NEVER_PUBLISHED.has(name.toLowerCase()) || SECRET_FILE.test(name);
}

/**
 * Removes build folders such as "dist" from a path, because the ignore rules exclude such folders from sync. A site may
 * consist of them.
 */
function withoutBuildFolders(relPath: string): string {
  const names = relPath.split('/').filter((name) => !DEFAULT_OUTPUT_CANDIDATES.includes(name));
  return names.join('/');
}
