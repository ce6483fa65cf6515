import { finishContentInstall, syncContent } from '@zolt/agent-runtime/content-delivery/content-channel';
import type { ShellApp } from '@zolt/desktop-shell/shell';

/** Delays the check for a new curriculum, because the app is busy while it starts. */
const CHECK_DELAY_MS = 5_000;
/** Reported if the service delivers no curriculum. This needs no warning: the app keeps the one that it has. */
const NOTHING_DELIVERED = 'HTTP 404';

/** Finishes an interrupted installation, and looks for a newer curriculum to use from the next start on. */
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
