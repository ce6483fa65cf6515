import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import type { HostManager } from './hosts/host-manager';
import { type ImportFolderServices, importFolder } from './projects/import-folder';
import { revealInFolder } from './projects/reveal-in-folder';

export interface ProjectServices extends ImportFolderServices {
  hosts: HostManager;
}

/** What the page does with project folders. */
export function projectHandlers(services: ProjectServices): ChannelHandlers {
  const { shell, hosts } = services;
  return {
    IMPORT_FOLDER: () => importFolder(services),
    REVEAL_IN_FOLDER: (path) => revealInFolder(shell, hosts.currentWorkspaceRoot, path),
  };
}
