import type {
  SkillActionResult,
  SkillLibraryEntry,
  SkillLibraryView,
} from '@zolt/agent-runtime/protocol/skills';
import { failureText } from '../failure-text';
import type { PageBase, PageModule } from '../page';
import { createPart } from '../widgets/dom';
import { type SkillAction, skillCard } from './skill-card';

/** The dialog with the open project's skills, and those that the student can add. */
export interface SkillLibrary {
  /** Call this when the project or the account has changed. */
  invalidateSkillLibrary(): void;
}

export function createSkillLibrary(page: PageBase): PageModule<SkillLibrary> {
  const { zolt, t, el } = page;
  const dialog = el.skillLibraryDialog;
  const openDetails = new Set<string>();
  /** The project folder whose skills are shown. The main process refuses changes in any other folder. */
  let workspaceKey: string | undefined;
  let requests = 0;
  let isBusy = false;

  function open(): void {
    clearSkillLibraryRows();
    dialog.showModal();
    void refreshSkillLibrary();
  }

  async function refreshSkillLibrary(): Promise<void> {
    const request = ++requests;
    try {
      const view = await zolt.skillLibGet();
      if (request === requests) renderSkillLibrary(view);
    } catch (error) {
      if (request !== requests) return;
      clearSkillLibraryRows(false);
      showError(failureText(t, error));
    }
  }

  function renderSkillLibrary(view: SkillLibraryView): void {
    const { alwaysOn, installed, library } = view;
    workspaceKey = view.workspaceKey;
    const card = (entry: SkillLibraryEntry, actions: SkillAction[], state?: string) =>
      skillCard(t, entry, {
        actions,
        ...(state && { state }),
        isOpen: openDetails.has(entry.name),
        onAction: (action) => void change((key) => runAction(action, entry.name, key), entry.name),
        onToggle: (isOpen) => (isOpen ? openDetails.add(entry.name) : openDetails.delete(entry.name)),
      });
    skillSection(
      el.skillAlwaysOnList,
      el.skillAlwaysOnCount,
      alwaysOn.map((entry) => card(entry, [], t('skill.alwaysOn'))),
      t('skill.none'),
    );
    skillSection(
      el.skillInstalledList,
      el.skillInstalledCount,
      installed.map((entry) => card(entry, entry.updateAvailable ? ['update', 'remove'] : ['remove'])),
      t('skill.noneInstalled'),
    );
    skillSection(
      el.skillLibraryList,
      el.skillLibraryCount,
      library.map((entry) => card(entry, ['add'])),
      t('skill.none'),
    );
    setSkillLibraryBusy(isBusy);
  }

  function skillSection(
    list: HTMLElement,
    count: HTMLElement,
    cards: HTMLElement[],
    emptyText: string,
  ): void {
    count.textContent = String(cards.length);
    list.replaceChildren(...(cards.length > 0 ? cards : [createPart('p', 'dialog-note', emptyText)]));
  }

  function runAction(action: SkillAction, name: string, key: string): Promise<SkillActionResult> {
    if (action === 'remove') return zolt.skillLibRemove(name, key);
    return action === 'update' ? zolt.skillLibUpdate(name, key) : zolt.skillLibInstall(name, key);
  }

  /** Runs one change at a time. Shows the result only if the dialog still shows the same folder. */
  async function change(act: (key: string) => Promise<SkillActionResult>, name?: string): Promise<void> {
    if (isBusy || workspaceKey === undefined) return;
    const key = workspaceKey;
    const request = requests;
    setSkillLibraryBusy(true);
    try {
      const result = await act(key);
      if (request === requests && result.view.workspaceKey === key) applySkillResult(result);
    } catch {
      requests++; // another folder is open by now, so the list has to reload
    }
    setSkillLibraryBusy(false);
    if (request !== requests && dialog.open) void refreshSkillLibrary();
    else focusCard(name);
  }

  function applySkillResult(result: SkillActionResult): void {
    const { view, keptIn, error } = result;
    renderSkillLibrary(view);
    showError(error && failureText(t, result));
    showNote(keptIn && t('skill.kept', { folder: keptIn }));
  }

  /** The pressed button was removed with its card. The focus moves to the skill's new card. */
  function focusCard(name: string | undefined): void {
    if (dialog.contains(document.activeElement) && document.activeElement !== dialog) return;
    const card = [...dialog.querySelectorAll<HTMLElement>('.skill-card')].find(
      ({ dataset }) => dataset.skill === name,
    );
    card?.querySelector('button')?.focus({ preventScroll: true });
  }

  function setSkillLibraryBusy(on: boolean): void {
    isBusy = on;
    el.skillImportFolder.disabled = on || workspaceKey === undefined;
    for (const button of dialog.querySelectorAll<HTMLButtonElement>('.skill-action')) button.disabled = on;
  }

  function clearSkillLibraryRows(isLoading = true): void {
    workspaceKey = undefined;
    setSkillLibraryBusy(isBusy);
    showError();
    showNote();
    for (const count of [el.skillAlwaysOnCount, el.skillInstalledCount, el.skillLibraryCount]) {
      count.textContent = '';
    }
    el.skillAlwaysOnList.replaceChildren();
    el.skillInstalledList.replaceChildren();
    el.skillLibraryList.replaceChildren(
      ...(isLoading ? [createPart('p', 'dialog-note', t('skill.loading'))] : []),
    );
  }

  function showError(text?: string): void {
    el.skillLibraryError.hidden = !text;
    el.skillLibraryError.textContent = text ?? '';
  }

  function showNote(text?: string): void {
    el.skillLibraryNote.hidden = !text;
    el.skillLibraryNote.textContent = text ?? '';
  }

  function invalidateSkillLibrary(): void {
    requests++;
    openDetails.clear();
    clearSkillLibraryRows(dialog.open);
    if (dialog.open && !isBusy) void refreshSkillLibrary();
  }

  return {
    verbs: { invalidateSkillLibrary },
    start() {
      el.skillLibraryBtn.addEventListener('click', open);
      el.skillLibraryClose.addEventListener('click', () => dialog.close());
      el.skillImportFolder.addEventListener('click', () => void change(zolt.skillLibImportFolder));
    },
    placeChanged: invalidateSkillLibrary,
    signInChanged: invalidateSkillLibrary,
  };
}
