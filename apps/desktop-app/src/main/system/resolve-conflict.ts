import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import type {
  ConflictAnswer,
  ConflictPair,
  ConflictPolicy,
} from '@zolt/sync-engine/comparison/classification';

/** Asks the student which side of a file to keep that changed here and in the cloud. */
export async function resolveConflict(
  { dialogs }: DesktopShell,
  { relPath, local }: ConflictPair,
): Promise<ConflictAnswer> {
  const { button, isChecked } = await dialogs.showMessage({
    kind: 'warning',
    title: mt('conflict.title'),
    message: mt('conflict.message', { relPath }),
    detail: mt(local ? 'conflict.detailBoth' : 'conflict.detailLocalDeleted'),
    buttons: [mt('conflict.keepLocal'), mt('conflict.keepRemote')],
    defaultButton: 1,
    cancelButton: 1,
    checkbox: mt('conflict.forAll'),
  });
  return { decision: button === 0 ? 'keep_local' : 'keep_remote', isForAll: isChecked };
}

/** Where nobody can be asked: no work on this computer is replaced, and nothing is deleted in the cloud. */
export const resolveUnasked: ConflictPolicy = async ({ local }) => (local ? 'keep_local' : 'keep_remote');
