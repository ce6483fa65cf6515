import type { RefusedFilesPayload, VersionCreatedPayload } from '@zolt/agent-runtime/sync/records';
import { answerActions } from '../conversation/answer-actions';
import { failureText } from '../failure-text';
import type { Page, PageModule } from '../page';
import { ask } from '../widgets/ask';
import { createButton, createPart } from '../widgets/dom';

/** Under an answer that has changed the project: the way back to how it was before. */
export function createVersionRestore(page: Page): PageModule<object> {
  const { zolt, t, el } = page;

  function offerRestore({ source, sourceTurnId, parentVersionId }: VersionCreatedPayload): void {
    if (source !== 'ai_turn' || !sourceTurnId || !parentVersionId) return;
    const actions = answerActions(el.messages, sourceTurnId);
    if (!actions || actions.querySelector('.restore-btn')) return;
    const button = createButton('text-button restore-btn', t('restore.button'), async () => {
      const isSure = await ask(t, t('restore.confirm'), t('restore.button'));
      const wayBack = isSure && (await runVersionRestore(button, parentVersionId));
      if (!wayBack) return;
      button.textContent = t('restore.restored');
      if (button.nextElementSibling?.matches('.way-back')) button.nextElementSibling.remove();
      button.after(createWayBack(wayBack, button));
    });
    actions.append(button);
    page.column.scrollToBottom();
  }

  /** Leads to what the last going back has replaced, also its own: the student may have worked on since. */
  function createWayBack(versionId: string, restoreButton: HTMLButtonElement): HTMLButtonElement {
    let replaced = versionId;
    const button = createButton('text-button way-back', t('restore.undo'), async () => {
      const wayBack = await runVersionRestore(button, replaced);
      if (!wayBack) return;
      replaced = wayBack;
      button.disabled = false;
      button.textContent = t('restore.undo');
      restoreButton.disabled = false;
      restoreButton.textContent = t('restore.button');
    });
    return button;
  }

  /** Gives the version that leads back; none after a failure, which is told. */
  async function runVersionRestore(
    button: HTMLButtonElement,
    versionId: string,
  ): Promise<string | undefined> {
    const { signal } = page.session;
    const label = button.textContent;
    button.disabled = true;
    button.textContent = t('restore.restoring');
    try {
      const { wayBackVersionId } = await zolt.restoreSyncVersion({ versionId });
      page.files.refreshFilesAfterTurn();
      return wayBackVersionId;
    } catch (error) {
      if (signal.aborted) return undefined; // whoever asked has left
      page.column.appendErrorMessage(t('restore.failed', { error: failureText(t, error) }));
      button.disabled = false;
      button.textContent = label;
      return undefined;
    }
  }

  function tellOfRefusedFiles({ projectId, paths }: RefusedFilesPayload): void {
    if (projectId !== page.place.project?.id) return;
    const line = createPart('div', 'info-message', t('restore.refusedFiles', { files: paths.join(', ') }));
    line.role = 'status';
    page.column.placeInColumn(line);
    page.column.scrollToBottom();
  }

  return {
    verbs: {},
    start() {
      zolt.onSyncFilesRefused(tellOfRefusedFiles);
      zolt.onSyncVersionCreated(offerRestore);
    },
  };
}
