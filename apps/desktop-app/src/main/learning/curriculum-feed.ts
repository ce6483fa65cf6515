import { finishContentInstall, syncContent } from '@zolt/agent-runtime/content-delivery/content-channel';
import type { ShellApp } from '@zolt/desktop-shell/shell';

/** The start has enough to do. */
const CHECK_DELAY_MS = 5_000;
/** So answers a service whose people go on with the built-in curriculum. */
const NOTHING_DELIVERED = 'HTTP 404';

/** Uses the curriculum that came last, and looks for a newer one, which counts from the next start on. */
export function followCurriculumFeed(app: ShellApp, cloudUrl: string): void {
  finishContentInstall(app.userDataDir);
  setTimeout(() => void checkFeed(app, cloudUrl), CHECK_DELAY_MS).unref();
}

async function checkFeed({ version, userDataDir }: ShellApp, cloudUrl: string): Promise<void> {
  const outcome = await syncContent({ baseUrl: cloudUrl, appVersion: version, userDataDir });
  if (outcome.status === 'installed') {
    console.log(`[ZOLT] 콘텐츠 ${outcome.revision} 를 받았습니다 (다음 실행부터).`);
  } else if (outcome.status === 'skipped') {
    console.log(`[ZOLT] 콘텐츠 ${outcome.revision} 는 이 판(${version})보다 새것입니다 — 건너뜁니다.`);
  } else if (outcome.status === 'failed' && outcome.detail !== NOTHING_DELIVERED) {
    console.warn(`[ZOLT] 콘텐츠 확인 실패(${outcome.reason}): ${outcome.detail}`);
  }
}
