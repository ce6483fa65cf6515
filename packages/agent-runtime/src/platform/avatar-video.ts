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

/** What is known of the jobs of one projects folder. */
interface Scope {
  submissions: AvatarSubmissions;
  manager: AvatarJobManager;
}

const PATH = '/api/zolt-agent/avatar-video';
/** The platform has no such job, or not in this state. */
const UNKNOWN_JOB: readonly number[] = [400, 404, 409, 410];

/** Has the platform make videos for the agent, which take longer than most turns. */
export function createAvatarVideos(core: SyncCore, userDataDir: string): AvatarVideos {
  const scopes = new Map<string, Scope>();
  let current: Scope | undefined;

  function currentScope(): Scope {
    if (!current) throw new Error('not_signed_in');
    return current;
  }

  async function askForPoll(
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

  /** The same for a job that the platform may have forgotten, which is an answer, too. */
  async function askAfter(session: SessionOperation, job: AvatarJobCoords): Promise<AvatarVideoPoll> {
    try {
      return await askForPoll(session, job);
    } catch (error) {
      const isForgotten = error instanceof PlatformRefusal && UNKNOWN_JOB.includes(error.status);
      if (isForgotten) return { status: 'unknown' };
      throw error;
    }
  }

  /** The job that the same request has made before: a recent one, or one whose video is there. */
  async function findOrder(
    session: SessionOperation,
    submissions: AvatarSubmissions,
    key: string,
  ): Promise<AvatarJobCoords | undefined> {
    const order = submissions.find(key);
    if (!order?.isOld) return order;
    const { requestId, state } = order;
    const answer = await askAfter(session, order);
    if (answer.videoUrl !== undefined) return { requestId, state: answer.state ?? state };
    submissions.forget(key);
    return undefined;
  }

  /** Ends with the session that it was made for: the next person's videos go elsewhere. */
  function createManager(
    statePath: string,
    submissions: AvatarSubmissions,
    signal: AbortSignal,
  ): AvatarJobManager {
    async function whileCurrent<T>(work: () => Promise<T>): Promise<T> {
      signal.throwIfAborted();
      const result = await work();
      signal.throwIfAborted();
      return result;
    }
    return new AvatarJobManager({
      statePath,
      poll: (coords) => whileCurrent(async () => askAfter(core.captureSessionOperation(), coords)),
      download: (url) => whileCurrent(() => downloadVideo(url, signal)),
      saveFile: (target, bytes) => whileCurrent(() => saveVideo(target, bytes)),
      reveal: (path) => core.send('PREVIEW_OPEN', { url: pathToFileURL(path).href }),
      forgetOrder: submissions.forget,
      leaveForLater(key, coords, { targetRel }) {
        submissions.remember(key, coords);
        core.send('VIDEO_NOT_SAVED', { path: targetRel });
      },
      tellFailure: (targetRel) => core.send('VIDEO_NOT_SAVED', { path: targetRel, hasFailed: true }),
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
        const order = manager.lookup(key) ? undefined : await findOrder(session, submissions, key);
        if (order) {
          const { requestId, state } = order;
          manager.note(key, order);
          return { requestId, state, alreadyBackgrounded: false };
        }
        const { backgrounded, ...coords } = await manager.submitOnce(key, submit);
        submissions.remember(key, coords);
        return { ...coords, alreadyBackgrounded: backgrounded };
      });
    },

    async pollAvatarVideo(request) {
      const answer = await askForPoll(core.captureSessionOperation(), request);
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
        // Another sign-in since the start has made a new manager, which knows the job only from here.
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

/** An app that was killed right after saving finds its video there, and does not save it again. */
async function saveVideo({ targetAbsPath, targetRel }: VideoTarget, bytes: Uint8Array): Promise<string> {
  const root = targetAbsPath.slice(0, targetAbsPath.length - targetRel.length - 1);
  const existing = await projectFiles(root, () => false)
    .read(targetAbsPath, bytes.length)
    .catch(() => undefined);
  if (existing && Buffer.from(existing).equals(bytes)) return targetAbsPath;
  return join(root, await saveUnderFreeName(root, targetRel, bytes));
}
