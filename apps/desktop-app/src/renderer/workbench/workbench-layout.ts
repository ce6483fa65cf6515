/** A window narrower than this has no room for the sidebar. */
const SIDEBAR_AUTO_COLLAPSE_BELOW_PX = 1000;
const CHAT_COLUMN_MIN_PX = 420;
const SPLITTER_PX = 5;
const PREVIEW_PANE_MIN_PX = 280;
const PREVIEW_FRAC_MIN = 0.28;
const PREVIEW_FRAC_MAX = 0.72;
const PREVIEW_FRAC_DEFAULT = 0.5;
/** A workbench narrower than this shows the chat or the pane, never both. */
export const SINGLE_PANE_BELOW_PX = 860;

export interface SidebarState {
  collapsed: boolean;
  /** Whether the app has collapsed the sidebar for lack of space. */
  autoCollapsed: boolean;
  /** Whether the student has opened or closed the sidebar since the page was loaded. */
  chosen: boolean;
  /** Whether chat and pane do not both fit beside the sidebar. */
  isInTheWay: boolean;
}

/** Whether the pane should be open, for wide and for narrow windows. */
export interface PaneWish {
  /** Beside the chat, if both fit. */
  beside: boolean;
  /** In place of the chat, if only one of them fits. */
  instead: boolean;
}

export interface WorkbenchPanes {
  /** Whether only one of chat and pane fits. */
  single: boolean;
  showChat: boolean;
  showPane: boolean;
  showSplitter: boolean;
  /** The pane's width as a value for the CSS property `flex`. */
  paneFlex: string;
}

/** Returns true to collapse the sidebar, false to open it, and undefined to leave it as it is. */
export function sidebarAutoCollapseStep(
  windowWidth: number,
  { collapsed, autoCollapsed, chosen, isInTheWay }: SidebarState,
): boolean | undefined {
  if (isInTheWay) return collapsed ? undefined : true;
  if (windowWidth < SIDEBAR_AUTO_COLLAPSE_BELOW_PX) return collapsed || chosen ? undefined : true;
  return collapsed && autoCollapsed ? false : undefined;
}

/** Limits the share of the workbench that the student can choose for the pane. */
export function limitPreviewFrac(frac: number): number {
  if (!Number.isFinite(frac)) return PREVIEW_FRAC_DEFAULT;
  return Math.min(PREVIEW_FRAC_MAX, Math.max(PREVIEW_FRAC_MIN, frac));
}

/** Returns the pane's share. If space is short, the chat's minimum width wins over the pane's. */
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
