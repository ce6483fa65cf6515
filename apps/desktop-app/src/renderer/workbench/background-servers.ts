import type { BackgroundShellSummary } from '@zolt/agent-runtime/protocol/app';
import type { Needs, PageModule } from '../page';
import { setHidden } from '../widgets/dom';
import { createIcon } from '../widgets/icons';
import { previewHostLabel } from './stage/preview-address';

/** The servers that the agent has started, in whatever folder. */
export interface Servers {
  runningPreviews(): readonly BackgroundShellSummary[];
  /** The one that the stage uses: of the open folder, unless the student has chosen another. */
  resolveActivePreview(): BackgroundShellSummary | undefined;
  chooseServer(id: string): void;
  stopServer(): void;
  renderPreviewChip(): void;
}

export function createServers(page: Needs<'pane' | 'place'>): PageModule<Servers> {
  const { zolt, t, el } = page;
  let shells: readonly BackgroundShellSummary[] | undefined;
  let chosen: { id: string; inFolder: string | undefined } | undefined;

  const runningPreviews = () => (shells ?? []).filter(({ status }) => status === 'running');

  function resolveActivePreview(): BackgroundShellSummary | undefined {
    const { folder } = page.place;
    const chosenId = chosen?.inFolder === folder ? chosen?.id : undefined;
    const own = runningPreviews().filter(
      (server) => server.id === chosenId || !folder || server.workspaceRoot === folder,
    );
    const withAddress = own.filter(({ previewUrl }) => previewUrl !== undefined);
    return withAddress.find(({ id }) => id === chosenId) ?? withAddress[0] ?? own[0];
  }

  function handleShells(now: readonly BackgroundShellSummary[]): void {
    const hadServer = runningPreviews().length > 0;
    shells = now;
    if (!hadServer && runningPreviews().length > 0 && page.pane.isLeftToApp) page.pane.revealWork();
    page.pane.renderPane();
  }

  function renderPreviewChip(): void {
    const running = runningPreviews();
    setHidden(el.previewMenu, running.length === 0);
    const address = running[0]?.previewUrl;
    let label = t('preview.countLabel', { n: running.length });
    if (running.length === 1) label = address ? previewHostLabel(address) : t('preview.running');
    el.previewPill.replaceChildren(createIcon('globe'), label);
    el.previewPill.ariaPressed = String(page.pane.isOpen && page.pane.activeTab === 'work');
  }

  return {
    verbs: {
      runningPreviews,
      resolveActivePreview,
      chooseServer(id) {
        chosen = { id, inFolder: page.place.folder };
        page.pane.renderPane();
      },
      stopServer() {
        const server = resolveActivePreview() ?? runningPreviews()[0];
        if (server) void zolt.killBackgroundShell(server.id);
      },
      renderPreviewChip,
    },
    start() {
      zolt.onBackgroundShellsChanged(handleShells);
      el.previewPill.addEventListener('click', () => {
        page.pane.setPaneTab('work', true);
        page.pane.setPreviewPaneOpen(true);
      });
      void zolt.listBackgroundShells().then(
        (listed) => {
          if (!shells) handleShells(listed); // what was told meanwhile is newer
        },
        () => undefined, // the next change brings the list
      );
    },
  };
}
