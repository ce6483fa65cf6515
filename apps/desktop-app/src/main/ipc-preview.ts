import { isRecord } from '@zolt/agent-protocol/records';
import {
  detectDevCommand,
  ensureDevPreview,
  startedServerOf,
  stopDevPreview,
} from '@zolt/agent-runtime/preview/dev-preview';
import { ensureStaticPreview, stopStaticPreview } from '@zolt/agent-runtime/preview/static-preview';
import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import type { PreviewBounds } from '@zolt/agent-runtime/protocol/preview';
import { startShellSandbox } from '@zolt/agent-runtime/tools/shell/shell-sandbox';
import type { Services } from './services';

/** Handles the page's requests about the project's previews. */
export function previewHandlers({
  hosts,
  preview: view,
  userDataDir,
  pageLoaded,
}: Pick<Services, 'hosts' | 'preview' | 'userDataDir' | 'pageLoaded'>) {
  return {
    async PREVIEW_STATIC_ENSURE(opened) {
      const root = hosts.currentWorkspaceRoot;
      const preview = await ensureStaticPreview(root);
      if (!preview) return { url: null, hasIndex: false };
      const dev = await detectDevCommand(root);
      // In a Vite project, index.html needs the dev server and stays blank without it.
      const isVite = dev?.isVite === true;
      const isGone = await isMissing(opened, preview.url);
      const devUrl = startedServerOf(root);
      return {
        url: preview.url,
        hasIndex: preview.hasIndex && !isVite,
        ...(isGone && { isGone }),
        ...(dev && { hasServerScript: true }),
        ...(isVite && { isServerLive: true }),
        ...(devUrl && { devUrl }),
      };
    },
    PREVIEW_STATIC_STOP: stopStaticPreview,
    async PREVIEW_DEV_ENSURE() {
      return { url: null, ...(await ensureDevPreview(hosts.currentWorkspaceRoot, userDataDir)) };
    },
    PREVIEW_DEV_STOP: stopDevPreview,
    async PREVIEW_DEV_CONFINED() {
      await pageLoaded; // starting the sandbox earlier would slow down the page's start
      const sandbox = await startShellSandbox({ workspaceRoot: hosts.currentWorkspaceRoot, userDataDir });
      return sandbox.status.active;
    },
    PREVIEW_VIEW_SHOW(request) {
      if (!isRecord(request) || typeof request.url !== 'string' || !isBounds(request.bounds)) return;
      const { url, bounds, home, isChosen, name, isEntered } = request;
      view.showPreviewView(url, bounds, {
        home: home === true,
        isChosen: isChosen === true,
        name: typeof name === 'string' ? name : '',
        isEntered: isEntered === true,
      });
    },
    PREVIEW_VIEW_HIDE: view.hidePreviewView,
    PREVIEW_VIEW_BOUNDS(bounds) {
      if (isBounds(bounds)) view.setPreviewViewBounds(bounds);
    },
    PREVIEW_VIEW_RELOAD: (what) => view.reloadPreviewView(what === 'work' ? what : undefined),
    PREVIEW_PICK_TOGGLE: (on) => view.setPreviewPickMode(on === true),
    PREVIEW_NAV_BACK: view.previewGoBack,
    PREVIEW_NAV_FORWARD: view.previewGoForward,
  } satisfies Partial<ChannelHandlers>;
}

async function isMissing(page: unknown, previewUrl: string): Promise<boolean> {
  if (typeof page !== 'string' || !page.startsWith(previewUrl)) return false;
  const answer = await fetch(page, { method: 'HEAD' }).catch(() => undefined); // fails if another folder is open now
  return answer?.status === 404;
}

function isBounds(value: unknown): value is PreviewBounds {
  return isRecord(value) && ['x', 'y', 'width', 'height'].every((name) => Number.isFinite(value[name]));
}
