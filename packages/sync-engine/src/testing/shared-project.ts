import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import type { ConflictPair, ConflictPolicy } from '../comparison/classification';
import { createQarnApiClient, type QarnApiClient } from '../platform/platform-client';
import type { RemoteProject } from '../platform/platform-records';
import { ZoltIgnorer } from '../project/ignorer';
import { SyncEngine } from '../sync-engine';
import type { VersionDetails } from '../versions';
import { DEFAULT_DEBOUNCE_MS } from '../watch/file-watcher';

/** File contents by path. Pictures and databases are read as base64. */
export type Files = Record<string, string>;

/** One project on the web platform, and the computers that work on it. */
export interface SharedProject {
  services: LocalServices;
  api: QarnApiClient;
  project: RemoteProject;
  files(): Files;
  versions(): { id: string; files: Files }[];
  put(path: string, content: string): Promise<void>;
  /** Opens a computer that already has the project's files. `decide` answers the engine's questions. */
  openComputer(
    decide?: (pair: ConflictPair) => Awaited<ReturnType<ConflictPolicy>> | ReturnType<ConflictPolicy>,
    debounceMs?: number,
    hold?: typeof holdFolder,
  ): Promise<Computer>;
  close(): Promise<void>;
}

export interface Computer {
  engine: SyncEngine;
  workspaceRoot: string;
  folder: string;
  questions: ConflictPair[];
  /** All files in the project's folder, except those that sync ignores. */
  files(): Files;
  write(files: Record<string, string | Buffer>): void;
  push(): ReturnType<SyncEngine['push']>;
  pull(): ReturnType<SyncEngine['pull']>;
  snapshot(options?: Partial<VersionDetails>): ReturnType<SyncEngine['createSnapshot']>;
  restore(versionId?: string | null): ReturnType<SyncEngine['restoreVersion']>;
}

export async function startSharedProject(): Promise<SharedProject> {
  const services = await startLocalServices();
  const stored = services.platform.createProject(services.accounts.newcomer, 'Game');
  const { project } = stored;
  const api = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
  const computers: Computer[] = [];

  return {
    services,
    api,
    project,
    files: () => services.platform.filesOf(stored),
    versions: () =>
      stored.versions.map(({ id, files }) => ({
        id,
        files: services.platform.filesOf({ ...stored, files }),
      })),
    async put(path, content) {
      const sizeBytes = Buffer.byteLength(content);
      const file = { path, content, storageObjectPath: null, sizeBytes, mimeType: 'text/plain' };
      await api.upsertFile(project.id, file);
    },
    async openComputer(decide = () => 'keep_remote', debounceMs = DEFAULT_DEBOUNCE_MS, hold = holdFolder) {
      const workspaceRoot = mkdtempSync(join(tmpdir(), 'zolt-sync-'));
      const questions: ConflictPair[] = [];
      const engine = new SyncEngine({
        workspaceRoot,
        apiClient: api,
        ignorer: new ZoltIgnorer(),
        holdFolder: hold,
        debounceMs,
        async conflictPolicy(pair) {
          questions.push(pair);
          return decide(pair);
        },
      });
      const folder = await engine.createLocalProjectFromRemote(project);
      const computer: Computer = {
        engine,
        workspaceRoot,
        folder,
        questions,
        files: () => readFiles(folder),
        write(files) {
          for (const [path, content] of Object.entries(files)) {
            mkdirSync(dirname(join(folder, path)), { recursive: true });
            writeFileSync(join(folder, path), content);
          }
        },
        push: () => engine.push(project.id),
        pull: () => engine.pull(project.id),
        snapshot: (options) =>
          engine.createSnapshot(project.id, { source: 'ai_turn', turnId: 'turn-1', ...options }),
        restore: (versionId) => engine.restoreVersion(project.id, versionId ?? ''),
      };
      computers.push(computer);
      return computer;
    },
    async close() {
      for (const { engine, workspaceRoot } of computers) {
        engine.detachAll();
        await engine.runExclusive(project.id, async () => {}); // a running operation may still write into the folder
        rmSync(workspaceRoot, { recursive: true, maxRetries: 10 }); // operations of other projects may still write
      }
      await services.close();
    },
  };
}

function readFiles(folder: string): Files {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(
    (path) => !/^(\.zolt|node_modules)/.test(path) && statSync(join(folder, path)).isFile(),
  );
  return Object.fromEntries(
    paths.map((path) => [
      path,
      readFileSync(join(folder, path), /\.(png|db)$/.test(path) ? 'base64' : 'utf8'),
    ]),
  );
}
