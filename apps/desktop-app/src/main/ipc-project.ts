import {
  importWorkspaceFiles,
  listWorkspaceDir,
  readWorkspaceFile,
} from '@zolt/agent-runtime/project/workspace-files';
import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import type { HostManager } from './hosts/host-manager';
import { type ImportFolderServices, importFolder } from './projects/import-folder';
import { revealInFolder } from './projects/reveal-in-folder';

export interface ProjectServices extends ImportFolderServices {
  hosts: HostManager;
}

/** Handles the page's requests about project folders and files. */
export function projectHandlers(services: ProjectServices) {
  const { shell, hosts } = services;
  return {
    IMPORT_FOLDER: (path) => importFolder(services, typeof path === 'string' ? path : undefined),
    WORKSPACE_LIST_DIR: (path) => listWorkspaceDir(hosts.currentWorkspaceRoot, textOf(path)),
    WORKSPACE_READ_FILE: (path) => readWorkspaceFile(hosts.currentWorkspaceRoot, textOf(path)),
    WORKSPACE_IMPORT_FILES: (files) => importWorkspaceFiles(hosts.currentWorkspaceRoot, files),
    REVEAL_IN_FOLDER: (path) => revealInFolder(shell, hosts.currentWorkspaceRoot, path),
  } satisfies Partial<ChannelHandlers>;
}

/** Returns "", the path of the project folder, if the value is not a string. */
function textOf(path: unknown): string {
  return typeof path === 'string' ? path : '';
}
