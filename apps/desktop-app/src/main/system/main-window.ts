import { join } from 'node:path';
import { IPC_CHANNELS, type SendToRenderer } from '@zolt/agent-runtime/protocol';
import type { DesktopShell, ShellWindow, TitleBarOverlay, WindowOptions } from '@zolt/desktop-shell/shell';
import { openWebAddress } from './web-address';

export const DARK_WINDOW_BACKGROUND = '#171717';
export const LIGHT_WINDOW_BACKGROUND = '#f6f7f9';
const TITLE_BAR_HEIGHT_PX = 36;

/** The app's only window, and the connection to its page. */
export interface MainWindow {
  createWindow(): void;
  /** Loads the page, in this window and every later one. Call this once the page's requests can be answered. */
  showPage(): void;
  /** Brings the open window to the front. */
  focus(): void;
  /** Sends an event to the page. Holds events until the page has loaded, and keeps their order. */
  sendToRenderer: SendToRenderer;
  /** Sends an event to the page, or drops it while no page is loaded. */
  tellPage: SendToRenderer;
}

export interface MainWindowOptions {
  shell: DesktopShell;
  bridgeScript: string;
  platform: NodeJS.Platform;
}

export function createMainWindow({ shell, bridgeScript, platform }: MainWindowOptions): MainWindow {
  let window: ShellWindow | undefined;
  let pageMayLoad = false;
  let rendererReady = false;
  let pendingSends: { channel: string; payload: unknown }[] = [];

  function flushRendererSends(page: ShellWindow): void {
    const held = pendingSends;
    pendingSends = [];
    for (const { channel, payload } of held) page.send(channel, payload);
  }

  function loadPage(): void {
    const page = window;
    if (!page || !pageMayLoad) return;
    page.loadPage(join(shell.app.appDir, 'page', 'index.html')).catch((error) => {
      if (!page.isDestroyed()) console.error('[ZOLT] the page did not load:', error);
    });
  }

  function refreshBackground(): void {
    if (!window || window.isDestroyed()) return;
    window.setBackgroundColor(windowBackgroundColor(shell, platform));
    if (platform === 'win32') window.setTitleBarOverlay(titleBarOverlayOptions(shell));
  }

  return {
    createWindow() {
      const created = shell.windows.create({
        width: 1100,
        height: 760,
        minWidth: 720,
        minHeight: 480,
        title: 'Zolt',
        backgroundColor: windowBackgroundColor(shell, platform),
        bridgeScript,
        ...frameOptions(shell, platform),
      });
      window = created;
      created.on('loading', () => {
        rendererReady = false;
      });
      created.on('loaded', () => {
        rendererReady = true;
        flushRendererSends(created);
      });
      const stopFollowingTheme = shell.theme.onChange(refreshBackground);
      created.on('closed', () => {
        stopFollowingTheme();
        rendererReady = false;
        window = undefined;
      });
      const openOutside = (url: string) => void openWebAddress(shell, url);
      created.onNavigate(openOutside);
      created.onOpenRequest(openOutside);
      loadPage();
    },
    showPage() {
      pageMayLoad = true;
      loadPage();
    },
    focus() {
      if (window && !window.isDestroyed()) window.focus();
    },
    sendToRenderer(key, ...[payload]) {
      const channel = IPC_CHANNELS[key];
      if (rendererReady && window && !window.isDestroyed()) window.send(channel, payload);
      else pendingSends.push({ channel, payload });
    },
    tellPage: (key, ...[payload]) => window?.send(IPC_CHANNELS[key], payload),
  };
}

function frameOptions(shell: DesktopShell, platform: NodeJS.Platform): Partial<WindowOptions> {
  switch (platform) {
    case 'darwin':
      return { titleBar: 'hiddenInset', windowButtons: { x: 16, y: 18 } };
    case 'win32':
      return { titleBar: 'hidden', titleBarOverlay: titleBarOverlayOptions(shell), hideMenuBar: true };
    default:
      return {};
  }
}

export function windowBackgroundColor({ theme }: DesktopShell, platform: NodeJS.Platform): string {
  if (platform === 'win32' && theme.forcedColors) return opaque(theme.systemColor('window'));
  return theme.isDark ? DARK_WINDOW_BACKGROUND : LIGHT_WINDOW_BACKGROUND;
}

function titleBarOverlayOptions({ theme }: DesktopShell): TitleBarOverlay {
  const colors = theme.forcedColors
    ? { color: opaque(theme.systemColor('window')), symbolColor: opaque(theme.systemColor('window-text')) }
    : { color: '#00000000', symbolColor: theme.isDark ? '#ffffff' : '#1f1f1f' };
  return { ...colors, height: TITLE_BAR_HEIGHT_PX };
}

/** Removes the alpha value from #rrggbbaa. */
function opaque(color: string): string {
  return color.slice(0, 7);
}
