import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { projectFiles } from '../project/project-files';
import { saveUnderFreeName } from '../project/workspace-files';
import type { BackgroundJobs, SessionOperation, SyncCore } from '../sync/core';
import type { AvatarPollRequest, AvatarVideoPoll, PlatformBridge } from '../tools/platform/platform-bridge';
import { askPlatform, captureSession, PlatformRefusal, textOr } from './ask-platform';
import { type AvatarJobCoords, AvatarJobManager, downloadVideo, type VideoTarget } from './avatar-jobs';
import { type AvatarSubmissions, createAvatarSubmissions } from './avatar-submissions';

export type AvatarVideos = BackgroundJobs &
  Pick<PlatformBridge, 'startAvatarVideo' | 'pollAvatarVideo' | 'handoffAvatarVideo' | 'clearAvatarVideo'>;

/** The known jobs of one projects folder. */
interface Scope {
  submissions: AvatarSubmissions;
  manager: AvatarJobManager;
}

const PATH = '/api/zolt-agent/avatar-video';
/** HTTP statuses that mean that the platform does not know the job, or not in this state. */
const UNKNOWN_JOB: readonly number[] = [400, 404, 409, 410];

/**
 * Makes videos for the agent on the platform. A video takes longer than most turns, so the app can finish it in the
 * background.
 */
export function createAvatarVideos(core: SyncCore, userDataDir: string): AvatarVideos {
  const scopes = new Map<string, Scope>();
  let current: Scope | undefined;

  function currentScope(): Scope {
    if (!current) throw new Error('not_signed_in');
    return current;
  }

  async function pollJob(
    session: SessionOperation,
    { requestId, state }: AvatarPollRequest,
  ): Promise<AvatarVideoPoll> {
    const answer = await askPlatform(core, session, {
      path: `${PATH}/${encodeURIComponent(requestId)}`,
      body: { state },
      server: '영상',
      action: '영상 상태 확인',
      isRead: true,
    });
    const videoUrl = textOr(answer.videoUrl, undefined);
    const newState = textOr(answer.state, undefined);
    return {
      status: textOr(answer.status, 'failed'),
      ...(videoUrl !== undefined && { videoUrl }),
      ...(newState !== undefined && { state: newState }),
      ...(answer.progress !== undefined && { progress: answer.progress }),
    };
  }

  /** Polls a job. Returns the status "unknown" if the platform has forgotten the job. */
  async function pollPossiblyForgotten(
    session: SessionOperation,
    job: AvatarJobCoords,
  ): Promise<AvatarVideoPoll> {
    try {
      return await pollJob(session, job);
    } catch (error) {
      const isForgotten = error instanceof PlatformRefusal && UNKNOWN_JOB.includes(error.status);
      if (isForgotten) return { status: 'unknown' };
      throw error;
    }
  }

  /** Returns the earlier job of the same request, if that job is recent or has a finished video. */
  async function findEarlierJob(
    session: SessionOperation,
    submissions: AvatarSubmissions,
    key: string,
  ): Promise<AvatarJobCoords | undefined> {
    const earlierJob = submissions.find(key);
    if (!earlierJob?.isOld) return earlierJob;
    const { requestId, state } = earlierJob;
    const answer = await pollPossiblyForgotten(session, earlierJob);
    if (answer.videoUrl !== undefined) return { requestId, state: answer.state ?? state };
    submissions.forget(key);
    return undefined;
  }

  /** Creates a manager that stops working when the session ends, because another student may sign in next. */
  function createManager(
    statePath: string,
    submissions: AvatarSubmissions,
    signal: AbortSignal,
  ): AvatarJobManager {
    async function duringSession<T>(work: () => Promise<T>): Promise<T> {
      signal.throwIfAborted();
      const result = await work();
      signal.throwIfAborted();
      return result;
    }
    return new AvatarJobManager({
      statePath,
      poll: (coords) =>
        duringSession(async () => pollPossiblyForgotten(core.captureSessionOperation(), coords)),
      download: (url) => duringSession(() => downloadVideo(url, signal)),
      saveFile: (target, bytes) => duringSession(() => saveVideo(target, bytes)),
      reveal: (path) => core.send('PREVIEW_OPEN', { url: pathToFileURL(path).href }),
      forgetSubmission: submissions.forget,
      keepForNextRequest(key, coords, { targetRel }) {
        submissions.remember(key, coords);
        core.send('VIDEO_NOT_SAVED', { path: targetRel });
      },
      reportFailure: (targetRel) => core.send('VIDEO_NOT_SAVED', { path: targetRel, hasFailed: true }),
    });
  }

  return {
    async enter(scope, { signal, isSignedIn }) {
      const submissions =
        scopes.get(scope)?.submissions ??
        createAvatarSubmissions(join(userDataDir, 'avatar-submissions', `${scope}.json`));
      if (isSignedIn) submissions.load();
      const manager = createManager(join(userDataDir, 'avatar-jobs', `${scope}.json`), submissions, signal);
      current = { submissions, manager };
      scopes.set(scope, current);
    },
    async resume() {
      current?.manager.loadAndResume();
    },
    stop() {
      current?.manager.stopAll();
    },

    async startAvatarVideo({ dedupeKey: key, ...video }) {
      const session = captureSession(core, 'not_signed_in');
      const { manager, submissions } = currentScope();
      const submit = async () => {
        const answer = await askPlatform(core, session, {
          path: PATH,
          body: video,
          server: '영상',
          action: '아바타 영상 시작',
        });
        const requestId = textOr(answer.requestId, undefined);
        const state = textOr(answer.state, undefined);
        if (requestId === undefined || state === undefined)
          throw new Error('영상 서버가 빈 응답을 반환했어요.');
        return { requestId, state };
      };
      return core.enqueueCriticalMutation('films', async () => {
        session.signal.throwIfAborted();
        if (key === undefined) return { ...(await submit()), alreadyBackgrounded: false };
        const earlierJob = manager.lookup(key) ? undefined : await findEarlierJob(session, submissions, key);
        if (earlierJob) {
          const { requestId, state } = earlierJob;
          manager.note(key, earlierJob);
          return { requestId, state, alreadyBackgrounded: false };
        }
        const { backgrounded, ...coords } = await manager.submitOnce(key, submit);
        submissions.remember(key, coords);
        return { ...coords, alreadyBackgrounded: backgrounded };
      });
    },

    async pollAvatarVideo(request) {
      const answer = await pollJob(core.captureSessionOperation(), request);
      const { dedupeKey: key, requestId, state } = request;
      const { manager, submissions } = currentScope();
      if (key !== undefined && answer.state && answer.state !== state && manager.lookup(key)) {
        manager.adoptState(key, answer.state);
        submissions.remember(key, { requestId, state: answer.state });
      }
      return answer;
    },

    async handoffAvatarVideo({ key, state, ...target }) {
      const session = core.captureSessionOperation();
      const { manager, submissions } = currentScope();
      await core.enqueueCriticalMutation('films', async () => {
        session.signal.throwIfAborted();
        // After a new sign-in, the new manager does not know the job yet, but `submissions` does.
        const job = manager.lookup(key) ?? submissions.find(key);
        if (!job) throw new Error('unknown_avatar_job');
        manager.note(key, job);
        manager.handoff(key, target, state);
      });
    },

    async clearAvatarVideo(key) {
      const owners = [...scopes.values()].filter(({ submissions }) => submissions.has(key));
      const targets = owners.length > 0 || !current ? owners : [current];
      await core.enqueueCriticalMutation('films', async () => {
        for (const { manager, submissions } of targets) {
          manager.clear(key);
          submissions.forget(key);
        }
      });
    },
  };
}

/**
 * Saves a video under a free name. Does nothing if the target already holds the same video: the app may have been
 * killed right after saving.
 */
async function saveVideo({ targetAbsPath, targetRel }: VideoTarget, bytes: Uint8Array): Promise<string> {
  const root = targetAbsPath.slice(0, targetAbsPath.length - targetRel.length - 1);
  const existing = await projectFiles(root, () => false)
    .read(targetAbsPath, bytes.length)
    .catch(() => undefined);
  if (existing && Buffer.from(existing).equals(bytes)) return targetAbsPath;
  return join(root, await saveUnderFreeName(root, targetRel, bytes));
}
