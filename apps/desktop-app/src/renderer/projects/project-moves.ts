import { failureError } from '@zolt/agent-protocol/failures';
import type { LocalProjectSummary } from '@zolt/agent-runtime/sync/records';
import type { Needs, PageModule } from '../page';

export interface CloudProject {
  id: string;
  name: string;
  slug: string;
}

/** Switches to other folders. A `boolean` result says whether the switch succeeded. */
export interface ProjectMoves {
  switchActiveProject(project: LocalProjectSummary): Promise<boolean>;
  switchToFreeMode(): Promise<boolean>;
  /** Downloads the project first when it is not on this computer yet. */
  switchRemoteProject(project: CloudProject): Promise<boolean>;
  /** Switches to the folder of a conversation; `scope` is its path. */
  switchToFolderOf(scope: string): Promise<boolean>;
  /** Lets the student choose a folder of their own, and opens it. */
  importFolder(): Promise<void>;
}

export function createProjectMoves(
  page: Needs<'column' | 'navigation' | 'place' | 'session'>,
): PageModule<ProjectMoves> {
  const { zolt, t, el } = page;
  const switchFailed = (error: string) => t('project.switchFailed', { error });

  const switchToFreeMode = () => switchActiveProject();

  function switchActiveProject(project?: LocalProjectSummary): Promise<boolean> {
    return page.navigation.moveToFolder({ ask: () => enter(project), failure: switchFailed });
  }

  async function enter(project?: LocalProjectSummary): Promise<true> {
    // A folder without a cloud project is identified by its path.
    if (project?.projectId === null) await zolt.importLocalFolder(project.folderPath);
    else await zolt.setActiveSyncProject(project?.projectId ?? null);
    return true;
  }

  function switchRemoteProject({ id }: CloudProject): Promise<boolean> {
    return page.navigation.moveToFolder({ ask: () => zolt.openSyncProject(id), failure: switchFailed });
  }

  function switchToFolderOf(scope: string): Promise<boolean> {
    if (scope === page.place.freeRoot) return switchToFreeMode();
    return page.navigation.moveToFolder({
      async ask(signal) {
        const projects = await zolt.listLocalSyncProjects();
        if (signal.aborted) return undefined; // the student has gone elsewhere meanwhile
        const project = projects.find(({ folderPath }) => folderPath === scope);
        if (!project) throw failureError('local_project_not_found', 'folderGone');
        return enter(project);
      },
      failure: () => t('conv.scope.openElsewhereFailed'),
    });
  }

  async function importFolder(): Promise<void> {
    el.openFolderBtn.disabled = true;
    await page.navigation.moveToFolder({
      async ask() {
        const imported = await zolt.importLocalFolder();
        return imported.status === 'cancelled' ? undefined : imported;
      },
      failure: (error) => t('folder.openFailed', { error }),
    });
    el.openFolderBtn.disabled = false;
  }

  return {
    verbs: { switchActiveProject, switchToFreeMode, switchRemoteProject, switchToFolderOf, importFolder },
    start() {
      zolt.onEarlierWorkAwaited((isAwaited) => {
        if (isAwaited && page.session.signedIn) page.column.appendInfoMessage(t('sync.earlierWork'));
      });
      el.openFolderBtn.addEventListener('click', () => void importFolder());
    },
  };
}
