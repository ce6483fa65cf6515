import type { Account } from '../accounts';
import type { PublicRoute, Route } from '../http';
import type { Memory } from '../memory';
import { fileRoutes } from './files';
import { createProjectShelf, projectRoutes, type StoredProject } from './projects';
import { versionRoutes } from './versions';

/** The web platform. Each of its subjects is a module that gives its routes. */
export interface Platform {
  routes: (Route | PublicRoute)[];
  createProject(account: Account, name: string): StoredProject;
  projectsOf(account: Account): StoredProject[];
  /** The texts of a project's files by path; bytes stand as base64. */
  filesOf(project: StoredProject): Record<string, string>;
}

export function createPlatform(memory: Memory): Platform {
  const shelf = createProjectShelf(memory);
  return {
    routes: [...projectRoutes(shelf), ...fileRoutes(shelf, memory), ...versionRoutes(shelf, memory)],
    createProject: (account, name) =>
      shelf.create(account, { name, slug: name.toLowerCase().replaceAll(/[^a-z0-9]+/g, '-') }).value,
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
