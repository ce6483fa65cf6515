import { projectSlugFromName } from '@zolt/agent-protocol/project-slug';
import type { Needs, PageModule } from '../page';

/** Creates projects on this computer and in the cloud. */
export interface NewProject {
  newCloudProject(): Promise<void>;
  /**
   * Creates and opens a project. Without a `slug`, the folder is named after the project. With a `packId`, the project
   * belongs to that pack.
   */
  openNewProject(name: string, slug?: string, packId?: string): Promise<boolean>;
  /** Like `openNewProject`, but appends a number to the name if another project has that name. */
  openFreshProject(name: string, slug?: string, packId?: string): Promise<boolean>;
}

/** The highest number to append to a name that is taken, as in `Maze 49`. */
const HIGHEST_NAME_NUMBER = 49;

export function createNewProject(page: Needs<'column' | 'navigation'>): PageModule<NewProject> {
  const { zolt, t, el } = page;

  async function newCloudProject(): Promise<void> {
    const name = await showNewProjectDialog();
    if (name !== undefined) await openNewProject(name);
  }

  /** Returns undefined if the student cancels. */
  function showNewProjectDialog(): Promise<string | undefined> {
    const { newProjectDialog: dialog, newProjectForm, newProjectName, newProjectCancel } = el;
    const finished = new AbortController();
    const { signal } = finished;
    newProjectName.value = '';
    dialog.showModal();
    newProjectName.focus();
    return new Promise((resolve) => {
      const finish = (name?: string) => {
        finished.abort();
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
    // If the list cannot be loaded, two projects may get the same name. Their folders still differ.
    const projects = await zolt.listLocalSyncProjects().catch(() => []);
    const taken = new Set(projects.map(({ name }) => name));
    const numbered = Array.from({ length: HIGHEST_NAME_NUMBER - 1 }, (_, index) => `${base} ${index + 2}`);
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
        // If this fails, copying the pack's starter still marks the folder, unless the pack already had another one.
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
