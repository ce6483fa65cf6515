import { createHash } from 'node:crypto';
import { join } from 'node:path';
import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { abortableSleep, downloadVideo } from '../../platform/avatar-jobs';
import { saveUnderFreeName, uniquifyRel } from '../../project/workspace-files';
import { raceAbort } from '../../race-abort';
import { errorResult, STOPPED_PREFIX, textResult } from '../results';
import { type RevealInPreview, reveal } from './image-tools';
import { locateNewFile, slugify, withDefaultName } from './new-media';
import type { AvatarBeat, AvatarVideoRequest, AvatarVideoStart, PlatformBridge } from './platform-bridge';

type AvatarBridge = Pick<
  PlatformBridge,
  'startAvatarVideo' | 'pollAvatarVideo' | 'handoffAvatarVideo' | 'clearAvatarVideo'
>;

type AvatarInput = Omit<AvatarVideoRequest, 'dedupeKey'> & { fileName?: string };

const POLL_INTERVAL_MS = 4_000;
/**
 * Videos take minutes. After this many polls, the turn continues, and the app waits for the video in the background.
 */
const INLINE_MAX_POLLS = 45;
const MAX_BEATS = 6;

/** Result of a cancelled call. The video is already paid for, so the app still saves it when it is ready. */
export const VIDEO_CONTINUES = `${STOPPED_PREFIX}(생성은 백그라운드에서 계속되고, 끝나면 저장돼요).`;

/**
 * Generates a video and saves it in the project. If the turn is cancelled, even before the platform has responded, the
 * app finishes the video in the background.
 */
export async function executeGenerateAvatarVideo(
  bridge: AvatarBridge,
  root: string,
  input: unknown,
  revealInPreview: RevealInPreview | undefined,
  signal: AbortSignal,
  pollIntervalMs = POLL_INTERVAL_MS,
): Promise<ToolContentItem[]> {
  const { fileName, ...wishes } = input as AvatarInput;
  const request = { ...wishes, portraitPrompt: wishes.portraitPrompt.trim() };
  const inputError = findInputError(request);
  if (inputError !== undefined) return errorResult(inputError);
  const target = await locateNewFile(root, await chooseVideoPath(fileName, request.beats, root));
  if (!target.ok) return errorResult(`영상 저장 경로가 올바르지 않아요: ${target.reason}`);

  const { absolute, relative: targetRel } = target.path;
  const key = dedupeKeyOf(root, request);
  let job: AvatarVideoStart;
  try {
    job = await bridge.startAvatarVideo({ ...request, dedupeKey: key });
  } catch (error) {
    return errorResult(errorMessageOf(error));
  }
  if (job.alreadyBackgrounded) {
    return textResult(
      `이 영상은 이미 백그라운드에서 생성 중이에요. 완성되면 ${targetRel}에 자동으로 저장되고 미리보기에 떠요. ` +
        '다시 요청하지 마세요.',
    );
  }

  let { state } = job;
  /** Lets the app finish the video after the turn. Returns `answer`, or an error if the handoff fails. */
  async function continueInBackground(answer: ToolContentItem[]): Promise<ToolContentItem[]> {
    if (await safeHandoff(bridge, key, absolute, targetRel, state)) return answer;
    return errorResult(
      '영상 작업을 백그라운드로 넘기지 못했어요. 같은 내용으로 다시 요청하면 만들던 영상을 이어서 받아요.',
    );
  }

  let videoUrl: string | undefined;
  for (let poll = 0; poll < INLINE_MAX_POLLS && videoUrl === undefined; poll += 1) {
    if (signal.aborted) return continueInBackground(errorResult(VIDEO_CONTINUES));
    const asked = bridge.pollAvatarVideo({ requestId: job.requestId, state, dedupeKey: key });
    const answer = await raceAbort(asked, signal).catch(() => undefined);
    if (!answer) {
      return continueInBackground(
        textResult(
          `영상은 백그라운드에서 계속 만들어지고 있어요. 완성되면 ${targetRel}에 자동으로 저장되고 미리보기에 떠요. ` +
            '다시 요청하지 말고, 사용자에게 조금 기다려 달라고 안내하세요.',
        ),
      );
    }
    state = answer.state || state;
    if (answer.status === 'failed') {
      await bridge.clearAvatarVideo(key);
      return errorResult('영상 생성에 실패했어요. 장면 묘사/대사를 바꿔 다시 시도해 주세요.');
    }
    if (answer.status === 'completed') videoUrl = answer.videoUrl;
    if (videoUrl === undefined) await abortableSleep(pollIntervalMs, signal);
  }
  if (videoUrl === undefined) {
    return continueInBackground(
      textResult(
        `영상을 백그라운드에서 계속 만들고 있어요(전체 6~12분 걸려요). 완성되면 ${targetRel}에 자동으로 저장되고 ` +
          '미리보기에 떠요. 이미 진행 중이니 다시 요청하지 말고, 사용자에게 조금 기다려 달라고 안내하세요.',
      ),
    );
  }

  let path: string;
  try {
    path = await saveUnderFreeName(root, targetRel, await downloadVideo(videoUrl, signal));
  } catch {
    return continueInBackground(
      textResult(
        '영상은 생성됐는데 저장 중 일시적인 문제가 있었어요. ' +
          `백그라운드에서 다시 저장을 시도할게요 — 완성되면 ${targetRel}에 떠요.`,
      ),
    );
  }
  await bridge.clearAvatarVideo(key);
  reveal(revealInPreview, join(root, path));
  return textResult(
    `아바타 영상을 만들었어요: ${path}\n오른쪽 미리보기에서 재생됩니다. 사용자에게 저장 경로를 알려주세요.`,
  );
}

/** Lets the app finish a video after the turn. Returns false if the handoff fails. */
export async function safeHandoff(
  bridge: AvatarBridge,
  key: string,
  targetAbsPath: string,
  targetRel: string,
  state: string,
): Promise<boolean> {
  return bridge.handoffAvatarVideo({ key, targetAbsPath, targetRel, state }).then(
    () => true,
    () => false,
  );
}

export function withMp4(name: string): string {
  return /\.mp4$/i.test(name) ? name : `${name}.mp4`;
}

function findInputError({ portraitPrompt, beats }: AvatarInput): string | undefined {
  if (!portraitPrompt) return 'portraitPrompt(미래 모습 묘사)가 비어 있어요.';
  if (beats.length > MAX_BEATS) return 'beats는 2~6개여야 해요.';
  if (!beats.some(({ kind }) => kind === 'talk')) return '말하는(talk) 비트가 최소 1개 필요해요.';
  for (const [index, { kind, text, scene, motion }] of beats.entries()) {
    if (!text.trim()) return `beats[${index}].text(대사)가 비어 있어요.`;
    const isShown = Boolean(scene?.trim() && motion?.trim());
    if (kind === 'work' && !isShown) return `beats[${index}]는 work라서 scene과 motion이 모두 필요해요.`;
  }
  return undefined;
}

function chooseVideoPath(fileName: string | undefined, beats: AvatarBeat[], root: string): Promise<string> {
  const firstWords = beats.find(({ kind }) => kind === 'talk')?.text ?? '';
  const name = withDefaultName(fileName?.trim() || 'videos/', slugify(firstWords) || 'avatar');
  return uniquifyRel(root, withMp4(name));
}

/**
 * Returns a key for the request, so that repeating the request in the same project does not start a second video.
 * Ignores the file name.
 */
function dedupeKeyOf(root: string, { portraitPrompt, voice, resolution = '', beats }: AvatarInput): string {
  const parts = [root, portraitPrompt, voice, resolution, JSON.stringify(beats)];
  return createHash('sha256').update(parts.join('\n')).digest('hex');
}
