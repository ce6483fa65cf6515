import { projectSlugFromName } from '@zolt/agent-protocol/project-slug';
import type { Account } from '../accounts';
import type { PublicRoute, Route } from '../http';
import type { Memory } from '../memory';
import { fileRoutes } from './files';
import { keyRoutes } from './keys';
import { mediaRoutes } from './media';
import { noteRoutes } from './notes';
import { createProjectStore, projectRoutes, type StoredProject } from './projects';
import type { PublishedSkill } from './published-skills';
import { siteRoutes } from './sites';
import { createSkillStore } from './skills';
import { versionRoutes } from './versions';

/** Stands in for the web platform. Each topic, such as files or notes, has its own module with routes. */
export interface Platform {
  routes: (Route | PublicRoute)[];
  createProject(account: Account, name: string): StoredProject;
  /** Puts a skill, or a new version of one, into the catalogue. */
  publishSkill(skill: PublishedSkill): void;
  projectsOf(account: Account): StoredProject[];
  /** Returns the contents of a project's files by path. Binary files are in base64. */
  filesOf(project: StoredProject): Record<string, string>;
}

export function createPlatform(memory: Memory): Platform {
  const store = createProjectStore(memory);
  const skills = createSkillStore();
  return {
    routes: [
      ...projectRoutes(store),
      ...fileRoutes(store, memory),
      ...versionRoutes(store, memory),
      ...siteRoutes(store, memory),
      ...keyRoutes(store, memory),
      ...noteRoutes(store, memory),
      ...mediaRoutes(memory),
      ...skills.routes,
    ],
    publishSkill: skills.publish,
    createProject: (account, name) =>
      store.create(account, { name, slug: projectSlugFromName(name) ?? 'project' }).value,
    projectsOf: (account) => store.of(account).map(({ value }) => value),
    filesOf: ({ files }) =>
      Object.fromEntries(
        Object.values(files).map(({ path, isText, contentKey }) => [
          path,
          memory.bytes(contentKey).toString(isText ? 'utf8' : 'base64'),
        ]),
      ),
  };
}
