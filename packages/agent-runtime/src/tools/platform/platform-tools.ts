import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { mt } from '../../i18n/main-texts';
import { errorResult, textResult } from '../results';
import type { PlatformBridge, PlatformConnectResult, PlatformStatus } from './platform-bridge';

type Platform = Pick<PlatformBridge, 'status' | 'connect' | 'deploy'>;

export function executePlatformStatus(
  bridge: Platform | undefined,
  root: string,
): Promise<ToolContentItem[]> {
  return withPlatform(bridge, async (platform) => textResult(formatStatus(await platform.status(root))));
}

export function executePlatformConnect(
  bridge: Platform | undefined,
  root: string,
  input: unknown,
): Promise<ToolContentItem[]> {
  const allowRotate = (input as { allowRotate?: boolean }).allowRotate === true;
  return withPlatform(bridge, async (platform) => {
    const result = await platform.connect(root, { allowRotate });
    return result.ok
      ? textResult(describeConnection(result))
      : errorResult(`${result.reason}: ${result.message}`);
  });
}

export function executePlatformDeploy(
  bridge: Platform | undefined,
  root: string,
  signal?: AbortSignal,
): Promise<ToolContentItem[]> {
  return withPlatform(bridge, async (platform) => {
    const { revision, fileCount, absoluteUrl } = await platform.deploy(root, signal);
    return textResult(
      [
        `배포 완료 (r${revision}, 파일 ${fileCount}개)`,
        `공개 URL: ${absoluteUrl}`,
        '사용자에게 이 URL을 알려주세요.',
      ].join('\n'),
    );
  });
}

export function formatStatus(status: PlatformStatus): string {
  const { signedIn, connected, platformBaseUrl } = status;
  const lines = [`signedIn: ${signedIn}`, `connected: ${connected}`, `platformBaseUrl: ${platformBaseUrl}`];
  if (status.connected) {
    lines.push(
      `projectId: ${status.projectId}`,
      `projectName: ${status.projectName}`,
      `reachable: ${status.reachable}`,
      `hasProjectKey: ${status.hasProjectKey}`,
      `cachedKeyAvailable: ${status.cachedKeyAvailable}`,
      `publishedUrl: ${status.publishedUrl ?? '(아직 배포 안 됨)'}`,
    );
    if (!status.reachable) {
      lines.push(
        '주의: 이 폴더는 로컬에선 ZOLT 프로젝트지만 서버에서 프로젝트를 찾지 못했어요(삭제됐거나 네트워크 문제). ' +
          'connect/deploy가 실패할 수 있으니 사용자에게 확인을 요청하세요.',
      );
    }
  } else if (signedIn) {
    lines.push(
      '이 폴더는 ZOLT 프로젝트로 연결돼 있지 않아요 — ' +
        "플랫폼 기능을 쓰려면 사용자에게 앱의 '새 프로젝트'로 시작해 달라고 안내하세요.",
    );
  } else if (status.isOpening) {
    lines.push(mt('error.projectsLoading'));
  } else {
    lines.push('로그인되어 있지 않아요 — 사용자에게 앱에서 로그인해 달라고 안내하세요.');
  }
  return lines.join('\n');
}

function describeConnection(connection: PlatformConnectResult & { ok: true }): string {
  const { projectId, projectKey, platformBaseUrl, sdkUrl, rotated } = connection;
  const note = rotated ? ' (기존 키를 회전했습니다 — 이전 키를 쓰던 배포본은 다시 배포해야 해요)' : '';
  return [
    `연결 완료${note}.`,
    `projectId: ${projectId}`,
    `projectKey: ${projectKey}`,
    `platformBaseUrl: ${platformBaseUrl}`,
    '',
    '앱에 넣을 스니펫 (</body> 직전):',
    '```html',
    `<script src="${sdkUrl}"></script>`,
    '<script>',
    `  zolt.init({ projectId: "${projectId}", projectKey: "${projectKey}" });`,
    '</script>',
    '```',
    '이 키는 공개용입니다(사용량은 서버 쿼터로 통제). SDK 사용법은 zolt-platform 스킬을 참고하세요.',
  ].join('\n');
}

async function withPlatform(
  bridge: Platform | undefined,
  ask: (platform: Platform) => Promise<ToolContentItem[]>,
): Promise<ToolContentItem[]> {
  if (!bridge) return errorResult('platform tools are not configured in this host (no platform bridge).');
  try {
    return await ask(bridge);
  } catch (error) {
    return errorResult(errorMessageOf(error));
  }
}
