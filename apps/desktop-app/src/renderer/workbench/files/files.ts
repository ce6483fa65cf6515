import type { Needs, PageModule } from '../../page';
import { createPart } from '../../widgets/dom';
import { createFileTree } from './file-tree';

/** The drawer with the tree of the project's files. The tree follows changes in the folder. */
export interface Files {
  /** With `silent`, the old tree stays visible until the new one is loaded. */
  loadFileTree(options?: { silent?: boolean }): Promise<void>;
  /** Loads the tree if it was never loaded, or if files have changed while it was hidden. */
  ensureTreeLoaded(): void;
  /** Reads the open file again. */
  refreshViewedFileLive(): void;
  /** Updates the tree, the viewer and the preview after files have changed. */
  refreshFilesAfterTurn(): void;
  /** Focuses the row of a file. */
  focusRow(path: string): void;
  /** Clears the tree and the viewer, because another folder is open. */
  resetForFolder(): void;
}

const REFRESH_DELAY_MS = 120;

export function createFiles(
  page: Needs<'fileViewer' | 'pane' | 'place' | 'session' | 'stage'>,
): PageModule<Files> {
  const { zolt, t, el } = page;
  const tree = createFileTree({
    t,
    list: (path) => zolt.listWorkspaceDir(path),
    openFile: (path) => void page.fileViewer.openFile(path),
    async openInPreview(path) {
      await page.stage.openHtmlInPreview(path);
      if (!el.paneDrawer.hidden || !el.paneDrawer.contains(document.activeElement)) return;
      // The clicked button has disappeared with the drawer, so the focus moves to the selected tab.
      el.paneTabs.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
    },
    onToggle() {
      if (isBusy) void loadFileTree({ silent: true }); // the tree that is still loading lacks this change
    },
  });
  let isLoaded = false;
  let isBusy = false;
  let isStale = false;
  /** Set if the tree must load once more when the running load has ended. */
  let nextLoad: { silent: boolean } | undefined;
  let isRefreshScheduled = false;

  async function loadFileTree({ silent = false } = {}): Promise<void> {
    if (isBusy) {
      nextLoad = { silent: silent && (nextLoad?.silent ?? true) };
      return;
    }
    if (silent && page.fileViewer.openFilePath !== undefined) {
      isStale = true; // the open file stays, and the tree loads later
      return;
    }
    isBusy = true;
    isLoaded = true;
    isStale = false;
    try {
      await (silent ? replaceTree() : drawTree());
    } finally {
      isBusy = false;
    }
    const next = nextLoad;
    nextLoad = undefined;
    if (next) await loadFileTree(next);
  }

  async function drawTree(): Promise<void> {
    page.fileViewer.closeViewer();
    el.fileTree.replaceChildren(createPart('p', 'file-note', t('notes.loading')));
    await tree.fillDir('', 0, el.fileTree);
  }

  async function replaceTree(): Promise<void> {
    const next = createPart('div', '');
    await tree.fillDir('', 0, next);
    const focused = el.fileTree.querySelector<HTMLElement>(':focus');
    const { scrollTop } = el.fileTree;
    el.fileTree.replaceChildren(...next.childNodes);
    el.fileTree.scrollTop = scrollTop;
    if (focused?.dataset.path !== undefined) focusRow(focused.dataset.path, focused.className);
  }

  function focusRow(path: string, className = 'list-row'): void {
    const buttons = [...el.fileTree.getElementsByClassName(className)] as HTMLElement[];
    buttons.find(({ dataset }) => dataset.path === path)?.focus({ preventScroll: true });
  }

  function renderFilesRootLabel(): void {
    el.filesRoot.textContent = page.place.name ?? '';
    el.filesRoot.title = page.place.folder ?? '';
  }

  const isInSight = () => page.pane.isOpen && page.pane.activeTab === 'files';

  function scheduleFilesRefresh(): void {
    if (isRefreshScheduled) return;
    isRefreshScheduled = true;
    setTimeout(() => {
      isRefreshScheduled = false;
      if (!isInSight()) isStale = true;
      else void loadFileTree({ silent: true });
      refreshViewedFileLive();
    }, REFRESH_DELAY_MS);
  }

  function refreshViewedFileLive(): void {
    const { openFilePath } = page.fileViewer;
    if (isInSight() && openFilePath !== undefined)
      void page.fileViewer.openFile(openFilePath, { silent: true });
  }

  function refreshFilesAfterTurn(): void {
    scheduleFilesRefresh();
    page.stage.refreshPreviewAfterTurn();
  }

  return {
    verbs: {
      loadFileTree,
      ensureTreeLoaded() {
        if (!page.session.signedIn) return;
        if (!isLoaded) void loadFileTree();
        else if (isStale && page.fileViewer.openFilePath === undefined) void loadFileTree({ silent: true });
      },
      refreshViewedFileLive,
      refreshFilesAfterTurn,
      focusRow: (path) => focusRow(path),
      resetForFolder() {
        tree.closeEveryFolder();
        isLoaded = false;
        page.fileViewer.closeViewer();
        el.fileTree.replaceChildren();
      },
    },
    placeChanged: renderFilesRootLabel,
    start() {
      zolt.onWorkspaceFilesChanged(scheduleFilesRefresh);
      el.filesRefresh.addEventListener('click', () => void loadFileTree());
      el.filesOpenFolder.addEventListener('click', () => void zolt.revealInFolder(''));
    },
  };
}
