import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { platformRegistrations } from '../registrations/platform';
import { createToolHostCore } from '../tool-host-core';
import { executeGenerateAvatarVideo } from './avatar-tools';
import type { AvatarBeat, AvatarVideoStart, PlatformBridge } from './platform-bridge';

let root: string;
let server: Server;
let videoUrl: string;
let turn: AbortController;
const bridge = {
  startAvatarVideo: vi.fn<PlatformBridge['startAvatarVideo']>(),
  pollAvatarVideo: vi.fn<PlatformBridge['pollAvatarVideo']>(),
  handoffAvatarVideo: vi.fn<PlatformBridge['handoffAvatarVideo']>(),
  clearAvatarVideo: vi.fn<PlatformBridge['clearAvatarVideo']>(),
};

const TALK: AvatarBeat = { kind: 'talk', text: '안녕, 나는 의사야!' };
const WORK: AvatarBeat = { kind: 'work', text: '환자를 돌봐.', scene: 'hospital', motion: 'nods' };

beforeAll(installNodeRunnerPlatform);
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'zolt-avatar-'));
  turn = new AbortController();
  server = createServer((request, response) => {
    response.writeHead(request.url === '/me.mp4' ? 200 : 404).end('film');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  videoUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/me.mp4`;
  vi.resetAllMocks();
  bridge.startAvatarVideo.mockResolvedValue({ requestId: 'r1', state: 's0', alreadyBackgrounded: false });
  bridge.handoffAvatarVideo.mockResolvedValue();
  bridge.clearAvatarVideo.mockResolvedValue();
});
afterEach(() => {
  server.close();
  rmSync(root, { recursive: true });
});

async function film(beats: AvatarBeat[], portraitPrompt = ' a doctor '): Promise<string> {
  const input = { portraitPrompt, beats, voice: 'nova' };
  const [item] = await executeGenerateAvatarVideo(bridge, root, input, undefined, turn.signal, 1);
  return item?.type === 'text' ? item.text : item?.type === 'error' ? `! ${item.message}` : '';
}

test.each([
  ['', [TALK, WORK], '! portraitPrompt(미래 모습 묘사)가 비어 있어요.'],
  ['x', Array(7).fill(TALK), '! beats는 2~6개여야 해요.'],
  ['x', [WORK, WORK], '! 말하는(talk) 비트가 최소 1개 필요해요.'],
  ['x', [TALK, { ...TALK, text: ' ' }], '! beats[1].text(대사)가 비어 있어요.'],
  ['x', [TALK, { ...WORK, motion: ' ' }], '! beats[1]는 work라서 scene과 motion이 모두 필요해요.'],
])('starts no video for the portrait "%s" with the beats %j', async (portrait, beats, refusal) => {
  expect(await film(beats, portrait)).toBe(refusal);
  expect(bridge.startAvatarVideo).not.toHaveBeenCalled();
});

test('sends the latest state with each poll, and names the saved video after its first words', async () => {
  bridge.pollAvatarVideo
    .mockResolvedValueOnce({ status: 'rendering', state: 's1' })
    .mockResolvedValueOnce({ status: 'completed' })
    .mockResolvedValueOnce({ status: 'completed', videoUrl });
  expect(await film([WORK, TALK])).toMatch(/^아바타 영상을 만들었어요: videos\/안녕-나는-의사야\.mp4\n/);
  expect(readFileSync(join(root, 'videos/안녕-나는-의사야.mp4'), 'utf8')).toBe('film');
  expect(bridge.pollAvatarVideo.mock.calls.map(([{ state }]) => state)).toEqual(['s0', 's1', 's1']);
  const key = bridge.startAvatarVideo.mock.calls[0]?.[0].dedupeKey;
  expect(key).toMatch(/^[0-9a-f]{64}$/);
  expect(bridge.clearAvatarVideo).toHaveBeenCalledWith(key);
});

test('cancelling ends the call even before the platform responds, and the video continues in the background', async () => {
  let answer = (_: AvatarVideoStart) => {};
  bridge.startAvatarVideo.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const platform = bridge as unknown as PlatformBridge;
  const tools = createToolHostCore(platformRegistrations({ workspaceRoot: root, platform }));
  const input = { portraitPrompt: 'a doctor', beats: [TALK, WORK], voice: 'nova' };
  const call = { toolUseId: 't1', name: 'generate_avatar_video', input };
  const filming = tools.execute(call, turn.signal);
  await vi.waitFor(() => expect(bridge.startAvatarVideo).toHaveBeenCalled());
  turn.abort();
  expect(await filming).toMatchObject({ content: [{ message: expect.stringMatching(/^취소되었습니다/) }] });
  answer({ requestId: 'r1', state: 's0', alreadyBackgrounded: false });
  await vi.waitFor(() => expect(bridge.handoffAvatarVideo).toHaveBeenCalled());
});

test('continues an unfinished video in the background, and reports if that fails', async () => {
  bridge.pollAvatarVideo.mockRejectedValueOnce(new Error('no connection'));
  expect(await film([TALK, WORK])).toMatch(/^영상은 백그라운드에서 계속 만들어지고 있어요\./);
  bridge.pollAvatarVideo.mockResolvedValueOnce({ status: 'completed', videoUrl: `${videoUrl}x` });
  expect(await film([TALK, WORK])).toMatch(/^영상은 생성됐는데 저장 중 일시적인 문제가 있었어요\./);
  turn.abort();
  expect(await film([TALK, WORK])).toMatch(/^! 취소되었습니다/);
  const target = { targetAbsPath: join(root, 'videos/안녕-나는-의사야.mp4'), state: 's0' };
  expect(bridge.handoffAvatarVideo).toHaveBeenCalledTimes(3);
  expect(bridge.handoffAvatarVideo).toHaveBeenLastCalledWith(expect.objectContaining(target));

  bridge.handoffAvatarVideo.mockRejectedValueOnce(new Error('not_signed_in'));
  expect(await film([TALK, WORK])).toMatch(/^! 영상 작업을 백그라운드로 넘기지 못했어요\./);
});
