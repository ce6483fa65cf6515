/** A window narrower than this has no room for the sidebar. */
const SIDEBAR_AUTO_COLLAPSE_BELOW_PX = 1000;
const CHAT_COLUMN_MIN_PX = 420;
const SPLITTER_PX = 5;
const PREVIEW_PANE_MIN_PX = 280;
const PREVIEW_FRAC_MIN = 0.28;
const PREVIEW_FRAC_MAX = 0.72;
const PREVIEW_FRAC_DEFAULT = 0.5;
/** Below this the workbench shows the chat or the pane, never both. */
export const SINGLE_PANE_BELOW_PX = 860;

export interface SidebarState {
  collapsed: boolean;
  /** The app has collapsed it for want of room, not the student. */
  autoCollapsed: boolean;
  /** The student has opened or closed it since the page was loaded. */
  chosen: boolean;
  /** Beside it, chat and pane would not both have room. */
  isInTheWay: boolean;
}

/** Whether the pane is wanted, asked for each of the two layouts on its own. */
export interface PaneWish {
  /** Beside the chat, where both have room. */
  beside: boolean;
  /** In place of the chat, where only one of them has. */
  instead: boolean;
}

export interface WorkbenchPanes {
  /** There is room for only one of the two. */
  single: boolean;
  showChat: boolean;
  showPane: boolean;
  showSplitter: boolean;
  /** The pane's width, for the style of that name. */
  paneFlex: string;
}

/** Whether the sidebar has to be collapsed (true) or opened (false) now; nothing when it may stay as it is. */
export function sidebarAutoCollapseStep(
  windowWidth: number,
  { collapsed, autoCollapsed, chosen, isInTheWay }: SidebarState,
): boolean | undefined {
  if (isInTheWay) return collapsed ? undefined : true;
  if (windowWidth < SIDEBAR_AUTO_COLLAPSE_BELOW_PX) return collapsed || chosen ? undefined : true;
  return collapsed && autoCollapsed ? false : undefined;
}

/** The share of the workbench that the student may wish the pane to take. */
export function limitPreviewFrac(frac: number): number {
  if (!Number.isFinite(frac)) return PREVIEW_FRAC_DEFAULT;
  return Math.min(PREVIEW_FRAC_MAX, Math.max(PREVIEW_FRAC_MIN, frac));
}

/** The share that the pane gets: the chat keeps the width that it needs, then the pane its own. */
export function clampPreviewFrac(frac: number, workbenchWidth: number): number {
  const wanted = limitPreviewFrac(frac);
  if (!(workbenchWidth > 0)) return wanted;
  const most = Math.max(0, 1 - (CHAT_COLUMN_MIN_PX + SPLITTER_PX) / workbenchWidth);
  const least = Math.min(PREVIEW_PANE_MIN_PX / workbenchWidth, most);
  return Math.min(most, Math.max(least, wanted));
}

export function workbenchPanes(workbenchWidth: number, wish: PaneWish, previewFrac: number): WorkbenchPanes {
  const single = workbenchWidth > 0 && workbenchWidth < SINGLE_PANE_BELOW_PX;
  const showPane = single ? wish.instead : wish.beside;
  return {
    single,
    showChat: !single || !showPane,
    showPane,
    showSplitter: !single && showPane,
    paneFlex: single ? '1 1 100%' : `0 0 ${(previewFrac * 100).toFixed(3)}%`,
  };
}
