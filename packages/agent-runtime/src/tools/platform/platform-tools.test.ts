import { expect, test, vi } from 'vitest';
import type { PlatformBridge, PlatformStatus } from './platform-bridge';
import { executePlatformConnect, executePlatformDeploy, formatStatus } from './platform-tools';

const platformBaseUrl = 'https://web.example';
const project = { projectId: 'p1', projectName: 'Maze', hasProjectKey: true, cachedKeyAvailable: false };
const connected = { signedIn: true, connected: true, platformBaseUrl, ...project } as const;

test.each<[PlatformStatus, string[]]>([
  [
    { signedIn: false, connected: false, platformBaseUrl },
    ['로그인되어 있지 않아요 — 사용자에게 앱에서 로그인해 달라고 안내하세요.'],
  ],
  [
    { signedIn: true, connected: false, platformBaseUrl },
    [expect.stringMatching(/^이 폴더는 ZOLT 프로젝트로 연결돼 있지 않아요/)],
  ],
  [
    { ...connected, reachable: false, publishedUrl: null },
    [
      'projectId: p1',
      'projectName: Maze',
      'reachable: false',
      'hasProjectKey: true',
      'cachedKeyAvailable: false',
      'publishedUrl: (아직 배포 안 됨)',
      expect.stringMatching(/^주의: /),
    ],
  ],
])('describes the status %j to the agent', (status, lines) => {
  const { signedIn } = status;
  expect(formatStatus(status).split('\n')).toEqual([
    `signedIn: ${signedIn}`,
    `connected: ${status.connected}`,
    `platformBaseUrl: ${platformBaseUrl}`,
    ...lines,
  ]);
});

test('replaces a key only with `allowRotate: true`, and reports every refusal', async () => {
  const sdkUrl = `${platformBaseUrl}/sdk/v1/zolt.js`;
  const bridge = {
    status: vi.fn<PlatformBridge['status']>(),
    connect: vi.fn<PlatformBridge['connect']>(async (_root, { allowRotate }) =>
      allowRotate
        ? { ok: true, rotated: true, projectId: 'p1', projectKey: 'k1', platformBaseUrl, sdkUrl }
        : { ok: false, reason: 'needs_rotation', message: 'ask first' },
    ),
    deploy: vi.fn<PlatformBridge['deploy']>().mockRejectedValue(new Error('empty_output')),
  };
  const refused = { type: 'error', message: 'needs_rotation: ask first' };
  for (const allowRotate of [undefined, 'true']) {
    expect(await executePlatformConnect(bridge, '/maze', { allowRotate })).toMatchObject([refused]);
  }
  const [key] = await executePlatformConnect(bridge, '/maze', { allowRotate: true });
  expect(key).toMatchObject({
    text: expect.stringContaining('zolt.init({ projectId: "p1", projectKey: "k1" });'),
  });
  expect(key).toMatchObject({ text: expect.stringMatching(/^연결 완료 \(기존 키를 회전했습니다/) });
  expect(await executePlatformDeploy(bridge, '/maze')).toMatchObject([{ message: 'empty_output' }]);
});
