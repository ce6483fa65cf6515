import { projectSlugFromName } from '@zolt/agent-protocol/project-slug';
import type { Account } from '../accounts';
import type { PublicRoute, Route } from '../http';
import type { Memory } from '../memory';
import { fileRoutes } from './files';
import { keyRoutes } from './keys';
import { mediaRoutes } from './media';
import { noteRoutes } from './notes';
import { createProjectShelf, projectRoutes, type StoredProject } from './projects';
import type { PublishedSkill } from './published-skills';
import { siteRoutes } from './sites';
import { createSkillShelf } from './skills';
import { versionRoutes } from './versions';

/** The web platform. Each of its subjects is a module that gives its routes. */
export interface Platform {
  routes: (Route | PublicRoute)[];
  createProject(account: Account, name: string): StoredProject;
  /** Puts a skill, or a new version of one, into the catalogue. */
  publishSkill(skill: PublishedSkill): void;
  projectsOf(account: Account): StoredProject[];
  /** The texts of a project's files by path; bytes stand as base64. */
  filesOf(project: StoredProject): Record<string, string>;
}

export function createPlatform(memory: Memory): Platform {
  const shelf = createProjectShelf(memory);
  const skills = createSkillShelf();
  return {
    routes: [
      ...projectRoutes(shelf),
      ...fileRoutes(shelf, memory),
      ...versionRoutes(shelf, memory),
      ...siteRoutes(shelf, memory),
      ...keyRoutes(shelf, memory),
      ...noteRoutes(shelf, memory),
      ...mediaRoutes(memory),
      ...skills.routes,
    ],
    publishSkill: skills.publish,
    createProject: (account, name) =>
      shelf.create(account, { name, slug: projectSlugFromName(name) ?? 'project' }).value,
    projectsOf: (account) => shelf.of(account).map(({ value }) => value),
    filesOf: ({ files }) =>
      Object.fromEntries(
        Object.values(files).map(({ path, isText, contentKey }) => [
          path,
          memory.bytes(contentKey).toString(isText ? 'utf8' : 'base64'),
        ]),
      ),
  };
}
