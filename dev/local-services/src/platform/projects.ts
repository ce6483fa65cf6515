import { randomUUID } from 'node:crypto';
import { isRecord } from '@zolt/agent-protocol/records';
import type {
  FileVersionRecord,
  RemoteFile,
  RemoteProject,
} from '@zolt/sync-engine/platform/platform-records';
import { recordByPath } from '@zolt/sync-engine/project/project-paths';
import type { Account } from '../accounts';
import { Refusal, type Route, type SignedRequest } from '../http';
import type { Kept, Memory } from '../memory';

/** All that the platform holds of one project. */
export interface StoredProject {
  accountId: string;
  project: RemoteProject;
  files: StoredFiles;
  /** The newest bytes that came for each path. They count once a file or a version takes them up. */
  uploads: Record<string, string>;
  versions: StoredVersion[];
  /** The version that the files were last equal to. */
  latestVersionId: string | null;
}

/** Files by path. */
export type StoredFiles = Record<string, StoredFile>;

export interface StoredFile extends Omit<RemoteFile, 'content'> {
  isText: boolean;
  /** Finds the file's bytes in the memory. */
  contentKey: string;
}

export interface StoredVersion extends FileVersionRecord {
  label: string | null;
  files: StoredFiles;
}

export interface ProjectShelf {
  /** The project as its owner gets it; refuses everybody else. */
  open(request: SignedRequest, projectId: string): Kept<StoredProject>;
  of(account: Account): Kept<StoredProject>[];
  create(account: Account, wish: { name: string; slug: string; template?: string }): Kept<StoredProject>;
}

/** The platform's own address for a project. */
export const PROJECT_PATH = '/api/zolt-agent/projects/([^/]+)';

export function createProjectShelf(memory: Memory): ProjectShelf {
  const projects = memory.records<StoredProject>('projects');

  function of(account: Account): Kept<StoredProject>[] {
    return projects.filter(({ value }) => value.accountId === account.id);
  }

  return {
    of,
    open(request, projectId) {
      const found = of(request.account).find(({ value }) => value.project.id === projectId);
      if (!found) throw new Refusal(404, 'project_not_found', 'There is no such project.');
      return found;
    },
    create(account, { name, slug, template = 'dynamic', ...rest }) {
      const taken = new Set(of(account).map(({ value }) => value.project.slug));
      const now = nextMoment();
      const project = {
        id: `project_${randomUUID()}`,
        name,
        slug: freeSlug(slug, taken),
        template,
        visibility: 'private',
        ...rest,
        createdAt: now,
        updatedAt: now,
      };
      const created = memory.record<StoredProject>(`projects/${project.id}`, () => ({
        accountId: account.id,
        project,
        files: recordByPath(),
        uploads: recordByPath(),
        versions: [],
        latestVersionId: null,
      }));
      created.changed();
      projects.push(created);
      return created;
    },
  };
}

export function projectRoutes(shelf: ProjectShelf): Route[] {
  return [
    {
      method: 'GET',
      path: /^\/api\/zolt-agent\/projects$/,
      answer: ({ account }) => ({ projects: shelf.of(account).map(({ value }) => value.project) }),
    },
    {
      method: 'POST',
      path: /^\/api\/zolt-agent\/projects$/,
      answer({ account, body }) {
        const { name, slug, template, visibility } = isRecord(body) ? body : {};
        if (typeof name !== 'string' || !name.trim()) {
          throw new Refusal(400, 'invalid_name', 'A project needs a name.');
        }
        if (typeof slug !== 'string' || !/^[a-z0-9-]{1,60}$/.test(slug)) {
          throw new Refusal(400, 'invalid_slug', 'This name cannot stand in an address.');
        }
        const wish = { name, slug, ...texts({ template, visibility }) };
        return { project: shelf.create(account, wish).value.project };
      },
    },
    {
      method: 'GET',
      path: new RegExp(`^${PROJECT_PATH}$`),
      answer: (request, _response, id = '') => ({ project: shelf.open(request, id).value.project }),
    },
  ];
}

let lastMoment = 0;

/** The time of a change as the platform writes it: no two changes have the same. */
export function nextMoment(): string {
  lastMoment = Math.max(Date.now(), lastMoment + 1);
  return new Date(lastMoment).toISOString();
}

function freeSlug(wish: string, taken: ReadonlySet<string>): string {
  let slug = wish;
  for (let number = 2; taken.has(slug); number += 1) slug = `${wish}-${number}`;
  return slug;
}

function texts(members: Record<string, unknown>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(members).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
  );
}
