import { projectSlugFromName } from '@zolt/agent-protocol/project-slug';
import type { Page, PageModule } from '../page';

/** Asks for a name and makes a project of it, on this computer and in the cloud. */
export interface NewProject {
  newCloudProject(): Promise<void>;
  openNewProject(name: string): Promise<boolean>;
}

export function createNewProject(page: Page): PageModule<NewProject> {
  const { zolt, t, el } = page;

  async function newCloudProject(): Promise<void> {
    const name = await showNewProjectDialog();
    if (name !== undefined) await openNewProject(name);
  }

  /** None when the student thinks better of it. */
  function showNewProjectDialog(): Promise<string | undefined> {
    const { newProjectDialog: dialog, newProjectForm, newProjectName, newProjectCancel } = el;
    const over = new AbortController();
    const { signal } = over;
    newProjectName.value = '';
    dialog.showModal();
    newProjectName.focus();
    return new Promise((resolve) => {
      const finish = (name?: string) => {
        over.abort();
        dialog.close();
        resolve(name);
      };
      newProjectForm.addEventListener(
        'submit',
        (event) => {
          event.preventDefault();
          const name = newProjectName.value.trim();
          if (name) finish(name);
          else newProjectName.focus();
        },
        { signal },
      );
      newProjectCancel.addEventListener('click', () => finish(), { signal });
      dialog.addEventListener('close', () => finish(), { signal });
    });
  }

  async function openNewProject(name: string): Promise<boolean> {
    const slug = projectSlugFromName(name);
    if (slug === undefined) {
      page.column.appendErrorMessage(t('project.nameNeedsLetterOrNumber'));
      return false;
    }
    return page.navigation.moveToFolder({
      ask: () => zolt.createSyncProject({ name, slug, template: 'dynamic', visibility: 'shared' }),
      failure: (error) => t('project.createFailed', { error }),
    });
  }

  return {
    verbs: { newCloudProject, openNewProject },
    start() {
      el.syncNewBtn.addEventListener('click', () => void newCloudProject());
    },
  };
}
