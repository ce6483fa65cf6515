import type { ShellLook, ShellText } from '../../look';
import type { AppMenu, MenuItem, MenuRole, ShellMenu } from '../../shell';
import { type MenuLine, menuCss, menuHtml } from './panel-html';
import type { PanelQueue } from './panel-queue';

export interface BrowserMenu extends ShellMenu {
  /** Runs the menu item of a shortcut that the page has not handled, such as "CmdOrCtrl+N". */
  press(key: string): void;
}

export interface MenuOptions {
  panels: PanelQueue;
  look: ShellLook;
  platform?: NodeJS.Platform;
  /** Carries out a standard menu item, such as "quit". */
  perform(role: OfferedRole): void;
}

/**
 * Standard menu items that a browser window supports, with their shortcuts. The browser handles the shortcuts itself,
 * except for Quit.
 */
const OFFERED_ROLES = {
  about: '',
  quit: 'CmdOrCtrl+Q',
  closeWindow: 'CmdOrCtrl+W',
  minimize: '',
  zoomWindow: '',
  toggleFullScreen: 'F11',
  undo: 'CmdOrCtrl+Z',
  redo: 'CmdOrCtrl+Shift+Z',
  cut: 'CmdOrCtrl+X',
  copy: 'CmdOrCtrl+C',
  paste: 'CmdOrCtrl+V',
  delete: '',
  selectAll: 'CmdOrCtrl+A',
  reload: 'CmdOrCtrl+R',
  forceReload: 'CmdOrCtrl+Shift+R',
  toggleDevTools: 'CmdOrCtrl+Shift+I',
  actualSize: 'CmdOrCtrl+0',
  zoomIn: 'CmdOrCtrl++',
  zoomOut: 'CmdOrCtrl+-',
} satisfies Partial<Record<MenuRole, string>>;

export type OfferedRole = keyof typeof OFFERED_ROLES;

export function createBrowserMenu({
  panels,
  look,
  perform,
  platform = process.platform,
}: MenuOptions): BrowserMenu {
  let menus: readonly AppMenu[] = [];

  function lineOf(item: MenuItem): MenuLine {
    if (item === 'separator') return item;
    if (!('role' in item)) return { label: item.label, accelerator: readableKey(item.accelerator, platform) };
    const role = item.role as OfferedRole;
    const label = look.textOf(`menu.${role}` satisfies ShellText);
    return { label, accelerator: readableKey(OFFERED_ROLES[role], platform) };
  }

  function choose(item: MenuItem | undefined): void {
    if (!item || item === 'separator') return;
    if ('role' in item) perform(item.role as OfferedRole);
    else item.click();
  }

  return {
    hasMenuBar: false,
    set(given) {
      menus = given.map((menu) => ({ ...menu, items: offeredItems(menu.items) }));
    },
    popup(id, x, y) {
      const items = menus.find((menu) => menu.id === id)?.items;
      if (!items?.length) return;
      const panel = { html: menuHtml(items.map(lineOf)), css: menuCss(look), at: { x, y } };
      panels
        .settle((ask) => ask(panel))
        .then(({ button }) => button !== '' && choose(items[Number(button)]))
        .catch((error) => console.error('The menu failed:', error));
    },
    press(key) {
      const items = menus.flatMap((menu) => menu.items);
      choose(items.find((item) => keyOf(item) === key));
    },
  };
}

/** Returns undefined for shortcuts that the browser handles itself. */
function keyOf(item: MenuItem): string | undefined {
  if (item === 'separator') return undefined;
  if ('click' in item) return item.accelerator;
  return item.role === 'quit' ? OFFERED_ROLES.quit : undefined;
}

/** Removes unsupported items, and separators that no longer stand between two items. */
function offeredItems(items: readonly MenuItem[]): MenuItem[] {
  const offered = items.filter(
    (item) => item === 'separator' || 'click' in item || item.role in OFFERED_ROLES,
  );
  return offered.filter(
    (item, index) =>
      item !== 'separator' || (index > 0 && ![undefined, 'separator'].includes(offered[index + 1] as string)),
  );
}

function readableKey(accelerator = '', platform: NodeJS.Platform): string {
  if (platform !== 'darwin') return accelerator.replace('CmdOrCtrl', 'Ctrl');
  return accelerator.replace('CmdOrCtrl+', '⌘').replace('Shift+', '⇧');
}
