import { isOneOf } from '@zolt/agent-protocol/records';

/** The stage shows the student's work or a lesson. A drawer opens beside the stage or covers it. */
const STAGE_TABS = ['work', 'lesson'] as const;
const DRAWER_TABS = ['files', 'notes'] as const;
export type StageTab = (typeof STAGE_TABS)[number];
export type DrawerTab = (typeof DRAWER_TABS)[number];
export type PaneTab = StageTab | DrawerTab;

/** All tabs of the pane. Each has a button in the markup. */
export const PANE_TABS: readonly PaneTab[] = [...STAGE_TABS, ...DRAWER_TABS];

export interface PaneStageLayout {
  drawerOpen: boolean;
  /** Whether the drawer covers the whole pane. */
  drawerOverlays: boolean;
  stageVisible: boolean;
}

/** A pane that is at least this wide shows a drawer beside the stage. */
const PANE_SIDE_BY_SIDE_MIN_PX = 700;

export function paneStageLayout(paneWidth: number, tab: PaneTab): PaneStageLayout {
  const drawerOpen = isDrawerTab(tab);
  const drawerOverlays = drawerOpen && !(paneWidth >= PANE_SIDE_BY_SIDE_MIN_PX);
  return { drawerOpen, drawerOverlays, stageVisible: !drawerOverlays };
}

export function isStageTab(tab: PaneTab): tab is StageTab {
  return isOneOf(STAGE_TABS, tab);
}

export function isDrawerTab(tab: PaneTab): tab is DrawerTab {
  return isOneOf(DRAWER_TABS, tab);
}

/** Returns the tab to show after a page load. Lessons do not survive a reload. */
export function migratePaneTab(stored: string | undefined): PaneTab {
  return isOneOf(DRAWER_TABS, stored) ? stored : 'work';
}
