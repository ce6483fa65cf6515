/**
 * Styles and texts that make the shell's own dialogs and menus match the app. The styles are CSS values, and can use
 * custom properties of the window's page, such as `var(--text)`.
 */
export interface ShellLook {
  readonly font: string;
  readonly surface: string;
  readonly raisedSurface: string;
  readonly text: string;
  readonly mutedText: string;
  readonly line: string;
  readonly strongLine: string;
  /** Background of the main button. `onAccent` is the colour of its text. */
  readonly accent: string;
  readonly onAccent: string;
  readonly focusRing: string;
  readonly shadow: string;
  /** Called each time a text is shown, because the app's language can change. */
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
