import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { SyncStatusPayload } from '@zolt/agent-runtime/sync/records';
import { failureText, isFinishedLater } from '../failure-text';
import type { Needs, PageModule } from '../page';
import { ask } from '../widgets/ask';
import { createPart } from '../widgets/dom';
import { createPopover } from '../widgets/popover';
import { shortenHome } from './folder-names';

/** The project menu in the header, which names the open project and shows its sync status. */
export interface Project {
  renderSyncStatus(kind: string, suffix?: string, error?: SyncStatusPayload['error']): void;
  /** Shows the last status before `syncing` again. Also closes the menu, because the chat shows the outcome. */
  restoreSyncStatus(): void;
  /** Shows that the site is online. A status other than "synced" stays, because publishing does not change it. */
  renderPublished(detail: string): void;
  /** Runs `work`, and disables its button meanwhile. */
  whileBusy(button: HTMLButtonElement, work: () => Promise<void>): Promise<void>;
}

const SYNC_LABELS: ReadonlyMap<string, CatalogueKey> = new Map([
  ['idle', 'sync.idle'],
  ['unsynced', 'project.notSynced'],
  ['syncing', 'sync.syncing'],
  ['conflict', 'sync.conflict'],
  ['behind', 'sync.behind'],
  ['offline', 'sync.offline'],
  ['error', 'sync.error'],
  ['detached', 'sync.detached'],
]);

const TROUBLES: ReadonlySet<string> = new Set(['conflict', 'behind', 'offline', 'error']);
const MAX_NAMED_FILES = 5;

export function createProject(
  page: Needs<'announcer' | 'column' | 'place' | 'publish' | 'session' | 'versionRestore'>,
): PageModule<Project> {
  const { zolt, t, el } = page;
  const menu = createPopover({
    container: el.projectMenu,
    button: el.activeProject,
    popover: el.projectPopover,
    onOpen() {
      void page.versionRestore.showWayBack();
      void page.publish.showSite();
    },
  });
  const cloudActions: readonly [HTMLButtonElement, title: CatalogueKey][] = [
    [el.syncPushBtn, 'project.pushTitle'],
    [el.syncPullBtn, 'project.pullTitle'],
    [el.syncPublishBtn, 'project.publishTitle'],
  ];
  const busy = new Set<HTMLButtonElement>();
  type Status = Parameters<Project['renderSyncStatus']>;
  let status: Status = ['detached'];
  /** The last status other than `syncing`. */
  let settledStatus = status;

  function renderCloudActions(): void {
    const reason = syncDisabledReason();
    for (const [button, title] of cloudActions) {
      button.disabled = reason !== undefined || busy.has(button);
      button.title = reason ?? t(title);
    }
    el.deployNameInput.disabled = reason !== undefined;
    if (reason !== undefined) renderSyncStatus('detached');
    else if (status[0] === 'detached') renderSyncStatus('idle');
  }

  function syncDisabledReason(): string | undefined {
    const key = syncDisabledReasonKey(page.place.project !== undefined, page.session.signedIn);
    return key && t(key);
  }

  function renderActiveProjectLabel(): void {
    const { folder, name } = page.place;
    el.activeProject.replaceChildren(createPart('span', 'row-title', name ?? t('project.connect')));
    el.activeProject.classList.toggle('detached', folder === undefined);
    markButton();
  }

  /**
   * Marks sync problems on the menu's button, because the menu is mostly closed. The mark does not change during a
   * sync.
   */
  function markButton(): void {
    const { folder } = page.place;
    const [kind] = settledStatus;
    const isInTrouble = TROUBLES.has(kind);
    const about = folder === undefined ? t('project.menu') : shortenHome(folder);
    el.activeProject.dataset.trouble = isInTrouble ? kind : '';
    el.activeProject.title = isInTrouble ? `${about}\n${el.syncStatus.textContent}` : about;
  }

  function renderSyncStatus(kind: string, suffix?: string, error?: SyncStatusPayload['error']): void {
    // Announces only a new kind of status, not every step of a sync.
    const isNewKind = kind !== status[0] && menu.isOpen;
    status = [kind, suffix, error];
    if (kind !== 'syncing') settledStatus = status;
    const key = SYNC_LABELS.get(kind);
    const label = key ? t(key) : kind;
    const code = error?.status ? ` (HTTP ${error.status})` : '';
    const reason = kind === 'detached' ? syncDisabledReason() : undefined;
    const tail = error ? `${failureText(t, error)}${code}` : (suffix ?? reason);
    el.syncStatus.className = `sync-status ${kind}`;
    el.syncStatus.textContent = tail ? `${label}: ${tail}` : label;
    if (isNewKind) page.announcer.say(el.syncStatus.textContent);
    markButton();
  }

  function onSyncStatus({ kind, projectId, folderPath, detail, error }: SyncStatusPayload): void {
    if (projectId !== null && !folderPath) return; // the status of an earlier project that is still syncing
    if (kind === 'idle' && detail && detail !== folderPath) renderPublished(detail);
    else renderSyncStatus(kind, detail === folderPath ? undefined : detail, error);
  }

  function renderPublished(detail: string): void {
    if (settledStatus[0] === 'idle') renderSyncStatus('idle', detail);
    else renderSyncStatus(...settledStatus);
  }

  /** Closes the menu when an item is clicked, except for the cloud buttons: they show their progress in the menu. */
  function closeBeforeLeaving({ target }: Event): void {
    const item = target instanceof Element ? target.closest<HTMLButtonElement>('.menu-item') : null;
    if (!item || cloudActions.some(([button]) => button === item)) return;
    menu.setOpen(false);
    el.input.focus(); // if the item opens a dialog, closing that dialog returns the focus here
  }

  async function whileBusy(button: HTMLButtonElement, work: () => Promise<void>): Promise<void> {
    if (busy.has(button)) return;
    const hadFocus = document.activeElement === button;
    busy.add(button);
    button.disabled = true;
    try {
      await work();
    } finally {
      busy.delete(button);
      button.disabled = !page.place.project;
      const isFocusLost = document.activeElement === document.body;
      if (hadFocus && isFocusLost) (menu.isOpen ? button : el.input).focus();
    }
  }

  /** Gets the files from the cloud. Asks first if they would replace changes that exist only on this computer. */
  async function getFromCloud(): Promise<'idle' | undefined> {
    const { signal } = page.session;
    const { project } = page.place;
    const edits = await zolt.findReplacedSyncEdits();
    if (edits.length > 0) {
      renderSyncStatus(...settledStatus); // nothing is being synced while the student decides
      const isSure = await ask(t, t('sync.pullConfirm', { files: nameSome(edits) }), t('project.pull'));
      if (!isSure || signal.aborted || project?.id !== page.place.project?.id) return undefined;
      renderSyncStatus('syncing');
    }
    await zolt.pullSync();
    if (edits.length > 0 && !signal.aborted) page.column.appendInfoMessage(t('sync.pulled'));
    return 'idle';
  }

  /**
   * Shows the status of a sync that the student starts. The main process reports only the syncs that it starts itself.
   */
  function wireSync(
    button: HTMLButtonElement,
    sync: () => Promise<SyncStatusPayload['kind'] | undefined>,
    failure: 'sync.pushFailed' | 'sync.pullFailed',
  ): void {
    button.addEventListener('click', () =>
      whileBusy(button, async () => {
        const { project } = page.place;
        const { signal } = page.session;
        renderSyncStatus('syncing');
        try {
          const outcome = await sync();
          if (signal.aborted) return;
          if (outcome) renderSyncStatus(outcome);
          else renderSyncStatus(...settledStatus);
        } catch (error) {
          if (signal.aborted) return; // the student has signed out meanwhile
          const message = failureText(t, error);
          if (project?.id === page.place.project?.id) renderSyncStatus('error', message);
          page.column.appendErrorMessage(isFinishedLater(error) ? message : t(failure, { error: message }));
        } finally {
          if (menu.isOpen) void page.versionRestore.showWayBack();
        }
      }),
    );
  }

  return {
    verbs: {
      renderSyncStatus,
      renderPublished,
      restoreSyncStatus() {
        renderSyncStatus(...settledStatus);
        menu.setOpen(false);
      },
      whileBusy,
    },
    start() {
      zolt.onSyncStatusChanged(onSyncStatus);
      // The student may have worked on the project on another computer while this one slept.
      for (const sign of ['focus', 'online']) addEventListener(sign, () => zolt.lookForNewerSyncWork());
      el.projectPopover.addEventListener('click', closeBeforeLeaving, { capture: true });
      wireSync(el.syncPushBtn, () => zolt.pushSync(), 'sync.pushFailed');
      wireSync(el.syncPullBtn, getFromCloud, 'sync.pullFailed');
    },
    signInChanged: renderCloudActions,
    /** Clears the progress of a publish by the agent that has failed or was stopped. */
    turnEnded() {
      const [kind, step] = status;
      if (kind === 'syncing' && step && !busy.has(el.syncPublishBtn)) renderSyncStatus(...settledStatus);
    },
    placeChanged() {
      renderCloudActions();
      renderActiveProjectLabel();
    },
  };
}

function nameSome(files: readonly string[]): string {
  const named = files.slice(0, MAX_NAMED_FILES).join(', ');
  return files.length > MAX_NAMED_FILES ? `${named}, …` : named;
}

/** Returns why the project cannot be synced, or undefined if it can. */
function syncDisabledReasonKey(hasProject: boolean, isSignedIn: boolean): CatalogueKey | undefined {
  if (hasProject) return undefined;
  return isSignedIn ? 'project.needCloudProject' : 'project.needSignIn';
}
