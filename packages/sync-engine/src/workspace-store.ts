import { homedir } from 'node:os';
import { join } from 'node:path';

/** ".zolt/workspace.json": which platform project a folder belongs to. */
export interface WorkspaceMeta {
  projectId: string;
  /** The slug when the folder was made. The folder's own name is what counts. */
  slug: string;
  name: string;
  template: string;
  visibility: string;
  /** ISO 8601 times of the last push and pull that succeeded. */
  lastPushedAt: string | null;
  lastPulledAt: string | null;
  metaVersion: number;
}

/** ".zolt/sync-manifest.json": what folder and platform last agreed on, by relative path. */
export interface BaseManifest {
  manifestVersion: number;
  files: Record<string, ManifestEntry>;
}

export interface ManifestEntry {
  /** SHA-256 of the file's bytes on disk, in lower-case hexadecimal. */
  hash: string;
  remoteUpdatedAt: string;
}

/** One folder of a projects root. */
export interface LocalProject {
  /** The folder's name. */
  slug: string;
  folderPath: string;
  /** Null when the folder belongs to no platform project. */
  meta: WorkspaceMeta | null;
}

export const META_VERSION = 1;
export const MANIFEST_VERSION = 1;

/** The folder "zolt-projects" at home, which holds a folder for each account. */
export function getDefaultWorkspaceRoot(): string {
  return join(homedir(), 'zolt-projects');
}
