import { setMainLocale } from '@zolt/agent-runtime/i18n';
import type { McpServers } from '@zolt/agent-runtime/mcp/start';
import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import { killBackgroundShell, listBackgroundShells } from '@zolt/agent-runtime/tools/background-shells';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import type { HostManager } from './hosts/host-manager';
import { buildId } from './system/build-id';

/** What the page asks of the app itself and of the machine. */
export function appHandlers(shell: DesktopShell, hosts: HostManager, mcp: McpServers): ChannelHandlers {
  return {
    APP_INFO: () => ({
      version: shell.app.version,
      buildId,
      platform: process.platform,
      workspaceRoot: hosts.currentWorkspaceRoot,
    }),
    OPEN_EXTERNAL: (address) => openWebAddress(shell, address),
    LIST_BACKGROUND_SHELLS: () => listBackgroundShells(),
    KILL_BACKGROUND_SHELL: (id) => typeof id === 'string' && killBackgroundShell(id),
    GET_MCP_STATUS: async () => (await mcp.start()).status,
    SET_THEME(theme) {
      shell.theme.source = theme === 'light' || theme === 'dark' ? theme : 'system';
    },
    SET_LOCALE: (locale) => setMainLocale(String(locale)),
  };
}

async function openWebAddress({ outside }: DesktopShell, address: unknown): Promise<void> {
  if (typeof address !== 'string' || !URL.canParse(address)) return;
  if (!['http:', 'https:'].includes(new URL(address).protocol)) return;
  try {
    await outside.openUrl(address);
  } catch {
    // The page can do nothing about a system without a browser.
  }
}
