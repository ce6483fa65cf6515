import type {
  RefusedFilesPayload,
  VersionCreatedPayload,
  WayBackPayload,
} from '@zolt/agent-runtime/sync/records';
import { answerActions } from '../conversation/answer-actions';
import { failureText, isFinishedLater } from '../failure-text';
import type { Needs, PageModule } from '../page';
import { getLocale } from '../page-i18n';
import { ask } from '../widgets/ask';
import { createButton } from '../widgets/dom';

export interface VersionRestore {
  /** Updates the "go back" item of the project menu. The main process knows which version the item restores. */
  showWayBack(): Promise<void>;
}

/**
 * Restores earlier versions of the project. A button below an answer restores the files from before that answer. An
 * item in the project menu brings back the files that the cloud's files replaced last.
 */
export function createVersionRestore(
  page: Needs<'announcer' | 'column' | 'files' | 'place' | 'project' | 'session'>,
): PageModule<VersionRestore> {
  const { zolt, t, el } = page;
  let wayBack: WayBackPayload | null = null;

  function offerRestore({ source, sourceTurnId, parentVersionId }: VersionCreatedPayload): void {
    if (source !== 'ai_turn' || !sourceTurnId || !parentVersionId) return;
    const actions = answerActions(el.messages, sourceTurnId);
    if (!actions || actions.querySelector('.restore-btn')) return;
    const button = createButton('text-button restore-btn', t('restore.button'), async () => {
      const isSure = await ask(t, t('restore.confirm'), t('restore.button'));
      const replaced = isSure && (await restoreBy(button, parentVersionId));
      if (!replaced) return;
      forgetRestored(replaced);
      actions.querySelector('.way-back')?.remove();
      const undo = createUndo(replaced);
      button.after(undo);
      if (document.activeElement === button) undo.focus();
      button.disabled = true;
      button.textContent = t('restore.restored');
      page.announcer.say(t('restore.done'));
    });
    actions.append(button);
    page.column.scrollToBottom();
  }

  /**
   * Creates a button that undoes the last restore, or several in a row. Another click undoes that, too: the first one
   * may have replaced newer work of the student.
   */
  function createUndo(versionId: string): HTMLButtonElement {
    /** Time of the files that the button brings back. Undefined while the button undoes a restore. */
    let time: string | undefined;
    const button = createButton('text-button way-back', t('restore.undo'), async () => {
      const next = await restoreBy(button, button.value);
      if (!next) return;
      forgetRestored(next);
      button.value = next;
      page.announcer.say(time ? t('restore.wayBackDone', { time }) : t('restore.undone'));
      time = !time && wayBack ? timeOf(wayBack) : undefined;
      button.textContent = time ? t('restore.wayBack', { time }) : t('restore.undo');
      page.column.scrollToBottom(); // the longer text may need another line
    });
    button.value = versionId;
    return button;
  }

  /**
   * Updates the buttons below the answers after another restore. Removes the undo buttons that lead to this version. The
   * others may be the only way back to the files that an earlier restore has replaced.
   */
  function forgetRestored(versionId: string): void {
    for (const undo of el.messages.querySelectorAll<HTMLButtonElement>('.way-back')) {
      if (undo.value === versionId) undo.remove();
    }
    offerRestoresAgain();
  }

  /** Resets the buttons below the answers, because "Restored" is no longer true after another restore. */
  function offerRestoresAgain(): void {
    for (const button of el.messages.querySelectorAll<HTMLButtonElement>('.restore-btn')) {
      button.disabled = false;
      button.textContent = t('restore.button');
    }
  }

  async function restoreBy(button: HTMLButtonElement, versionId: string): Promise<string | undefined> {
    const label = button.textContent;
    const hadFocus = document.activeElement === button;
    button.disabled = true;
    button.textContent = t('restore.restoring');
    const replaced = await restore(versionId);
    button.disabled = false;
    button.textContent = label;
    const isFocusLost = document.activeElement === document.body; // a disabled button loses the focus
    if (hadFocus && isFocusLost) button.focus();
    return replaced;
  }

  /** Returns the id of the version to which an undo leads, or undefined after a failure. */
  async function restore(versionId: string): Promise<string | undefined> {
    const { signal } = page.session;
    try {
      const { wayBackVersionId } = await zolt.restoreSyncVersion({ versionId });
      page.files.refreshFilesAfterTurn();
      await showWayBack();
      return wayBackVersionId;
    } catch (error) {
      if (signal.aborted) return undefined; // the student has signed out meanwhile
      const failure = t('restore.failed', { error: failureText(t, error) });
      page.column.appendErrorMessage(isFinishedLater(error) ? t('restore.finishedLater') : failure);
      return undefined;
    }
  }

  async function showWayBack(): Promise<void> {
    wayBack = await zolt.getSyncWayBack().catch(() => null); // without a session, there is nothing to go back to
    el.wayBackBtn.hidden = !wayBack;
    if (wayBack) el.wayBackLabel.textContent = t('restore.wayBack', { time: timeOf(wayBack) });
  }

  async function takeWayBack(): Promise<void> {
    if (!wayBack) return;
    const { versionId } = wayBack;
    const time = timeOf(wayBack);
    const isSure = await ask(t, t('restore.wayBackConfirm', { time }), t('restore.goBack'));
    if (!isSure) return;
    page.project.renderSyncStatus('syncing');
    const isRestored = (await restore(versionId)) !== undefined;
    page.project.restoreSyncStatus();
    if (!isRestored) return;
    forgetRestored(versionId);
    page.column.appendInfoMessage(t('restore.wayBackDone', { time }));
  }

  function reportRefusedFiles({ projectId, paths }: RefusedFilesPayload): void {
    if (projectId !== page.place.project?.id) return;
    page.column.appendInfoMessage(t('restore.refusedFiles', { files: paths.join(', ') }));
  }

  return {
    verbs: { showWayBack },
    start() {
      zolt.onSyncFilesRefused(reportRefusedFiles);
      zolt.onSyncVersionCreated(offerRestore);
      el.wayBackBtn.addEventListener('click', () => void page.project.whileBusy(el.wayBackBtn, takeWayBack));
    },
  };
}

function timeOf({ createdAt }: WayBackPayload): string {
  const parts = { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const;
  return new Date(createdAt).toLocaleString(getLocale(), parts);
}
