import { join } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import { type FoundFile, scanFolder } from '@zolt/sync-engine/project/folder-scan';
import type { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { isMissing, isOwnPath } from '@zolt/sync-engine/project/project-paths';
import { projectFiles } from '../project/project-files';
import { deniedFileNames, HISTORY_DIR } from '../tools/portable/workspace-policy';
import { DEFAULT_OUTPUT_CANDIDATES, DEPLOY_CONFIG_FILE, locateSite } from './deploy-root';

/** What of a site's folder may go online, by paths relative to that folder. */
export interface SiteFiles {
  files: FoundFile[];
  /** Undefined when the file is gone meanwhile. */
  read(file: FoundFile, maxBytes: number): Promise<Uint8Array | undefined>;
}

const NEVER_AT_TOP: ReadonlySet<string> = new Set([HISTORY_DIR, DEPLOY_CONFIG_FILE]);
/** Sign-in data, in any letter case. Only exact names, so that no page called "secret-level.html" is dropped. */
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
    isNeverPublished(relPath) || ignorer.isIgnored(outsideBuildFolders(relPath), isFolder);
  const start = site.place === '' ? '' : `${site.place}/`;
  // Links may stand on the way to a file by now, so the place where it really lies is judged once more.
  const contents = projectFiles(
    folderPath,
    (place) => !place.startsWith(start) || isLeftOut(place.slice(start.length)),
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
  return isOwnPath(relPath) || NEVER_AT_TOP.has(names[0] ?? '') || names.some(isSignInData);
}

function isSignInData(name: string): boolean {
  return NEVER_PUBLISHED.has(name.toLowerCase()) || SECRET_FILE.test(name);
}

/** Built files are left out of a sync, but a site may consist of them. */
function outsideBuildFolders(relPath: string): string {
  const names = relPath.split('/').filter((name) => !DEFAULT_OUTPUT_CANDIDATES.includes(name));
  return names.join('/');
}
