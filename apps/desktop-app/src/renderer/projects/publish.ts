import { failureOf } from '@zolt/agent-protocol/failures';
import type { PublishRequest, PublishResult } from '@zolt/agent-runtime/sync/records';
import { failureText } from '../failure-text';
import type { Needs, PageModule } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { slugifySubdomainPreview } from './site-address';

/** Publishes the open project and shows the URL of its site. */
export interface Publish {
  /** Publishes `folder`. Without it, the app chooses the folder. Returns whether the site is online. */
  runPublish(folder?: string): Promise<boolean>;
  /** Updates the link to the site in the project menu. */
  showSite(): Promise<void>;
}

const MIN_LABEL_CHARS = 3;

export function createPublish(page: Needs<'column' | 'place' | 'project' | 'session'>): PageModule<Publish> {
  const { zolt, t, el } = page;
  let projectId: string | undefined;
  let appsHost = '';

  async function showAppsHost(): Promise<void> {
    // Without an answer, the site's name is shown without its domain.
    const appInfo = await zolt.requestAppInfo().catch(() => undefined);
    if (!appInfo) return;
    appsHost = appInfo.appsHost;
    el.deployNameHost.textContent = `.${appsHost}`;
  }

  function updateDeployHint(): void {
    const label = slugifySubdomainPreview(el.deployNameInput.value);
    const isEmpty = el.deployNameInput.value.trim() === '';
    const isShort = label.length < MIN_LABEL_CHARS;
    el.deployNameHint.textContent = isEmpty
      ? t('deploy.hintKeep')
      : isShort
        ? t('deploy.hintMinLen')
        : `→ ${label}.${appsHost}`;
    el.deployNameHint.dataset.state = isEmpty ? '' : isShort ? 'warning' : 'success';
  }

  async function runPublish(folder?: string): Promise<boolean> {
    let isOnline = false;
    await page.project.whileBusy(el.syncPublishBtn, async () => {
      const wish = el.deployNameInput.value.trim();
      const request: PublishRequest = {
        ...(wish && { subdomain: wish }),
        ...(folder !== undefined && { outputSubdir: folder }),
      };
      const { project, name } = page.place;
      const { signal } = page.session;
      page.project.renderSyncStatus('syncing', t('deploy.preparing'));
      el.stopPublishBtn.hidden = false;
      try {
        const result = await zolt.publishSync(...(Object.keys(request).length > 0 ? [request] : []));
        if (signal.aborted) return; // the student has signed out meanwhile
        const summary = summaryOf(result, slugifySubdomainPreview(wish));
        if (project?.id === page.place.project?.id) {
          showAddress(result);
          appendInfoMessage(summary, result);
        } else {
          // Leaves out the buttons for other folders: they would publish the project that is open now.
          appendInfoMessage(`${name} · ${summary}`, { ...result, candidates: [] });
        }
        isOnline = true;
      } catch (error) {
        if (signal.aborted) return;
        page.project.restoreSyncStatus();
        const isStopped = failureOf(error)?.code === 'publishStopped';
        if (isStopped) page.column.appendInfoMessage(failureText(t, error));
        else page.column.appendErrorMessage(t('deploy.publishFailed', { error: failureText(t, error) }));
      } finally {
        el.stopPublishBtn.hidden = true;
      }
    });
    return isOnline;
  }

  async function showSite(): Promise<void> {
    const { project } = page.place;
    const address = await zolt.findPublishedSite().catch(() => null); // a link that is already shown stays
    if (address && project && project.id === page.place.project?.id) linkSite(address);
  }

  function linkSite(address: string): void {
    el.siteAddress.replaceChildren(t('project.site'), createPart('br', ''), createAddress(address));
    el.siteAddress.hidden = false;
  }

  function showAddress({ revision, shortShareId, absoluteUrl }: PublishResult): void {
    linkSite(absoluteUrl);
    page.project.renderPublished(t('deploy.deployedRev', { rev: revision }));
    el.deployNameInput.value = shortShareId;
    updateDeployHint();
  }

  function summaryOf({ shortShareId, fileCount, sizeBytes }: PublishResult, requested: string): string {
    const isRenamed = requested !== '' && requested !== shortShareId;
    const note = isRenamed ? t('deploy.renamedNote', { requested, actual: shortShareId }) : '';
    return note + t('deploy.doneSummary', { files: fileCount, kb: Math.round(sizeBytes / 1024) });
  }

  function appendInfoMessage(text: string, { absoluteUrl, outputDir, candidates }: PublishResult): void {
    const choice = candidates.length > 1 ? [createDeployFolderPicker(outputDir, candidates)] : [];
    page.column.appendInfoMessage(text, createPart('br', ''), createAddress(absoluteUrl), ...choice);
  }

  /** The URL comes from the platform. Only web URLs become a link. */
  function createAddress(address: string): HTMLElement {
    if (!/^https?:\/\//i.test(address)) return createPart('span', '', address);
    const link = createPart('a', '', address);
    link.href = address;
    link.target = '_blank';
    link.rel = 'noopener noreferrer';
    return link;
  }

  function createDeployFolderPicker(deployed: string, candidates: readonly string[]): HTMLElement {
    const nameOf = (folder: string) => folder || t('deploy.folderRoot');
    const row = createPart('fieldset', 'folder-choice');
    row.append(createPart('span', '', t('deploy.folderNotice', { folder: nameOf(deployed) })));
    for (const folder of candidates.filter((candidate) => candidate !== deployed)) {
      const publishThis = async () => {
        row.disabled = true;
        row.disabled = await runPublish(folder);
      };
      row.append(createButton('button', nameOf(folder), publishThis));
    }
    return row;
  }

  return {
    verbs: { runPublish, showSite },
    start() {
      void showAppsHost();
      el.deployNameInput.addEventListener('input', updateDeployHint);
      el.stopPublishBtn.addEventListener('click', async () => {
        if (!(await zolt.stopPublishing())) page.column.appendInfoMessage(t('deploy.tooLateToStop'));
      });
      el.syncPublishBtn.addEventListener('click', () => void runPublish());
    },
    placeChanged() {
      if (projectId === page.place.project?.id) return;
      projectId = page.place.project?.id;
      el.siteAddress.hidden = true;
      el.deployNameInput.value = ''; // the name was meant for the previous project
      updateDeployHint();
    },
  };
}
