import type { BackgroundShellSummary } from '@zolt/agent-runtime/protocol/app';
import type { Needs, PageModule } from '../page';
import { setHidden } from '../widgets/dom';
import { createIcon } from '../widgets/icons';
import { previewHostLabel } from './stage/preview-address';

/** The servers that the agent has started. */
export interface Servers {
  /** Returns the running servers of the open folder. */
  runningPreviews(): readonly BackgroundShellSummary[];
  /** Returns the server that the student has chosen, or else the one whose page they most likely want to see. */
  resolveActivePreview(): BackgroundShellSummary | undefined;
  /** Returns the URL of the project's page. `startedUrl` is the URL of the server that the student has started. */
  pageUrl(startedUrl: string | undefined): string | undefined;
  chooseServer(id: string): void;
  stopServer(): void;
  renderPreviewChip(): void;
}

export function createServers(page: Needs<'pane' | 'place'>): PageModule<Servers> {
  const { zolt, t, el } = page;
  let shells: readonly BackgroundShellSummary[] | undefined;
  let chosenId: string | undefined;

  function runningPreviews(): BackgroundShellSummary[] {
    const { folder } = page.place;
    return (shells ?? []).filter(
      ({ status, workspaceRoot }) => status === 'running' && (!folder || workspaceRoot === folder),
    );
  }

  function resolveActivePreview(): BackgroundShellSummary | undefined {
    const own = runningPreviews().filter(({ id, serves }) => serves !== 'data' || id === chosenId);
    const withAddress = own.filter(({ previewUrl }) => previewUrl !== undefined);
    const ofPage = withAddress.find(({ serves }) => serves === 'page');
    return withAddress.find(({ id }) => id === chosenId) ?? ofPage ?? withAddress[0] ?? own[0];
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
      pageUrl(startedUrl) {
        const { id, serves, previewUrl } = resolveActivePreview() ?? {};
        const isSure = serves === 'page' || id === chosenId;
        return isSure ? (previewUrl ?? startedUrl) : (startedUrl ?? previewUrl);
      },
      chooseServer(id) {
        chosenId = id;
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
          if (!shells) handleShells(listed); // a list that arrived meanwhile is newer
        },
        () => undefined, // the next change sends the list again
      );
    },
  };
}
