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
import { STOPPED } from '../tools/results';
import type { SyncCore } from './core';
import { takeNewerWork } from './newer-work';
import type { ActiveProject, PublishRequest, PublishResult, SyncStatusPayload } from './records';

/** Publishes the active project, for the page, the web office and the agent. */
export interface PublishFlow {
  /** The signal cancels the publish, unless the commit request has been sent already. */
  publish(request?: PublishRequest, signal?: AbortSignal): Promise<PublishResult>;
  /** Returns the URL of the active project's site, or null if it has none or the platform does not respond. */
  findSite(): Promise<string | null>;
  /** Cancels all publishes that have not sent their commit request yet. Returns whether there were any. */
  stop(): boolean;
  /** For the agent. Throws unless the agent works in the active project's folder. */
  deploy(workspaceRoot: string, signal?: AbortSignal): Promise<PlatformDeployResult>;
  /** Returns the active project if this is its folder. */
  activeFor(folderPath: string): ActiveProject | undefined;
  appsUrl(label: string): string;
}

export interface PublishFlowOptions {
  /** The domain under which published sites live. */
  appsHostDomain: string;
  userDataDir: string;
  /** Media ids of pictures that the student sent to the agent. They are published only if the site uses them. */
  findSentPictures?(): ReadonlySet<string>;
}

const MAX_SITE_BYTES = 100 * 1024 * 1024;
const NOT_CONNECTED =
  '이 폴더는 ZOLT 프로젝트로 연결돼 있지 않아 배포할 수 없어요. ' +
  "사용자에게 앱의 '새 프로젝트'로 시작해 달라고 안내하세요.";
const PUBLISH_STOPPED = `${STOPPED} 이미 공개로 전환된 뒤라면 사이트가 떠 있을 수 있으니 platform_status로 확인하세요.`;

export function createPublishFlow(
  core: SyncCore,
  { appsHostDomain, userDataDir, findSentPictures }: PublishFlowOptions,
): PublishFlow {
  // Sites under localhost cannot have a certificate, which HTTPS needs.
  const scheme = /^localhost(:|$)/.test(appsHostDomain) ? 'http' : 'https';
  const appsUrl = (label: string) => `${scheme}://${label}.${appsHostDomain}/`;

  /** The last publish that succeeded. */
  let latest: { projectId: string; files: string; answer: DeployCommitResponse } | undefined;

  /** The publishes that have not sent their commit request yet. */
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
    onCommit: () => void,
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
      () => operation.engine.untilWhole(projectId), // a running pull may have replaced only some of the files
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
      // If the student and the agent publish the same files at once, the second publish reuses the first result.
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
          onCommit();
        },
        onUploadProgress(uploaded, total) {
          if (!isCurrent()) return;
          report(total === 0 ? mt('deploy.uploading') : mt('deploy.uploadingProgress', { uploaded, total }));
        },
      });
      latest = { projectId, files, answer };
      return answer;
    });
    // No further checks: the site is online now, even if the student has switched to another project meanwhile.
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
    const record = await client.getProject(project.projectId).catch(() => undefined);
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
      const { url, absoluteUrl, revision, fileCount } = await raceAbort(
        publish({}, signal),
        signal,
        PUBLISH_STOPPED,
      );
      return { url, absoluteUrl, revision, fileCount };
    },
    activeFor,
    appsUrl,
  };
}

/** Records the folder in the project, so that the next publish uses it by default. */
async function writeDeployDeclaration(folderPath: string, outputDir: string): Promise<void> {
  try {
    await projectFiles(folderPath).replace(
      join(folderPath, DEPLOY_CONFIG_FILE),
      `${JSON.stringify({ outputDir }, null, 2)}\n`,
    );
  } catch {
    // Not reported, because the site is online already.
  }
}
