import { projectSlugFromName } from '@zolt/agent-protocol/project-slug';
import type { Needs, PageModule } from '../page';

/** Asks for a name and makes a project of it, on this computer and in the cloud. */
export interface NewProject {
  newCloudProject(): Promise<void>;
  /** The folder is named after the project unless a slug is given, and belongs to the pack if there is one. */
  openNewProject(name: string, slug?: string, packId?: string): Promise<boolean>;
  /** The same under the first name that no other project has. */
  openFreshProject(name: string, slug?: string, packId?: string): Promise<boolean>;
}

/** How many projects may have a name, with a number behind it. */
const MOST_OF_A_NAME = 49;

export function createNewProject(page: Needs<'column' | 'navigation'>): PageModule<NewProject> {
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

  async function openFreshProject(base: string, slug?: string, packId?: string): Promise<boolean> {
    const name = await unusedProjectName(base);
    const suffix = name.slice(base.length).replace(' ', '-');
    return openNewProject(name, slug && slug + suffix, packId);
  }

  async function unusedProjectName(base: string): Promise<string> {
    const projects = await zolt.listLocalSyncProjects().catch(() => []); // the folder gets a number of its own
    const taken = new Set(projects.map(({ name }) => name));
    const numbered = Array.from({ length: MOST_OF_A_NAME - 1 }, (_, index) => `${base} ${index + 2}`);
    return [base, ...numbered].find((name) => !taken.has(name)) ?? base;
  }

  async function openNewProject(
    name: string,
    slug = projectSlugFromName(name),
    packId?: string,
  ): Promise<boolean> {
    if (slug === undefined) {
      page.column.appendErrorMessage(t('project.nameNeedsLetterOrNumber'));
      return false;
    }
    return page.navigation.moveToFolder({
      async ask() {
        const project = await zolt.createSyncProject({
          name,
          slug,
          template: 'dynamic',
          visibility: 'shared',
        });
        // The starter claims the folder too.
        if (packId) await zolt.learningClaimPackFolder(packId, project.folderPath).catch(() => undefined);
        return project;
      },
      failure: (error) => t('project.createFailed', { error }),
    });
  }

  return {
    verbs: { newCloudProject, openNewProject, openFreshProject },
    start() {
      el.syncNewBtn.addEventListener('click', () => void newCloudProject());
    },
  };
}
