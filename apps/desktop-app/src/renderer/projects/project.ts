import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { SyncStatusPayload } from '@zolt/agent-runtime/sync/records';
import { failureText, isFinishedLater } from '../failure-text';
import type { Needs, PageModule } from '../page';
import { ask } from '../widgets/ask';
import { createPart } from '../widgets/dom';
import { createPopover } from '../widgets/popover';
import { shortenHome } from './folder-names';

/** The header's menu, which names the place where the student stands and tells of its copy in the cloud. */
export interface Project {
  renderSyncStatus(kind: string, suffix?: string, error?: SyncStatusPayload['error']): void;
  /** Goes back to what the line said before, and uncovers the chat, which tells of the outcome. */
  restoreSyncStatus(): void;
  /** For a site that has gone online, which changes nothing about what is synced. */
  renderPublished(detail: string): void;
  /** Does the work of a cloud button, which cannot be pressed again meanwhile. */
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
const MOST_NAMED_FILES = 5;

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
  /** What the line said before the work that it tells of now. */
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

  /** The line stands in the menu, which is mostly closed. The mark stays as it was while files are on their way. */
  function markButton(): void {
    const { folder } = page.place;
    const [kind] = settledStatus;
    const isInTrouble = TROUBLES.has(kind);
    const about = folder === undefined ? t('project.menu') : shortenHome(folder);
    el.activeProject.dataset.trouble = isInTrouble ? kind : '';
    el.activeProject.title = isInTrouble ? `${about}\n${el.syncStatus.textContent}` : about;
  }

  function renderSyncStatus(kind: string, suffix?: string, error?: SyncStatusPayload['error']): void {
    const isNews = kind !== status[0] && menu.isOpen; // the steps of one piece of work are too many to be told
    status = [kind, suffix, error];
    if (kind !== 'syncing') settledStatus = status;
    const key = SYNC_LABELS.get(kind);
    const label = key ? t(key) : kind;
    const code = error?.status ? ` (HTTP ${error.status})` : '';
    const reason = kind === 'detached' ? syncDisabledReason() : undefined;
    const tail = error ? `${failureText(t, error)}${code}` : (suffix ?? reason);
    el.syncStatus.className = `sync-status ${kind}`;
    el.syncStatus.textContent = tail ? `${label}: ${tail}` : label;
    if (isNews) page.announcer.say(el.syncStatus.textContent);
    markButton();
  }

  function onSyncStatus({ kind, projectId, folderPath, detail, error }: SyncStatusPayload): void {
    if (projectId !== null && !folderPath) return; // a project that was open earlier goes on syncing
    if (kind === 'idle' && detail && detail !== folderPath) renderPublished(detail);
    else renderSyncStatus(kind, detail === folderPath ? undefined : detail, error);
  }

  function renderPublished(detail: string): void {
    if (settledStatus[0] === 'idle') renderSyncStatus('idle', detail);
    else renderSyncStatus(...settledStatus);
  }

  /** The cloud's buttons tell in the menu how they get on; every other one leads away from it. */
  function closeBeforeLeaving({ target }: Event): void {
    const item = target instanceof Element ? target.closest<HTMLButtonElement>('.menu-item') : null;
    if (!item || cloudActions.some(([button]) => button === item)) return;
    menu.setOpen(false);
    el.input.focus(); // a dialog that opens now gives it back there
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

  /** Nothing is done when the student would rather keep what only this computer has. */
  async function getFromCloud(): Promise<'idle' | undefined> {
    const { signal } = page.session;
    const { project } = page.place;
    const edits = await zolt.findReplacedSyncEdits();
    if (edits.length > 0) {
      renderSyncStatus(...settledStatus); // the question may stand for long
      const isSure = await ask(t, t('sync.pullConfirm', { files: nameSome(edits) }), t('project.pull'));
      if (!isSure || signal.aborted || project?.id !== page.place.project?.id) return undefined;
      renderSyncStatus('syncing');
    }
    await zolt.pullSync();
    if (edits.length > 0 && !signal.aborted) page.column.appendInfoMessage(t('sync.pulled'));
    return 'idle';
  }

  /** The main process tells of the syncing that it begins itself; of what the student asks for, the page does. */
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
          if (signal.aborted) return; // whoever asked has left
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
      // While this computer slept, the student may have gone on with the project on another one.
      for (const sign of ['focus', 'online']) addEventListener(sign, () => zolt.lookForNewerSyncWork());
      el.projectPopover.addEventListener('click', closeBeforeLeaving, { capture: true });
      wireSync(el.syncPushBtn, () => zolt.pushSync(), 'sync.pushFailed');
      wireSync(el.syncPullBtn, getFromCloud, 'sync.pullFailed');
    },
    signInChanged: renderCloudActions,
    /** When the agent's publish failed or was stopped, its last step still stands there. */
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
  const named = files.slice(0, MOST_NAMED_FILES).join(', ');
  return files.length > MOST_NAMED_FILES ? `${named}, …` : named;
}

/** Why nothing can go to the cloud, if it cannot. */
function syncDisabledReasonKey(hasProject: boolean, isSignedIn: boolean): CatalogueKey | undefined {
  if (hasProject) return undefined;
  return isSignedIn ? 'project.needCloudProject' : 'project.needSignIn';
}
