import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
import type { AppMenu, DesktopShell, MenuItem, MenuRole } from '@zolt/desktop-shell/shell';
import type { AppConfig } from '../config';

/** Menus in the page's title bar, for desktops without a menu bar. */
const SUBMENU_IDS: readonly unknown[] = ['file', 'edit', 'view', 'window', 'help'];

export interface AppMenuOptions {
  shell: DesktopShell;
  config: Pick<AppConfig, 'webUrl' | 'feedbackAddress'>;
  platform: NodeJS.Platform;
  /** Tells the open page which item was chosen. */
  tellPage: SendToRenderer;
}

/** Installs the application menu in the main process's current language. */
export function installAppMenu(options: AppMenuOptions): void {
  options.shell.menu.set(buildTemplate(options));
}

/** Opens one menu at a position in the window, rounded to whole pixels. Ignores invalid requests. */
export function popupTitlebarSubmenu(
  { menu }: DesktopShell,
  submenuId: unknown,
  x: unknown,
  y: unknown,
): void {
  if (!SUBMENU_IDS.includes(submenuId) || !Number.isFinite(x) || !Number.isFinite(y)) return;
  menu.popup(submenuId as string, Math.round(x as number), Math.round(y as number));
}

export function buildTemplate({ shell, config, platform, tellPage }: AppMenuOptions): AppMenu[] {
  const isMac = platform === 'darwin';
  const open = (url: string) => () => {
    shell.outside.openUrl(url).catch((error) => console.warn('[ZOLT] address not opened:', error));
  };
  const feedbackMail = `mailto:${config.feedbackAddress}?subject=${encodeURIComponent('Zolt 피드백')}`;

  const appMenu: AppMenu = {
    id: 'app',
    label: shell.app.name,
    items: roles('about', '-', 'services', '-', 'hide', 'hideOthers', 'showAll', '-', 'quit'),
  };
  return [
    ...(isMac ? [appMenu] : []),
    {
      id: 'file',
      label: 'File',
      items: [
        {
          label: mt('menu.newConversation'),
          accelerator: 'CmdOrCtrl+N',
          click: () => tellPage('MENU_ACTION', 'new-conversation'),
        },
        {
          label: mt('menu.openFolder'),
          accelerator: 'CmdOrCtrl+O',
          click: () => tellPage('MENU_ACTION', 'open-folder'),
        },
        ...roles('-', isMac ? 'closeWindow' : 'quit'),
      ],
    },
    {
      id: 'edit',
      label: 'Edit',
      items: [
        ...roles('undo', 'redo', '-', 'cut', 'copy', 'paste'),
        ...(isMac ? roles('pasteAndMatchStyle', 'delete', 'selectAll') : roles('delete', '-', 'selectAll')),
      ],
    },
    {
      id: 'view',
      label: 'View',
      items: [
        ...roles('reload', 'forceReload', 'toggleDevTools', '-'),
        ...roles('actualSize', 'zoomIn', 'zoomOut', '-', 'toggleFullScreen'),
      ],
    },
    {
      id: 'window',
      label: 'Window',
      items: roles('minimize', 'zoomWindow', ...(isMac ? [] : ['closeWindow' as const])),
    },
    {
      id: 'help',
      label: 'Help',
      items: [
        { label: mt('menu.openZoltSite'), click: open(config.webUrl) },
        { label: mt('menu.sendFeedback'), click: open(feedbackMail) },
        ...(isMac ? [] : roles('-', 'about')),
      ],
    },
  ];
}

/** Creates standard menu items; "-" stands for a separator. */
function roles(...names: (MenuRole | '-')[]): MenuItem[] {
  return names.map((role) => (role === '-' ? 'separator' : { role }));
}
