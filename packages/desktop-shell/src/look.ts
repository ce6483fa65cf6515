/** How the boxes and menus that the shell draws look and speak, so that they belong to the app. */
export interface ShellLook {
  /** CSS values; they can refer to custom properties of the window's page. */
  readonly font: string;
  readonly surface: string;
  readonly raisedSurface: string;
  readonly text: string;
  readonly mutedText: string;
  readonly line: string;
  readonly strongLine: string;
  /** The one button to press next, and the text on it. */
  readonly accent: string;
  readonly onAccent: string;
  readonly focusRing: string;
  readonly shadow: string;
  /** Asked each time, so that the texts follow the app's language. */
  textOf(key: ShellText): string;
}

export type ShellText =
  | 'cancel'
  | 'close'
  | 'choose'
  | 'folder.parent'
  | 'folder.new'
  | 'folder.newName'
  | 'folder.none'
  | 'folder.unreadable'
  | 'folder.notMade'
  | 'folder.elsewhere'
  | 'menu.about'
  | 'menu.quit'
  | 'menu.closeWindow'
  | 'menu.minimize'
  | 'menu.zoomWindow'
  | 'menu.toggleFullScreen'
  | 'menu.undo'
  | 'menu.redo'
  | 'menu.cut'
  | 'menu.copy'
  | 'menu.paste'
  | 'menu.delete'
  | 'menu.selectAll'
  | 'menu.reload'
  | 'menu.forceReload'
  | 'menu.toggleDevTools'
  | 'menu.actualSize'
  | 'menu.zoomIn'
  | 'menu.zoomOut'
  | 'window.stillEmpty';
