import { join } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { mt } from '../i18n/main-texts';
import { projectFiles } from '../project/project-files';
import { ensureBuilt } from '../publish/build-step';
import { DEPLOY_CONFIG_FILE } from '../publish/deploy-root';
import { collectOutputManifest } from '../publish/manifest';
import { type DeployCommitResponse, publishDirectToQarn } from '../publish/upload';
import { raceAbort } from '../race-abort';
import { SILENCE_LIMIT_MS } from '../service-client';
import { fetchUnlessSilent } from '../silent-line';
import type { PlatformDeployResult } from '../tools/platform/platform-bridge';
import type { SyncCore } from './core';
import { takeNewerWork } from './newer-work';
import type { ActiveProject, PublishRequest, PublishResult, SyncStatusPayload } from './records';

/** Puts the active project online, for the page, the web office and the agent alike. */
export interface PublishFlow {
  /** After the signal nothing goes online any more, unless the platform has been told to switch over already. */
  publish(request?: PublishRequest, signal?: AbortSignal): Promise<PublishResult>;
  /** Where the open project's site is, if it has one and the platform tells. */
  findSite(): Promise<string | null>;
  /** Ends what the platform has not been told to switch over to, and says whether there was any. */
  stop(): boolean;
  /** For the agent: only the folder it works in, and only while that is the active project's. */
  deploy(workspaceRoot: string, signal?: AbortSignal): Promise<PlatformDeployResult>;
  /** The active project when its folder is this one. */
  activeFor(folderPath: string): ActiveProject | undefined;
  /** The public address of a site. */
  appsUrl(label: string): string;
}

export interface PublishFlowOptions {
  /** The domain under which published sites live. */
  appsHostDomain: string;
  userDataDir: string;
  /** Media ids of the pictures that the student showed the agent; they stay at home unless a page uses them. */
  findSentPictures?(): ReadonlySet<string>;
}

const MAX_SITE_BYTES = 100 * 1024 * 1024;
const NOT_CONNECTED =
  '이 폴더는 ZOLT 프로젝트로 연결돼 있지 않아 배포할 수 없어요. ' +
  "사용자에게 앱의 '새 프로젝트'로 시작해 달라고 안내하세요.";
const STOPPED =
  '취소되었습니다. 이미 공개로 전환된 뒤라면 사이트가 떠 있을 수 있으니 platform_status로 확인하세요.';

export function createPublishFlow(
  core: SyncCore,
  { appsHostDomain, userDataDir, findSentPictures }: PublishFlowOptions,
): PublishFlow {
  // Names of this very computer can have no certificate.
  const scheme = /^localhost(:|$)/.test(appsHostDomain) ? 'http' : 'https';
  const appsUrl = (label: string) => `${scheme}://${label}.${appsHostDomain}/`;

  /** What went online last. */
  let latest: { projectId: string; files: string; answer: DeployCommitResponse } | undefined;

  /** Of the publishes that can still be stopped. */
  const stoppable = new Set<AbortController>();

  async function publish(request?: PublishRequest, stopped?: AbortSignal): Promise<PublishResult> {
    const stopping = new AbortController();
    const signals = [stopping.signal, ...(stopped ? [stopped] : [])];
    const end = () => void stoppable.delete(stopping);
    stoppable.add(stopping);
    return putOnline(request, AbortSignal.any(signals), end).finally(end);
  }

  async function putOnline(
    { outputSubdir, subdomain }: PublishRequest = {},
    stopped: AbortSignal,
    onSwitch: () => void,
  ): Promise<PublishResult> {
    const operation = core.captureSessionOperation();
    const project = core.getActive();
    if (!project) throw failureError('no_active_project', 'noProject');
    const { projectId, folderPath } = project;
    const latestBefore = latest;

    const signal = AbortSignal.any([operation.signal, stopped]);
    const isActive = () => {
      const active = core.getActive();
      return active?.projectId === projectId && active.folderPath === folderPath;
    };
    const isCurrent = () => !signal.aborted && isActive();
    function check(): void {
      signal.throwIfAborted();
      if (!isActive()) throw failureError('stale_active_project', 'projectLeft');
    }
    const report = (detail: string, kind: SyncStatusPayload['kind'] = 'syncing') =>
      core.send('SYNC_STATUS_CHANGED', {
        kind,
        projectId,
        projectName: project.name,
        folderPath,
        detail,
        updatedAt: Date.now(),
      });

    check();
    const ignorer = await ZoltIgnorer.fromWorkspace(operation.workspaceRoot);
    check();
    report(mt('deploy.preparing'));
    const isReady = takeNewerWork(core, operation, project, check).then(
      () => operation.engine.untilWhole(projectId), // a pull under way has half the site changed
    );
    await raceAbort(isReady, signal).finally(check);
    await ensureBuilt({
      folderPath,
      userDataDir,
      signal,
      onProgress(stage) {
        if (isCurrent()) report(mt(stage === 'install' ? 'deploy.installing' : 'deploy.building'));
      },
    });
    check();
    report(mt('deploy.analyzing'));
    const site = await collectOutputManifest({
      folderPath,
      ignorer,
      maxBytes: MAX_SITE_BYTES,
      ...(findSentPictures && { sentPictures: findSentPictures() }),
      ...(outputSubdir !== undefined && { outputSubdir }),
    });
    check();
    const files = JSON.stringify(site.files);
    const { url, shortShareId, deploy } = await core.enqueueCriticalMutation('publishing', async () => {
      check();
      // The student and the agent may publish the same at the same time.
      if (latest && latest !== latestBefore && latest.projectId === projectId && latest.files === files) {
        const { answer } = latest;
        if (subdomain === undefined || subdomain === answer.shortShareId) return answer;
      }
      const answer = await publishDirectToQarn({
        baseUrl: core.baseUrl,
        token: operation.token,
        fetchImpl: fetchUnlessSilent(SILENCE_LIMIT_MS),
        projectId,
        files: site.files,
        blobs: site.blobs,
        ...(subdomain !== undefined && { subdomain }),
        signal,
        assertStillWanted() {
          check();
          onSwitch();
        },
        onUploadProgress(uploaded, total) {
          if (!isCurrent()) return;
          report(total === 0 ? mt('deploy.uploading') : mt('deploy.uploadingProgress', { uploaded, total }));
        },
      });
      latest = { projectId, files, answer };
      return answer;
    });
    // The site is online, wherever the student has gone meanwhile.
    const { revision, sizeBytes, fileCount, deployedAt } = deploy;
    if (isCurrent()) report(mt('deploy.doneRevision', { revision }), 'idle');
    const { outputDir, candidates } = site;
    if (outputSubdir !== undefined) await writeDeployDeclaration(folderPath, outputDir);
    return {
      url,
      absoluteUrl: appsUrl(shortShareId),
      shortShareId,
      ...{ revision, sizeBytes, fileCount, deployedAt },
      ...{ outputDir, candidates },
    };
  }

  function activeFor(folderPath: string): ActiveProject | undefined {
    const project = core.findSessionOperation() && core.getActive();
    return project?.folderPath === folderPath ? project : undefined;
  }

  async function findSite(): Promise<string | null> {
    const session = core.findSessionOperation();
    const project = core.getActive();
    if (!session || !project) return null;
    const client = core.clientFor(session.token, session.signal);
    const record = await client.getProject(project.projectId).catch(() => undefined); // it is shown the next time
    return record?.shortShareId ? appsUrl(record.shortShareId) : null;
  }

  return {
    publish,
    findSite,
    stop() {
      const stopped = [...stoppable];
      for (const publishing of stopped) {
        publishing.abort(failureError('publish_stopped', { code: 'publishStopped' }));
      }
      return stopped.length > 0;
    },
    async deploy(workspaceRoot, signal) {
      if (!activeFor(workspaceRoot)) {
        throw new Error(core.isOpening() ? mt('error.projectsLoading') : NOT_CONNECTED);
      }
      const { url, absoluteUrl, revision, fileCount } = await raceAbort(publish({}, signal), signal, STOPPED);
      return { url, absoluteUrl, revision, fileCount };
    },
    activeFor,
    appsUrl,
  };
}

/** The next publish takes the same folder without being asked. */
async function writeDeployDeclaration(folderPath: string, outputDir: string): Promise<void> {
  try {
    await projectFiles(folderPath).replace(
      join(folderPath, DEPLOY_CONFIG_FILE),
      `${JSON.stringify({ outputDir }, null, 2)}\n`,
    );
  } catch {
    // The site is online all the same.
  }
}
