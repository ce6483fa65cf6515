import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import type { ProjectKeyRecord } from '@zolt/sync-engine/platform/platform-records';
import { mt } from '../i18n/main-texts';
import { decodeText, projectFiles, readProjectFile } from '../project/project-files';
import type { SessionOperation, SyncCore } from '../sync/core';
import type { PublishFlow } from '../sync/publish-flow';
import type { ActiveProject } from '../sync/records';
import type {
  PlatformBridge,
  PlatformConnectResult,
  PlatformStatus,
} from '../tools/platform/platform-bridge';

/** The whole key of a project. The platform shows a key only once, so the project folder stores it. */
export interface KeyCache {
  projectId: string;
  projectKey: string;
  keyPrefix: string;
  /** ISO 8601. */
  savedAt: string;
}

const KEY_CACHE_PATH = '.zolt/platform.json';
const MAX_CACHE_BYTES = 64 * 1024;

const MESSAGES = {
  not_signed_in: 'ZOLT에 로그인되어 있지 않아요. 사용자에게 앱에서 로그인해 달라고 안내하세요.',
  not_connected:
    '이 폴더는 ZOLT 프로젝트로 연결돼 있지 않아요. ' +
    "사용자에게 앱의 '새 프로젝트' 또는 '프로젝트 열기'로 이 작업을 시작해 달라고 안내하세요.",
  needs_rotation:
    '이 프로젝트에는 이미 발급된 키가 있지만 로컬에 저장돼 있지 않아요. ' +
    '키는 발급 시 한 번만 볼 수 있어서 다시 발급(회전)해야 하는데, ' +
    '그러면 기존 키를 쓰는 배포본은 더 이상 동작하지 않아요. 계속하려면 allowRotate: true로 다시 호출하세요. ' +
    '(보통 이 프로젝트의 배포본이 아직 플랫폼 기능을 쓰지 않았다면 안전합니다)',
};

/** Gives the agent the key with which a published page uses the platform's services. */
export function createPlatformKey(
  core: SyncCore,
  { activeFor, appsUrl }: Pick<PublishFlow, 'activeFor' | 'appsUrl'>,
): Pick<PlatformBridge, 'status' | 'connect'> {
  async function readStatus(folderPath: string): Promise<PlatformStatus> {
    const unconnected = { connected: false, platformBaseUrl: core.baseUrl } as const;
    const session = core.findSessionOperation();
    if (!session) return { signedIn: false, ...unconnected, ...(core.isOpening() && { isOpening: true }) };
    const project = activeFor(folderPath);
    if (!project) return { signedIn: true, ...unconnected };

    const { projectId, name } = project;
    const client = core.clientFor(session.token, session.signal);
    const [keys, record, cache] = await Promise.all([
      client.listProjectKeys(projectId).catch(() => []),
      client.getProject(projectId).catch(() => undefined),
      readKeyCache(folderPath),
    ]);
    if (session.signal.aborted) return { signedIn: false, ...unconnected };
    if (activeFor(folderPath)?.projectId !== projectId) return { signedIn: true, ...unconnected };
    const activeKey = findActiveKey(keys);
    return {
      signedIn: true,
      connected: true,
      platformBaseUrl: core.baseUrl,
      reachable: record !== undefined,
      projectId,
      projectName: name,
      hasProjectKey: activeKey !== undefined,
      cachedKeyAvailable: matches(cache, projectId, activeKey),
      publishedUrl: record?.shortShareId ? appsUrl(record.shortShareId) : null,
    };
  }

  async function connect(folderPath: string, allowRotate: boolean): Promise<PlatformConnectResult> {
    const session = core.findSessionOperation();
    if (!session && core.isOpening()) throw new Error(mt('error.projectsLoading'));
    if (!session) return refuse('not_signed_in');
    const project = activeFor(folderPath);
    if (!project) return refuse('not_connected');

    const { projectId } = project;
    const assertActive = () => {
      session.signal.throwIfAborted();
      if (activeFor(folderPath)?.projectId !== projectId) throw new Error('stale_active_project');
    };
    const found = await findKey(session, project, assertActive);
    if (found.cached) return accept(found.cached, false);
    if (found.activeKey && !allowRotate) return refuse('needs_rotation');

    return core.enqueueCriticalMutation('key', async () => {
      assertActive();
      // An earlier call in the queue may have issued a key, which another new key would revoke.
      const latest = await findKey(session, project, assertActive);
      if (latest.cached) return accept(latest.cached, false);
      if (latest.activeKey && !allowRotate) return refuse('needs_rotation');
      const { key, keyPrefix } = await core.clientFor(session.token).rotateProjectKey(projectId);
      const issued = { projectId, projectKey: key, keyPrefix, savedAt: new Date().toISOString() };
      await writeKeyCache(folderPath, issued);
      return accept(issued, latest.activeKey !== undefined);
    });
  }

  /** Returns the record of the active key, and the whole key if the project folder has it. */
  async function findKey(
    session: SessionOperation,
    { projectId, folderPath }: ActiveProject,
    assertActive: () => void,
  ) {
    const activeKey = findActiveKey(
      await core.clientFor(session.token, session.signal).listProjectKeys(projectId),
    );
    assertActive();
    const cache = await readKeyCache(folderPath);
    assertActive();
    return { activeKey, cached: matches(cache, projectId, activeKey) ? cache : undefined };
  }

  function accept({ projectId, projectKey }: KeyCache, rotated: boolean): PlatformConnectResult {
    const platformBaseUrl = core.baseUrl;
    const sdkUrl = `${platformBaseUrl}/sdk/v1/zolt.js`;
    return { ok: true, projectId, projectKey, platformBaseUrl, sdkUrl, rotated };
  }

  return { status: readStatus, connect: (folderPath, { allowRotate }) => connect(folderPath, allowRotate) };
}

export function keyCachePath(folderPath: string): string {
  return join(folderPath, KEY_CACHE_PATH);
}

export async function readKeyCache(folderPath: string): Promise<KeyCache | undefined> {
  const file = await readProjectFile(folderPath, KEY_CACHE_PATH, {
    maxBytes: MAX_CACHE_BYTES,
    isDenied: () => false,
  });
  try {
    const cache: unknown = file.ok && JSON.parse(decodeText(file.bytes));
    return isKeyCache(cache) ? cache : undefined;
  } catch {
    return undefined; // if the cache is unreadable, the project needs a new key
  }
}

export async function writeKeyCache(folderPath: string, cache: KeyCache): Promise<void> {
  const text = `${JSON.stringify(cache, null, 2)}\n`;
  await projectFiles(folderPath, () => false).replace(keyCachePath(folderPath), text);
}

function isKeyCache(value: unknown): value is KeyCache {
  const names = ['projectId', 'projectKey', 'keyPrefix'];
  return isRecord(value) && names.every((name) => typeof value[name] === 'string' && value[name] !== '');
}

function findActiveKey(keys: readonly ProjectKeyRecord[]): ProjectKeyRecord | undefined {
  return keys.find(({ status }) => status === 'active');
}

function matches(
  cache: KeyCache | undefined,
  projectId: string,
  activeKey: ProjectKeyRecord | undefined,
): cache is KeyCache {
  return activeKey !== undefined && cache?.projectId === projectId && cache.keyPrefix === activeKey.keyPrefix;
}

function refuse(reason: keyof typeof MESSAGES): PlatformConnectResult {
  return { ok: false, reason, message: MESSAGES[reason] };
}
