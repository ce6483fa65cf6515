import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import type { HostManager } from './hosts/host-manager';
import { revealInFolder } from './system/reveal-in-folder';

/** What the page does with the open project's folder. */
export function projectHandlers(shell: DesktopShell, hosts: HostManager): ChannelHandlers {
  return {
    REVEAL_IN_FOLDER: (path) => revealInFolder(shell, hosts.currentWorkspaceRoot, path),
  };
}
