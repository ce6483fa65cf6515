import { failureError } from '@zolt/agent-protocol/failures';
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
import type { ImportFolderResult } from '@zolt/agent-runtime/protocol/projects';
import type { SyncHost } from '@zolt/agent-runtime/sync/sync-host';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { tildeify } from '../accounts/project-folders';
import type { SessionState } from '../accounts/session-state';
import type { HostReplacement } from '../hosts/host-replacement';
import {
  assertMayMove,
  followLinks,
  type ImportPlan,
  moveFolderIntoWorkspace,
  planImport,
  updateProjectLink,
} from './folder-import';

export interface ImportFolderServices {
  shell: DesktopShell;
  state: SessionState;
  replacement: HostReplacement;
  sync: SyncHost;
  sendToRenderer: SendToRenderer;
}

/** Moves a folder into the projects and opens it. Asks the student for a folder if none is given. */
export async function importFolder(
  services: ImportFolderServices,
  given?: string,
): Promise<ImportFolderResult> {
  const { shell, state } = services;
  const account = state.captureReadySession();
  const assertSameSession = () => {
    if (account.signal.aborted) throw failureError('session_changed', 'projectsLoading');
  };

  const chosen =
    given ??
    (await shell.dialogs.pickFolder({
      title: mt('dialog.importFolder.title'),
      buttonLabel: mt('dialog.importFolder.buttonLabel'),
    }));
  if (chosen === null) return { status: 'cancelled' };
  const folder = await followLinks(chosen, account.projectsBase);
  assertSameSession();

  const plan = planImport(folder, account.projectsBase);
  if (!plan.alreadyManaged) {
    const { executablePath, appDir, resourcesDir, userDataDir } = shell.app;
    await assertMayMove(plan, [executablePath, appDir, resourcesDir ?? appDir, userDataDir]);
    if (!(await confirmMove(shell, plan))) return { status: 'cancelled' };
    assertSameSession();
    await moveFolderIntoWorkspace(plan);
    await updateProjectLink(plan);
    assertSameSession();
  }
  await openFolder(services, plan.dest);
  assertSameSession();
  const workspaceRoot = plan.dest;
  return plan.alreadyManaged
    ? { status: 'opened', workspaceRoot }
    : { status: 'moved', workspaceRoot, from: plan.src };
}

/** Opens the folder and changes the active project. Otherwise the previous project would be published and saved. */
async function openFolder(
  { replacement, sync, sendToRenderer }: ImportFolderServices,
  folderPath: string,
): Promise<void> {
  const project = await sync.findProjectOf(folderPath);
  if (project) {
    await sync.setActiveProject(project);
    return;
  }
  if (sync.getActiveProject()) await sync.setActiveProject(null);
  await replacement.swapAgentWorkspace(folderPath);
  sendToRenderer('SYNC_STATUS_CHANGED', {
    kind: 'detached',
    projectId: null,
    folderPath,
    updatedAt: Date.now(),
  });
}

async function confirmMove({ dialogs }: DesktopShell, { src, dest }: ImportPlan): Promise<boolean> {
  const { button } = await dialogs.showMessage({
    kind: 'warning',
    message: mt('dialog.moveFolder.message'),
    detail: `${tildeify(src)}\n  →  ${tildeify(dest)}\n\n${mt('dialog.moveFolder.detail')}`,
    buttons: [mt('dialog.moveFolder.confirm'), mt('dialog.cancel')],
    defaultButton: 0,
    cancelButton: 1,
  });
  return button === 0;
}
