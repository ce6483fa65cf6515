import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import type {
  ConflictAnswer,
  ConflictDecision,
  ConflictPair,
  ConflictPolicy,
} from '@zolt/sync-engine/comparison/classification';

const DECISIONS = ['keep_local', 'keep_remote'] as const;

/** Asks the student which side of a file to keep that changed here and in the cloud. Without an answer, both stay. */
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

/** Where nobody can be asked, another computer's new file comes all the same. The rest waits until somebody can. */
export const resolveUnasked: ConflictPolicy = async ({ wasHere }) => (wasHere ? 'keep_both' : 'keep_remote');
