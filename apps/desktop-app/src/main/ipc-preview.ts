import { ensureDevPreview, stopDevPreview } from '@zolt/agent-runtime/dev-preview';
import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import { ensureStaticPreview, stopStaticPreview } from '@zolt/agent-runtime/static-preview';
import type { HostManager } from './hosts/host-manager';

/** What the page asks of the project's previews. */
export function previewHandlers(hosts: HostManager): ChannelHandlers {
  return {
    PREVIEW_STATIC_ENSURE: async () =>
      (await ensureStaticPreview(hosts.currentWorkspaceRoot)) ?? { url: null, hasIndex: false },
    PREVIEW_STATIC_STOP: stopStaticPreview,
    async PREVIEW_DEV_ENSURE() {
      return { url: null, ...(await ensureDevPreview(hosts.currentWorkspaceRoot)) };
    },
    PREVIEW_DEV_STOP: stopDevPreview,
  };
}
