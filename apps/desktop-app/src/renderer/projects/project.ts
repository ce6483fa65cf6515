import type { CatalogueKey } from '@zolt/agent-runtime/i18n-catalog';
import type { SyncStatusPayload } from '@zolt/agent-runtime/sync/records';
import { createPart } from '../dom';
import { failureText } from '../failure-text';
import type { Page, PageModule } from '../page';
import { createPopover } from '../popover';
import { folderBasename, shortenHome } from './folder-names';

/** The folder that the agent works in, as the header's menu shows it, and its copy in the cloud. */
export interface Project {
  /** None while the folder belongs to no project of the cloud. */
  readonly activeSyncProjectId: string | null;
  readonly activeProjectName: string | null;
  /** None until a project is open. */
  readonly activeFolderPath: string | null;
  showProject(project: ShownProject): void;
  renderSyncStatus(kind: string, suffix?: string, error?: SyncStatusPayload['error']): void;
  /** Goes back to what the line said before something began that has failed. */
  restoreSyncStatus(): void;
  /** Does the work of a cloud button, which cannot be pressed again meanwhile. */
  whileBusy(button: HTMLButtonElement, work: () => Promise<void>): Promise<void>;
}

export interface ShownProject {
  projectId: string | null;
  name: string | null;
  folderPath: string | null;
}

const NO_PROJECT: ShownProject = { projectId: null, name: null, folderPath: null };

const SYNC_LABELS: ReadonlyMap<string, CatalogueKey> = new Map([
  ['idle', 'sync.idle'],
  ['syncing', 'sync.syncing'],
  ['conflict', 'sync.conflict'],
  ['offline', 'sync.offline'],
  ['error', 'sync.error'],
  ['detached', 'sync.detached'],
]);

export function createProject(page: Page): PageModule<Project> {
  const { zolt, t, el } = page;
  const menu = createPopover({
    container: el.projectMenu,
    button: el.activeProject,
    popover: el.projectPopover,
  });
  const cloudActions: readonly [HTMLButtonElement, title: CatalogueKey][] = [
    [el.syncPushBtn, 'project.pushTitle'],
    [el.syncPullBtn, 'project.pullTitle'],
    [el.syncPublishBtn, 'project.publishTitle'],
  ];
  const busy = new Set<HTMLButtonElement>();
  let active = NO_PROJECT;
  /** What the status line said before the work that it tells of now. */
  let settledStatus: Parameters<Project['renderSyncStatus']> = ['detached'];
  let statusCount = 0;

  function showProject({ projectId, name, folderPath }: ShownProject): void {
    const isSame = projectId === active.projectId && folderPath === active.folderPath;
    active = { projectId, name, folderPath };
    renderCloudActions();
    renderActiveProjectLabel();
    if (!isSame) page.tell('projectChanged');
  }

  function renderCloudActions(): void {
    const reason = syncDisabledReason();
    for (const [button, title] of cloudActions) {
      button.disabled = reason !== undefined || busy.has(button);
      button.title = reason ?? t(title);
    }
    el.deployNameInput.disabled = reason !== undefined;
    if (reason !== undefined) renderSyncStatus('detached');
  }

  function syncDisabledReason(): string | undefined {
    const key = syncDisabledReasonKey(active.projectId !== null, page.session.signedIn);
    return key && t(key);
  }

  function renderActiveProjectLabel(): void {
    const { name, folderPath } = active;
    const label = folderPath === null ? t('project.connect') : name?.trim() || folderBasename(folderPath);
    el.activeProject.replaceChildren(createPart('span', 'row-title', label));
    el.activeProject.title = folderPath === null ? t('project.menu') : shortenHome(folderPath);
    el.activeProject.classList.toggle('detached', folderPath === null);
  }

  function renderSyncStatus(kind: string, suffix?: string, error?: SyncStatusPayload['error']): void {
    if (kind !== 'syncing') settledStatus = [kind, suffix, error];
    const key = SYNC_LABELS.get(kind);
    const label = key ? t(key) : kind;
    const status = error?.status ? ` (HTTP ${error.status})` : '';
    const reason = kind === 'detached' ? syncDisabledReason() : undefined;
    const tail = error ? `${failureText(t, error.message)}${status}` : (suffix ?? reason);
    el.syncStatus.className = `sync-status ${kind}`;
    el.syncStatus.textContent = tail ? `${label}: ${tail}` : label;
  }

  function onSyncStatus(payload: SyncStatusPayload): void {
    const { kind, projectId, projectName = null, folderPath = null, detail, error } = payload;
    // A project that was open earlier goes on syncing; it does not take the place of the open one.
    const isAboutOther = projectId !== null && folderPath === null;
    if (isAboutOther) {
      if (active.projectId !== null) renderSyncStatus(kind, detail, error);
      return;
    }
    statusCount++;
    const hasMoved = folderPath !== active.folderPath;
    showProject({ projectId, name: projectName, folderPath });
    renderSyncStatus(kind, detail, error);
    if (!hasMoved) return;
    void page.sidebar.loadConversationList();
    page.session.followAgent();
  }

  /** What is open when the page is loaded or somebody signs in; later changes are told. */
  async function initSync(): Promise<void> {
    const asked = ++statusCount;
    const project = await zolt.getActiveSyncProject().catch(() => null); // the menu then offers to open one
    const folderPath = project ? null : await findImportedFolder();
    if (asked !== statusCount) return;
    showProject(project ?? { ...NO_PROJECT, folderPath });
    if (project) renderSyncStatus('idle');
  }

  /** A folder of the student's own belongs to no project, and was open before the page was loaded anew. */
  async function findImportedFolder(): Promise<string | null> {
    const info = await zolt.conversationScopeInfo().catch(() => undefined); // nobody is signed in
    return info?.scope && info.scope !== info.freeRoot ? info.scope : null;
  }

  /** The cloud's buttons tell in the menu how they get on; every other one leads away from it. */
  function closeBeforeLeaving({ target }: Event): void {
    const item = target instanceof Element ? target.closest<HTMLButtonElement>('.menu-item') : null;
    if (item && !cloudActions.some(([button]) => button === item)) menu.setOpen(false);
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
      button.disabled = active.projectId === null;
      if (hadFocus && document.activeElement === document.body) button.focus();
    }
  }

  /** The main process tells of the syncing that it begins itself; of what the student asks for, the page does. */
  function wireSync(
    button: HTMLButtonElement,
    sync: () => Promise<void>,
    failure: 'sync.pushFailed' | 'sync.pullFailed',
  ): void {
    button.addEventListener('click', () =>
      whileBusy(button, async () => {
        const { projectId } = active;
        const { authGeneration } = page.session;
        renderSyncStatus('syncing');
        try {
          await sync();
          renderSyncStatus('idle');
        } catch (error) {
          if (authGeneration !== page.session.authGeneration) return; // whoever asked has left
          const message = failureText(t, error);
          if (projectId === active.projectId) renderSyncStatus('error', message);
          page.column.appendErrorMessage(t(failure, { error: message }));
        }
      }),
    );
  }

  return {
    verbs: {
      get activeSyncProjectId() {
        return active.projectId;
      },
      get activeProjectName() {
        return active.name;
      },
      get activeFolderPath() {
        return active.folderPath;
      },
      showProject,
      renderSyncStatus,
      restoreSyncStatus: () => renderSyncStatus(...settledStatus),
      whileBusy,
    },
    start() {
      zolt.onSyncStatusChanged(onSyncStatus);
      el.projectPopover.addEventListener('click', closeBeforeLeaving, { capture: true });
      wireSync(el.syncPushBtn, () => zolt.pushSync(), 'sync.pushFailed');
      wireSync(el.syncPullBtn, () => zolt.pullSync(), 'sync.pullFailed');
    },
    signInChanged() {
      void initSync();
    },
  };
}

/** Why nothing can go to the cloud, if it cannot. */
function syncDisabledReasonKey(hasProject: boolean, isSignedIn: boolean): CatalogueKey | undefined {
  if (hasProject) return undefined;
  return isSignedIn ? 'project.needCloudProject' : 'project.needSignIn';
}
