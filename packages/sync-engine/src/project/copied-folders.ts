import { realpath } from 'node:fs/promises';
import type { LocalProject, WorkspaceMeta } from './workspace-store';

/** A folder that knows its project on the platform. */
export interface LinkedProject extends LocalProject {
  meta: WorkspaceMeta;
}

export interface ProjectFolders {
  /** One for each project. */
  keepers: LinkedProject[];
  /** They have a project's notes only because somebody copied its folder: what is in them is other work. */
  copies: LinkedProject[];
}

/** The folder that still has the name in its notes keeps the project, else the one that was synced last. */
export async function sortOutCopies(projects: readonly LocalProject[]): Promise<ProjectFolders> {
  const keepers = new Map<string, LinkedProject>();
  const copies: LinkedProject[] = [];
  for (const project of projects.filter(isLinked).sort(byClaim)) {
    const keeper = keepers.get(project.meta.projectId);
    if (!keeper) keepers.set(project.meta.projectId, project);
    else if (!(await isSameFolder(keeper, project))) copies.push(project);
  }
  return { keepers: [...keepers.values()], copies };
}

export function lastSyncOf({ lastPushedAt, lastPulledAt }: WorkspaceMeta): number {
  return Date.parse(lastPushedAt ?? lastPulledAt ?? '') || 0;
}

function isLinked(project: LocalProject): project is LinkedProject {
  return project.meta !== null;
}

function byClaim(a: LinkedProject, b: LinkedProject): number {
  const isNamed = ({ slug, meta }: LinkedProject) => Number(slug === meta.slug);
  return isNamed(b) - isNamed(a) || lastSyncOf(b.meta) - lastSyncOf(a.meta);
}

/** A link among the projects leads to one of them. */
async function isSameFolder(a: LocalProject, b: LocalProject): Promise<boolean> {
  const [first, second] = [a, b].map(({ folderPath }) => realpath(folderPath).catch(() => folderPath));
  return (await first) === (await second);
}
