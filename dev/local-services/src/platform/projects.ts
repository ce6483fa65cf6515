import { randomUUID } from 'node:crypto';
import { isRecord } from '@zolt/agent-protocol/records';
import type {
  FileVersionRecord,
  RemoteFile,
  RemoteProject,
} from '@zolt/sync-engine/platform/platform-records';
import { recordByPath } from '@zolt/sync-engine/project/project-paths';
import type { Account } from '../accounts';
import { type AuthenticatedRequest, Refusal, type Route } from '../http';
import type { Memory, MemoryRecord } from '../memory';

/** Everything that the platform stores for one project. */
export interface StoredProject {
  accountId: string;
  project: RemoteProject;
  files: StoredFiles;
  /** Keys of the latest uploads, by path. An upload takes effect once a file or a version refers to it. */
  uploads: Record<string, string>;
  versions: StoredVersion[];
  /** The version that was last created or restored. */
  latestVersionId: string | null;
}

/** Files by path. */
export type StoredFiles = Record<string, StoredFile>;

export interface StoredFile extends Omit<RemoteFile, 'content'> {
  isText: boolean;
  /** The key of the file's bytes in `Memory`. */
  contentKey: string;
}

export interface StoredVersion extends FileVersionRecord {
  label: string | null;
  files: StoredFiles;
}

export interface ProjectStore {
  /** Returns the project. Throws if it does not belong to the account that sent the request. */
  open(request: AuthenticatedRequest, projectId: string): MemoryRecord<StoredProject>;
  of(account: Account): MemoryRecord<StoredProject>[];
  create(
    account: Account,
    wish: { name: string; slug: string; template?: string },
  ): MemoryRecord<StoredProject>;
}

/** Pattern for the URL path of a project. */
export const PROJECT_PATH = '/api/zolt-agent/projects/([^/]+)';

export function createProjectStore(memory: Memory): ProjectStore {
  const projects = memory.records<StoredProject>('projects');

  function of(account: Account): MemoryRecord<StoredProject>[] {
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
      const now = nextTimestamp();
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

export function projectRoutes(store: ProjectStore): Route[] {
  return [
    {
      method: 'GET',
      path: /^\/api\/zolt-agent\/projects$/,
      answer: ({ account }) => ({ projects: store.of(account).map(({ value }) => value.project) }),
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
        return { project: store.create(account, wish).value.project };
      },
    },
    {
      method: 'GET',
      path: new RegExp(`^${PROJECT_PATH}$`),
      answer: (request, _response, id = '') => ({ project: store.open(request, id).value.project }),
    },
  ];
}

let lastTimestamp = 0;

/** Returns the current time, or a slightly later one: no two changes may have the same timestamp. */
export function nextTimestamp(): string {
  lastTimestamp = Math.max(Date.now(), lastTimestamp + 1);
  return new Date(lastTimestamp).toISOString();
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
