import type { LocalProjectSummary } from '@zolt/agent-runtime/sync/records';
import type { Needs, PageModule } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { pickerPathLabel } from './folder-names';
import type { CloudProject } from './project-moves';

/** The list of all projects, on this computer and in the cloud. */
export interface ProjectPicker {
  openProjectPicker(): Promise<void>;
}

interface PickerRow {
  title: string;
  sub: string;
  isCurrent?: boolean;
  choose(): Promise<unknown>;
}

export function createProjectPicker(
  page: Needs<'newProject' | 'place' | 'projectMoves'>,
): PageModule<ProjectPicker> {
  const { zolt, t, el } = page;
  const { projectPickerDialog: dialog, projectPickerList: list } = el;
  let requests = 0;
  /** The cloud's last list, shown again if the cloud does not answer. */
  let cloudProjects: readonly CloudProject[] = [];
  let lastChoice: HTMLElement | undefined;

  async function openProjectPicker(): Promise<void> {
    const request = ++requests;
    lastChoice = undefined; // the end of an earlier switch must not close the new list
    list.replaceChildren(createRow(newProjectRow), createRow(freeModeRow()));
    list.ariaBusy = 'true';
    if (!dialog.open) dialog.showModal();
    const asked = zolt.listRemoteSyncProjects().catch(() => undefined);
    const local = await zolt.listLocalSyncProjects().catch(() => []); // the cloud's list is still worth showing
    if (request !== requests) return;
    const rows = localRows(local);
    list.append(...rows.map(createRow)); // shown without waiting for the cloud, which may be slow
    const remote = await asked;
    if (request !== requests) return;
    list.ariaBusy = 'false';
    cloudProjects = remote ?? cloudProjects;
    const cloudOnes = cloudRows(cloudProjects, local);
    list.append(...cloudOnes.map(createRow));
    if (!remote) list.append(createPart('p', 'menu-note', t('picker.cloudUnknown')));
    else if (rows.length + cloudOnes.length === 0)
      list.append(createPart('p', 'menu-note', t('picker.empty')));
  }

  const newProjectRow: PickerRow = {
    title: t('picker.newProject'),
    sub: t('picker.newProjectDesc'),
    async choose() {
      dialog.close();
      void page.newProject.newCloudProject();
    },
  };

  function freeModeRow(): PickerRow {
    return {
      title: t('project.freeMode'),
      sub: t('project.freeModeHint'),
      isCurrent: page.place.isFreeRoot,
      choose: page.projectMoves.switchToFreeMode,
    };
  }

  function localRows(projects: readonly LocalProjectSummary[]): PickerRow[] {
    const { folder, freeRoot } = page.place;
    const listed = projects.filter(({ folderPath }) => folderPath !== freeRoot);
    return usableProjects(listed, folder).map((project) => ({
      title: project.name,
      sub: pickerPathLabel(project.folderPath),
      isCurrent: project.folderPath === folder, // by path: a project whose folder was renamed can be chosen again
      choose: () => page.projectMoves.switchActiveProject(project),
    }));
  }

  function cloudRows(projects: readonly CloudProject[], local: readonly LocalProjectSummary[]): PickerRow[] {
    return projects
      .filter(({ id }) => !local.some(({ projectId }) => projectId === id))
      .map((project) => ({
        title: project.name,
        sub: `${t('picker.cloudProject')} · ${project.slug}`,
        choose: () => page.projectMoves.switchRemoteProject(project),
      }));
  }

  function createRow({ title, sub, isCurrent = false, choose }: PickerRow): HTMLElement {
    const row = createButton('list-row', '', () => {
      if (isCurrent) dialog.close();
      else void follow(row, choose);
    });
    const text = createPart('span', 'row-text');
    text.append(createPart('span', 'row-title', title), createPart('span', 'row-sub', sub));
    row.append(text);
    if (isCurrent) {
      row.classList.add('active');
      row.ariaCurrent = 'true';
      row.append(createPart('span', 'row-badge', t('picker.current')));
    }
    return row;
  }

  /** Keeps the list open until the switch is done: during a slow download, the student may choose another project. */
  async function follow(row: HTMLElement, choose: () => Promise<unknown>): Promise<void> {
    lastChoice?.removeAttribute('aria-busy');
    lastChoice = row;
    row.ariaBusy = 'true';
    await choose();
    if (lastChoice === row) dialog.close(); // after a failure, too: the conversation shows the error
  }

  return {
    verbs: { openProjectPicker },
    start() {
      el.projectPickerClose.addEventListener('click', () => dialog.close());
      el.projectSwitchBtn.addEventListener('click', () => void openProjectPicker());
    },
    signInChanged() {
      cloudProjects = [];
    },
  };
}

/** Keeps only one folder of each project, preferably the open one. */
function usableProjects(
  projects: readonly LocalProjectSummary[],
  activeFolder: string | undefined,
): LocalProjectSummary[] {
  const byId = new Map<string, LocalProjectSummary>();
  for (const project of projects) {
    const { folderPath, projectId } = project;
    const id = projectId ?? folderPath;
    if (!byId.has(id) || folderPath === activeFolder) byId.set(id, project);
  }
  return [...byId.values()];
}
