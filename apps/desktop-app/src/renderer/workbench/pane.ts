import type { Needs, PageModule } from '../page';
import { readStored, writeStored } from '../page-storage';
import { setHidden } from '../widgets/dom';
import { wireSplitter } from '../widgets/splitter';
import {
  type DrawerTab,
  isDrawerTab,
  isStageTab,
  migratePaneTab,
  type PaneStageLayout,
  type PaneTab,
  paneStageLayout,
  type StageTab,
} from './pane-stage';
import { createPaneTabRow } from './pane-tabs';
import {
  clampPreviewFrac,
  limitPreviewFrac,
  type PaneWish,
  type WorkbenchPanes,
  workbenchPanes,
} from './workbench-layout';

/** The pane beside the chat: whether it is open, how wide it is, and which of its tabs is chosen. */
export interface Pane {
  readonly isOpen: boolean;
  readonly activeTab: PaneTab;
  /** What the stage shows, also while a drawer is open. */
  readonly stageTab: StageTab;
  readonly isClosedByStudent: boolean;
  /** Whether the app may open and close the pane: the student has neither chosen a tab nor closed the pane. */
  readonly isLeftToApp: boolean;
  /** Renders the pane and its contents. Call this after changing anything that the pane shows. */
  renderPane(): void;
  setPreviewPaneOpen(open: boolean): void;
  setPaneTab(tab: PaneTab, userInitiated: boolean): void;
  isSinglePaneWidth(): boolean;
  /** Closes the pane if it takes the place of the chat. */
  uncoverChat(): void;
  stageLayoutNow(): PaneStageLayout;
  /** Opens the student's work unasked, as soon as the pane fits beside the chat. */
  revealWork(): void;
  /** Closes the pane while it has nothing to show, unless it was opened on request. */
  fold(): void;
}

/** The content of a tab that is not on the stage. */
interface Drawer {
  element: HTMLElement;
  /** Called whenever the pane is rendered with this drawer visible. */
  show(): void;
  refresh(): void;
}

const OPEN_KEY = 'zolt-preview-pane-open';
const FRAC_KEY = 'zolt-preview-pane-frac';
const TAB_KEY = 'zolt-pane-tab';

export function createPane(
  page: Needs<
    'column' | 'files' | 'notes' | 'paneMenu' | 'place' | 'servers' | 'sidebarLayout' | 'stage' | 'stageView'
  >,
): PageModule<Pane> {
  const { t, el } = page;
  const wish: PaneWish = { beside: isWantedBeside(), instead: false };
  let wantedFrac = limitPreviewFrac(Number.parseFloat(readStored(FRAC_KEY) ?? ''));
  let activeTab = migratePaneTab(readStored(TAB_KEY));
  let stageTab: StageTab = 'work';
  let hasPickedTab = isDrawerTab(activeTab);
  let isClosedByStudent = false;
  /** Whether the pane was opened on request. Then it stays open even without content. */
  let isOpenedOnRequest = false;
  let lastLayout: { width: number; single: boolean } | undefined;
  let shownFolder: string | undefined;

  const tabRow = createPaneTabRow(el.paneTabs, (tab) => {
    if (tab === 'work' && activeTab === 'work') page.stage.showWorkStage(true);
    else setPaneTab(tab, true);
  });

  const drawers: Readonly<Record<DrawerTab, Drawer>> = {
    files: {
      element: el.filesDrawer,
      show: () => page.files.ensureTreeLoaded(),
      refresh: () => void page.files.loadFileTree(),
    },
    notes: {
      element: el.notesDrawer,
      show: () => void page.notes.ensureNotesLoaded(),
      refresh: () => void page.notes.reloadNotes(),
    },
  };

  function currentWorkbenchPanes(): WorkbenchPanes {
    const { width } = el.workbench.getBoundingClientRect();
    const room = width + page.sidebarLayout.spareWidth;
    return workbenchPanes(room, wish, clampPreviewFrac(wantedFrac, width));
  }

  function applyPreviewFrac(frac: number): WorkbenchPanes {
    wantedFrac = limitPreviewFrac(frac);
    const panes = currentWorkbenchPanes();
    setHidden(el.chatColumn, !panes.showChat);
    setHidden(el.previewPane, !panes.showPane);
    setHidden(el.previewSplitter, !panes.showSplitter);
    el.previewPane.style.flex = panes.paneFlex;
    applyStageGeometry();
    page.column.updateFirstScreen();
    return panes;
  }

  const isOpen = () => currentWorkbenchPanes().showPane;
  const isSinglePaneWidth = () => currentWorkbenchPanes().single;

  const stageLayoutNow = () => paneStageLayout(el.previewPane.getBoundingClientRect().width, activeTab);

  function applyStageGeometry(): void {
    const { drawerOpen, drawerOverlays, stageVisible } = stageLayoutNow();
    setHidden(el.paneDrawer, !drawerOpen);
    setHidden(el.paneStage, !stageVisible);
    el.paneDrawer.classList.toggle('covers-stage', drawerOverlays);
  }

  function setPreviewPaneOpen(open: boolean): void {
    const hasFocus = el.chatColumn.contains(document.activeElement);
    isOpenedOnRequest = open;
    if (isSinglePaneWidth()) {
      wish.instead = open;
    } else {
      wish.beside = open;
      if (!open) isClosedByStudent = true;
      writeStored(OPEN_KEY, open ? '1' : '0');
    }
    renderPane();
    if (hasFocus && el.chatColumn.hidden) el.paneToggle.focus(); // this button leads back to the chat
  }

  function uncoverChat(): void {
    if (isSinglePaneWidth() && isOpen()) setPreviewPaneOpen(false);
  }

  function setPaneTab(tab: PaneTab, userInitiated: boolean): void {
    if (userInitiated) hasPickedTab = true;
    activeTab = tab;
    if (isStageTab(tab)) stageTab = tab;
    if (tab !== 'lesson') writeStored(TAB_KEY, tab);
    renderPane();
  }

  function renderPane(): void {
    if (!page.stage.hasLesson) {
      stageTab = 'work';
      if (activeTab === 'lesson') activeTab = 'work';
    }
    page.sidebarLayout.makeRoom();
    const { single, showPane } = applyPreviewFrac(wantedFrac);
    renderToggles(single, showPane);
    page.servers.renderPreviewChip();
    tabRow.render({
      active: activeTab,
      hasLesson: page.stage.hasLesson,
      hasServer: page.servers.runningPreviews().length > 0,
    });
    for (const [tab, { element }] of Object.entries(drawers)) setHidden(element, tab !== activeTab);
    if (showPane && isDrawerTab(activeTab)) drawers[activeTab].show();
    page.paneMenu.renderPaneMenu();
    page.stageView.renderStage(stageLayoutNow());
  }

  function renderToggles(single: boolean, isShown: boolean): void {
    el.paneToggle.ariaPressed = String(isShown);
    if (single) el.paneToggle.title = t(isShown ? 'header.stage.backToChat' : 'header.stage.show');
    else el.paneToggle.title = t(isShown ? 'pane.toggleClose' : 'pane.open');
    el.paneClose.title = t(single ? 'header.stage.backToChat' : 'pane.close');
  }

  function refresh(): void {
    if (isDrawerTab(activeTab)) drawers[activeTab].refresh();
    else page.stage.refresh();
  }

  function fitWorkbench(width: number): void {
    if (width === lastLayout?.width) return;
    const { single } = applyPreviewFrac(wantedFrac);
    const hasChanged = single !== lastLayout?.single;
    lastLayout = { width, single };
    if (hasChanged) {
      if (single)
        wish.beside &&= isWantedBeside(); // closes a pane that the app has opened against the student's choice
      else if (width > 0) movePaneBesideChat();
      renderPane();
    }
    page.stageView.scheduleReconcilePreviewView();
  }

  /** Keeps the pane open if it has replaced the chat: the window now has room for both. */
  function movePaneBesideChat(): void {
    wish.beside ||= wish.instead;
    wish.instead = false;
  }

  const isLeftToApp = () => !hasPickedTab && !isClosedByStudent;

  function revealWork(): void {
    activeTab = 'work';
    stageTab = 'work';
    wish.beside = true;
  }

  return {
    verbs: {
      get isOpen() {
        return isOpen();
      },
      get activeTab() {
        return activeTab;
      },
      get stageTab() {
        return stageTab;
      },
      get isClosedByStudent() {
        return isClosedByStudent;
      },
      get isLeftToApp() {
        return isLeftToApp();
      },
      renderPane,
      setPreviewPaneOpen,
      setPaneTab,
      isSinglePaneWidth,
      uncoverChat,
      stageLayoutNow,
      revealWork,
      fold() {
        if (!isOpenedOnRequest) wish.beside = false;
      },
    },
    start() {
      setHidden(el.paneToggle, false);
      el.paneToggle.addEventListener('click', () => setPreviewPaneOpen(!isOpen()));
      el.paneClose.addEventListener('click', () => {
        setPreviewPaneOpen(false);
        el.paneToggle.focus(); // the clicked button has disappeared with the pane
      });
      el.paneRefresh.addEventListener('click', refresh);
      wireSplitter({
        splitter: el.previewSplitter,
        place: () => el.previewPane.getBoundingClientRect().left,
        move(clientX) {
          const { right, width } = el.workbench.getBoundingClientRect();
          if (width > 0) applyPreviewFrac((right - clientX) / width);
        },
        onEnd: () => writeStored(FRAC_KEY, wantedFrac.toFixed(4)),
      });
      new ResizeObserver(([entry]) => fitWorkbench(entry?.contentRect.width ?? 0)).observe(el.workbench);
      renderPane();
    },
    signInChanged: renderPane,
    placeChanged() {
      const { folder } = page.place;
      const isAnother = shownFolder !== undefined && shownFolder !== folder;
      shownFolder = folder;
      if (isAnother) {
        uncoverChat(); // otherwise the pane, still empty for the new folder, would cover the chat
        page.files.resetForFolder();
        page.stage.resetForFolder();
      } else {
        renderPane(); // the stage knows now which servers belong to the folder
      }
    },
  };
}

/** False if the student has closed the pane, even before the page was loaded. */
const isWantedBeside = () => (readStored(OPEN_KEY) ?? '1') === '1';
