import { randomUUID } from 'node:crypto';
import { isRecord } from '@zolt/agent-protocol/records';
import type { FileVersionRecord, VersionRestoreResponse } from '@zolt/sync-engine/platform/platform-records';
import { recordByPath } from '@zolt/sync-engine/project/project-paths';
import { Refusal, type Route } from '../http';
import type { Memory } from '../memory';
import { toStoredFile } from './files';
import {
  nextTimestamp,
  PROJECT_PATH,
  type ProjectStore,
  type StoredFiles,
  type StoredProject,
  type StoredVersion,
} from './projects';

const VERSIONS = new RegExp(`^${PROJECT_PATH}/versions$`);
const RESTORE = new RegExp(`^${PROJECT_PATH}/versions/([^/]+)/restore$`);

/** Routes that list, create and restore versions of a project. */
export function versionRoutes(store: ProjectStore, memory: Memory): Route[] {
  return [
    {
      method: 'GET',
      path: VERSIONS,
      answer(request, _response, id = '') {
        const { versions } = store.open(request, id).value;
        const turnId = request.query.get('sourceTurnId');
        const before = request.query.get('beforeCreatedAt');
        const limit = Number(request.query.get('limit') ?? versions.length);
        const found = versions.filter(
          ({ sourceTurnId, createdAt }) =>
            (turnId === null || sourceTurnId === turnId) && (before === null || createdAt < before),
        );
        return { versions: found.reverse().slice(0, limit).map(recordOf) };
      },
    },
    {
      method: 'POST',
      path: VERSIONS,
      answer(request, _response, id = '') {
        const project = store.open(request, id);
        const { source, sourceTurnId, label, changes } = isRecord(request.body) ? request.body : {};
        if (typeof source !== 'string' || !Array.isArray(changes)) throw new Refusal(400, 'invalid_version');
        const files = recordByPath(Object.entries(project.value.files));
        for (const change of changes) {
          if (change.kind === 'delete') delete files[change.path];
          else files[change.path] = toStoredFile(project.value, change, memory);
        }
        recordCurrentFiles(project.value, 'before_change');
        const version = addVersion(project.value, files, { source, sourceTurnId, label });
        project.changed();
        return { version: recordOf(version) };
      },
    },
    {
      method: 'POST',
      path: RESTORE,
      answer(request, _response, id = '', versionId = ''): VersionRestoreResponse {
        const project = store.open(request, id);
        const stored = project.value;
        const version = stored.versions.find((candidate) => candidate.id === versionId);
        if (!version) throw new Refusal(404, 'version_not_found', 'There is no such version.');
        const { label } = isRecord(request.body) ? request.body : {};
        const safetyNetVersion = addVersion(stored, stored.files, { source: 'restore_safety_net', label });
        const deletedPaths = Object.keys(stored.files).filter((path) => !version.files[path]);
        const updatedAt = nextTimestamp();
        stored.files = recordByPath(
          Object.entries(version.files).map(([path, file]) => [path, { ...file, updatedAt }]),
        );
        stored.latestVersionId = version.id;
        stored.project.updatedAt = updatedAt;
        project.changed();
        const fileCount = Object.keys(stored.files).length;
        return {
          safetyNetVersion: recordOf(safetyNetVersion),
          restored: { versionId: version.id, fileCount, deletedPaths },
        };
      },
    },
  ];
}

/** Saves changes since the latest version as their own version, so that they do not seem part of the next one. */
function recordCurrentFiles(project: StoredProject, source: string): void {
  const latest = project.versions.find(({ id }) => id === project.latestVersionId);
  if (!latest || !isSameState(latest.files, project.files)) addVersion(project, project.files, { source });
}

function addVersion(
  project: StoredProject,
  files: StoredFiles,
  { source, sourceTurnId, label }: { source: string; sourceTurnId?: unknown; label?: unknown },
): StoredVersion {
  const version = {
    id: `version_${randomUUID()}`,
    parentVersionId: project.latestVersionId,
    sourceTurnId: typeof sourceTurnId === 'string' ? sourceTurnId : null,
    source,
    createdAt: nextTimestamp(),
    label: typeof label === 'string' ? label : null,
    files: recordByPath(Object.entries(files)),
  };
  project.versions.push(version);
  project.latestVersionId = version.id;
  return version;
}

function isSameState(a: StoredFiles, b: StoredFiles): boolean {
  const paths = Object.keys(a);
  return (
    paths.length === Object.keys(b).length &&
    paths.every((path) => a[path]?.contentKey === b[path]?.contentKey)
  );
}

function recordOf({
  id,
  parentVersionId,
  sourceTurnId,
  source,
  createdAt,
}: StoredVersion): FileVersionRecord {
  return { id, parentVersionId, sourceTurnId, source, createdAt };
}
