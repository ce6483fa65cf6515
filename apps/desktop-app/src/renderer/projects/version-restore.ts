import type { VersionCreatedPayload } from '@zolt/agent-runtime/sync/records';
import { ask } from '../ask';
import { answerActions } from '../conversation/answer-actions';
import { createButton } from '../dom';
import { failureText } from '../failure-text';
import type { Page, PageModule } from '../page';

/** Under an answer that has changed the project: the way back to how it was before. */
export function createVersionRestore(page: Page): PageModule<object> {
  const { zolt, t, el } = page;

  function offerRestore({ source, sourceTurnId, parentVersionId }: VersionCreatedPayload): void {
    if (source !== 'ai_turn' || !sourceTurnId || !parentVersionId) return;
    const actions = answerActions(el.messages, sourceTurnId);
    if (!actions || actions.querySelector('.restore-btn')) return;
    const button = createButton('text-button restore-btn', t('restore.button'), async () => {
      const isSure = await ask(t, t('restore.confirm'), t('restore.button'));
      if (isSure) await runVersionRestore(button, parentVersionId);
    });
    actions.append(button);
    page.column.scrollToBottom();
  }

  async function runVersionRestore(button: HTMLButtonElement, versionId: string): Promise<void> {
    const { signal } = page.session;
    button.disabled = true;
    button.textContent = t('restore.restoring');
    try {
      await zolt.restoreSyncVersion({ versionId });
      button.textContent = t('restore.restored');
      page.files.refreshFilesAfterTurn();
    } catch (error) {
      if (signal.aborted) return; // whoever asked has left
      page.column.appendErrorMessage(t('restore.failed', { error: failureText(t, error) }));
      button.disabled = false;
      button.textContent = t('restore.button');
    }
  }

  return {
    verbs: {},
    start() {
      zolt.onSyncVersionCreated(offerRestore);
    },
  };
}
