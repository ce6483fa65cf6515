/** A window narrower than this has no room for the sidebar. */
const SIDEBAR_AUTO_COLLAPSE_BELOW_PX = 1000;

export interface SidebarState {
  collapsed: boolean;
  /** The window's width has collapsed it, not the student. */
  autoCollapsed: boolean;
  /** The student has opened or closed it since the page was loaded. */
  chosen: boolean;
}

/** Whether the sidebar has to be collapsed (true) or opened (false) now; nothing when it may stay as it is. */
export function sidebarAutoCollapseStep(
  windowWidth: number,
  { collapsed, autoCollapsed, chosen }: SidebarState,
): boolean | undefined {
  if (windowWidth < SIDEBAR_AUTO_COLLAPSE_BELOW_PX) return collapsed || chosen ? undefined : true;
  return collapsed && autoCollapsed ? false : undefined;
}
