import { realpath } from 'node:fs/promises';
import type { LocalProject, WorkspaceMeta } from './workspace-store';

/** A folder whose metadata names its platform project. */
export interface LinkedProject extends LocalProject {
  meta: WorkspaceMeta;
}

export interface ProjectFolders {
  /** The real folder of each project. */
  keepers: LinkedProject[];
  /** Copies of a project's folder whose metadata still names the same project. Their files count as separate work. */
  copies: LinkedProject[];
}

/**
 * Separates the real folder of each project from its copies. The real folder is the one whose name still matches its
 * metadata, otherwise the one that was synced last.
 */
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

/** Resolves links first, because a link to a project's folder is not a copy. */
async function isSameFolder(a: LocalProject, b: LocalProject): Promise<boolean> {
  const [first, second] = [a, b].map(({ folderPath }) => realpath(folderPath).catch(() => folderPath));
  return (await first) === (await second);
}
