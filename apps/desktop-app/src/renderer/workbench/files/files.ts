import type { Needs, PageModule } from '../../page';
import { createPart } from '../../widgets/dom';
import { createFileTree } from './file-tree';

/** The drawer with the project's files as a tree. It follows what happens in the folder. */
export interface Files {
  /** A silent load keeps the tree in sight until the new one can take its place. */
  loadFileTree(options?: { silent?: boolean }): Promise<void>;
  /** Loads the tree when it shows for the first time, or when files have changed out of sight. */
  ensureTreeLoaded(): void;
  /** Reads the file that shows again. */
  refreshViewedFileLive(): void;
  /** Something has changed files in the folder: shows it in the tree, the viewer and the preview. */
  refreshFilesAfterTurn(): void;
  /** Gives the focus to a file's row. */
  focusRow(path: string): void;
  /** Forgets all that belongs to the folder that was open before. */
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
      el.paneTabs.querySelector<HTMLElement>('[aria-selected="true"]')?.focus(); // the button has gone with the drawer
    },
    onToggle() {
      if (isBusy) void loadFileTree({ silent: true }); // the tree that is on its way does not know of it
    },
  });
  let isLoaded = false;
  let isBusy = false;
  let isStale = false;
  /** One more load has to follow the running one. */
  let owed: { silent: boolean } | undefined;
  let isRefreshBooked = false;

  async function loadFileTree({ silent = false } = {}): Promise<void> {
    if (isBusy) {
      owed = { silent: silent && (owed?.silent ?? true) };
      return;
    }
    if (silent && page.fileViewer.openFilePath !== undefined) {
      isStale = true; // the file that is being read stays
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
    const next = owed;
    owed = undefined;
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
    if (isRefreshBooked) return;
    isRefreshBooked = true;
    setTimeout(() => {
      isRefreshBooked = false;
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
