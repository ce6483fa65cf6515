import { isRecord } from '@zolt/agent-protocol/records';
import { fetchUsage, fetchUserProfile } from '@zolt/agent-runtime/accounts/profile';
import { setMainLocale } from '@zolt/agent-runtime/i18n/main-texts';
import type { McpServers } from '@zolt/agent-runtime/mcp/start';
import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import type { UserProfile } from '@zolt/agent-runtime/protocol/app';
import type { ServiceAccess } from '@zolt/agent-runtime/service-client';
import { killBackgroundShell, listBackgroundShells } from '@zolt/agent-runtime/tools/shell/background-shells';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import type { Account, SessionState } from './accounts/session-state';
import type { Stores } from './accounts/stores';
import type { AppConfig } from './config';
import type { HostManager } from './hosts/host-manager';
import { popupTitlebarSubmenu } from './system/app-menu';
import { buildId } from './system/build-id';
import { feedbackRefused, submitFeedback } from './system/feedback';
import type { AppUpdater } from './system/updater';
import { openWebAddress } from './system/web-address';

export interface AppServices {
  shell: DesktopShell;
  config: AppConfig;
  state: SessionState;
  stores: Stores;
  hosts: HostManager;
  mcp: McpServers;
  updater: AppUpdater;
  /** Rebuilds the menu in the main process's language. */
  installMenu(): void;
}

/** Handles the page's requests about the app, the account and the computer. */
export function appHandlers(services: AppServices) {
  const { shell, config, state, stores, hosts, mcp, updater, installMenu } = services;
  const { version } = shell.app;

  const cloudOf = ({ token }: Account): ServiceAccess => ({ baseUrl: config.cloudUrl, token });

  /** Fetches the profile. Also stores the account id if the sign-in could not get it. */
  async function profileOf(account: Account): Promise<UserProfile | null> {
    const profile = await fetchUserProfile(cloudOf(account));
    if (account.signal.aborted) return null;
    if (account.accountId === null && profile?.accountId) {
      stores.accounts.rememberAccountId(account.token, profile.accountId);
    }
    return profile;
  }

  return {
    APP_INFO: () => ({
      version,
      buildId,
      platform: process.platform,
      menusInPage: !shell.menu.hasMenuBar,
      workspaceRoot: hosts.currentWorkspaceRoot,
      portalUrl: `${config.webUrl}/portal`,
      appsHost: config.appsHostDomain,
    }),
    SET_THEME(theme) {
      shell.theme.source = theme === 'light' || theme === 'dark' ? theme : 'system';
    },
    SET_LOCALE(locale) {
      setMainLocale(String(locale));
      installMenu();
    },

    async GET_USAGE() {
      const account = state.readyAccount;
      if (!account) return null;
      // Tries again to get the account id. The page requests the usage after every turn.
      if (account.accountId === null) void profileOf(account);
      return fetchUsage(cloudOf(account));
    },
    async GET_PROFILE() {
      const account = state.readyAccount;
      return account ? profileOf(account) : null;
    },
    async FEEDBACK_SUBMIT(given) {
      const account = state.readyAccount;
      const message = typeof given === 'string' ? given.trim() : '';
      if (!account) return feedbackRefused('not_signed_in');
      return message
        ? submitFeedback(cloudOf(account), { message, appVersion: version })
        : feedbackRefused('empty_message');
    },

    POPUP_APP_MENU(request) {
      if (isRecord(request)) popupTitlebarSubmenu(shell, request.submenuId, request.x, request.y);
    },
    APPLY_UPDATE: updater.applyUpdate,
    OPEN_EXTERNAL: (address) => openWebAddress(shell, address),

    GET_MCP_STATUS: async () => (await mcp.start()).status,
    LIST_BACKGROUND_SHELLS: () => listBackgroundShells(),
    KILL_BACKGROUND_SHELL: (id) => typeof id === 'string' && killBackgroundShell(id),
  } satisfies Partial<ChannelHandlers>;
}
