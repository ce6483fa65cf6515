import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import type {
  ConflictAnswer,
  ConflictDecision,
  ConflictPair,
  ConflictPolicy,
} from '@zolt/sync-engine/comparison/classification';

const DECISIONS = ['keep_local', 'keep_remote'] as const;

/**
 * Asks the student whether to keep the local or the cloud version of a conflicting file. Without an answer, keeps both.
 */
export async function resolveConflict(
  { dialogs }: Pick<DesktopShell, 'dialogs'>,
  pair: ConflictPair,
  signal: AbortSignal,
): Promise<ConflictDecision | ConflictAnswer> {
  const { relPath, local, wasHere } = pair;
  if (!wasHere) return resolveUnasked(pair);
  const box = {
    kind: 'warning',
    title: mt('conflict.title'),
    message: mt('conflict.message', { relPath }),
    detail: mt(local ? 'conflict.detailBoth' : 'conflict.detailLocalDeleted'),
    buttons: [mt('conflict.keepLocal'), mt('conflict.keepRemote')],
    defaultButton: 1,
    checkbox: mt('conflict.forAll'),
  } as const;
  const { button, isChecked } = await dialogs.showMessage(box, signal);
  const decision = DECISIONS[button ?? -1];
  return decision ? { decision, isForAll: isChecked } : 'keep_both';
}

/** Resolves a conflict without asking: accepts another computer's new files, and leaves other conflicts for later. */
export const resolveUnasked: ConflictPolicy = async ({ wasHere }) => (wasHere ? 'keep_both' : 'keep_remote');
