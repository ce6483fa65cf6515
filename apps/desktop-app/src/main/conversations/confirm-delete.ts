/*
 * Asks for confirmation before a conversation is deleted, with cancel as the default button.
 */
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { DesktopShell } from '@zolt/desktop-shell/shell';

export async function confirmDelete({ dialogs }: DesktopShell): Promise<boolean> {
  const { button } = await dialogs.showMessage({
    kind: 'warning',
    message: mt('dialog.deleteConversation.message'),
    detail: mt('dialog.deleteConversation.detail'),
    buttons: [mt('dialog.deleteConversation.confirm'), mt('dialog.cancel')],
    defaultButton: 1,
    cancelButton: 1,
    isAwaited: true,
  });
  // Index 0 is the confirm button, so reordering `buttons` would invert the answer.
  return button === 0;
}
