/** The stage shows the student's work or a lesson; the drawers stand beside it or over it. */
export type StageTab = 'work' | 'lesson';
export type DrawerTab = 'files' | 'notes';
export type PaneTab = StageTab | DrawerTab;

export interface PaneStageLayout {
  drawerOpen: boolean;
  /** The drawer takes the whole pane. */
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
  return tab === 'work' || tab === 'lesson';
}

export function isDrawerTab(tab: PaneTab): tab is DrawerTab {
  return !isStageTab(tab);
}

/** A lesson is gone when the page is loaded again. */
export function migratePaneTab(stored: string | undefined): PaneTab {
  return stored === 'files' || stored === 'notes' ? stored : 'work';
}
