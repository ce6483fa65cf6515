import type { Needs, PageModule } from '../page';
import { createButton, createPart, setHidden } from '../widgets/dom';
import { createMenu } from '../widgets/menu';
import { normalizePreviewUrl, previewHostLabel } from './stage/preview-address';

/** The menu with actions for the page on the stage. */
export interface PaneMenu {
  readonly isAddressShown: boolean;
  renderPaneMenu(): void;
}

export function createPaneMenu(page: Needs<'pane' | 'picker' | 'servers' | 'stage'>): PageModule<PaneMenu> {
  const { zolt, el } = page;
  let isAddressShown = false;
  let drawnServers = '';

  const menu = createMenu({
    container: el.paneMenuAnchor,
    button: el.paneMore,
    menu: el.paneMenu,
    onOpen: () => page.pane.renderPane(),
  });

  function renderPaneMenu(): void {
    renderServers();
    el.paneBack.disabled = page.stage.navState?.canGoBack !== true;
    // The browser opens web pages, but no local files.
    el.paneOpenExternal.disabled = !page.stage.currentStageUrl()?.startsWith('http');
    el.panePick.ariaChecked = String(page.picker.isPicking);
    el.paneShowAddress.ariaChecked = String(isAddressShown);
    setHidden(el.paneStopServer, !page.stage.canStopServer);
  }

  /** Skips an unchanged list, because new items would lose the focus. */
  function renderServers(): void {
    const running = page.servers.runningPreviews();
    const activeId = page.servers.resolveActivePreview()?.id;
    const servers = JSON.stringify([activeId, running]);
    if (servers === drawnServers) return;
    drawnServers = servers;
    setHidden(el.paneServers, running.length < 2);
    const items = running.map(({ id, command, previewUrl }) => {
      const label = previewUrl ? previewHostLabel(previewUrl) : command;
      const item = createButton('menu-item', label, () => closeAnd(() => page.servers.chooseServer(id)));
      item.role = 'menuitemradio';
      item.ariaChecked = String(id === activeId);
      item.title = previewUrl ?? command;
      return item;
    });
    el.paneServers.replaceChildren(...items, createPart('hr', 'menu-separator'));
  }

  function closeAnd(act: () => void): void {
    menu.setOpen(false);
    act();
  }

  const items: readonly [HTMLElement, () => void][] = [
    [el.paneBack, () => zolt.previewGoBack()],
    [
      el.paneOpenExternal,
      () => {
        const address = page.stage.currentStageUrl();
        if (address !== undefined) void zolt.openExternalUrl(normalizePreviewUrl(address));
      },
    ],
    [el.panePick, () => page.picker.togglePickMode()],
    [
      el.paneShowAddress,
      () => {
        isAddressShown = !isAddressShown;
        page.pane.renderPane();
      },
    ],
    [el.paneStopServer, () => page.stage.stopServer()],
  ];

  return {
    verbs: {
      get isAddressShown() {
        return isAddressShown;
      },
      renderPaneMenu,
    },
    start() {
      for (const [item, act] of items) item.addEventListener('click', () => closeAnd(act));
    },
  };
}
