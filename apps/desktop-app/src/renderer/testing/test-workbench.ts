import { vi } from 'vitest';
import type { Bridge } from '../../window-bridge/bridge';
import '../styles/index.css';
import type { Place } from '../projects/place';
import { createTestPage, install } from './test-page';

const MODULES = [
  'notes',
  'files',
  'fileViewer',
  'fileDrop',
  'paneMenu',
  'servers',
  'stage',
  'stageView',
  'picker',
  'pane', // renders the modules above
] as const;

/** Creates a page with a real pane, in a workbench of the given width. */
export function createTestWorkbench(zolt: Partial<Bridge>, width = 1400) {
  const place = { folder: '/p/one', project: undefined as Place['project'], name: 'one' };
  const session = { signedIn: true, activeClientId: 'c' };
  const page = createTestPage({
    zolt: {
      requestAppInfo: vi.fn(async () => ({
        version: '1',
        buildId: '',
        platform: 'linux',
        workspaceRoot: '/p/one',
        portalUrl: 'https://qarn.example/portal',
        appsHost: 'apps.example',
      })),
      listBackgroundShells: async () => [],
      ensureStaticPreview: async () => ({ url: 'http://127.0.0.1:9/', hasIndex: true }),
      listWorkspaceDir: async (path) => ({ path: path ?? '', entries: [], truncated: false }),
      ...zolt,
    },
    session,
    place,
  });
  page.el.chatScreen.hidden = false;
  page.el.chatScreen.style.width = `${width}px`;
  page.el.sidebar.hidden = true;
  page.el.sidebarSplitter.hidden = true;
  for (const name of MODULES) install(page, name);
  return { page, session, place, resize: (px: number) => (page.el.chatScreen.style.width = `${px}px`) };
}
