import type { DevToolsPipe } from './devtools-pipe';
import type { PageTarget } from './page-target';
import type { OfferedRole } from './panels/menu';

/** Menu items that act on the window or its page. */
export type WindowRole = Exclude<OfferedRole, 'about' | 'quit' | 'closeWindow'>;

export async function performInWindow(
  role: WindowRole,
  page: PageTarget,
  devTools: DevToolsPipe,
): Promise<void> {
  switch (role) {
    case 'reload':
    case 'forceReload':
      await page.ask('Page.reload', { ignoreCache: role === 'forceReload' });
      return;
    case 'toggleDevTools':
      await devTools.send('Target.openDevTools', { targetId: page.frameId });
      return;
    case 'actualSize':
    case 'zoomIn':
    case 'zoomOut': {
      const { code, keyCode } = ZOOM_KEYS[role];
      await page.ask('Input.dispatchKeyEvent', {
        type: 'rawKeyDown',
        modifiers: process.platform === 'darwin' ? COMMAND : CONTROL,
        code,
        windowsVirtualKeyCode: keyCode,
        nativeVirtualKeyCode: keyCode, // without this code, the browser passes the key on to the page
      });
      return;
    }
    case 'minimize':
    case 'zoomWindow':
    case 'toggleFullScreen': {
      const target = { targetId: page.frameId };
      const { windowId, bounds } = await devTools.send<BrowserBounds>('Browser.getWindowForTarget', target);
      const wanted = WINDOW_STATES[role];
      const windowState = bounds.windowState === wanted ? 'normal' : wanted;
      await devTools.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
      return;
    }
    default:
      // Runs the browser's editing command, as if the user had pressed its shortcut.
      await page.ask('Input.dispatchKeyEvent', { type: 'keyDown', commands: [role] });
  }
}

/** Modifier keys in the DevTools protocol. */
const CONTROL = 2;
const COMMAND = 4;
const ZOOM_KEYS = {
  actualSize: { code: 'Digit0', keyCode: 48 },
  zoomIn: { code: 'Equal', keyCode: 187 },
  zoomOut: { code: 'Minus', keyCode: 189 },
};
const WINDOW_STATES = { minimize: 'minimized', zoomWindow: 'maximized', toggleFullScreen: 'fullscreen' };

interface BrowserBounds {
  windowId: number;
  bounds: { windowState: string };
}
