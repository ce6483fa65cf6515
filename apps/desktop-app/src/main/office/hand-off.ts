import { setTimeout as wait } from 'node:timers/promises';
import { LOCAL_SERVER_PORT } from '@zolt/agent-runtime/office/local-server';
import { resolveSkillsDir } from '@zolt/agent-runtime/skills/active-skills';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { createTokenStore } from '../accounts/token-store';
import type { AppConfig } from '../config';
import {
  type HandoffOptions,
  type HandoffResult,
  handOffToDaemon,
  readLastWorkspace,
  resolveDaemonScript,
} from './daemon-handoff';
import { isPortTaken } from './daemon-takeover';
import { createOfficeToken } from './office-token';

/** Gives the log its time to be written. */
const LAST_WORDS_MS = 150;

export type HandedOver = Pick<HandoffOptions, 'workspaceRoot' | 'token' | 'officeToken' | 'keepRunning'>;

/** Leaves the web office to the daemon that ships beside the app. */
export function handOffOffice({ app }: DesktopShell, given: HandedOver): HandoffResult {
  const { resourcesDir, appDir, executablePath, userDataDir, version } = app;
  return handOffToDaemon({
    ...given,
    execPath: executablePath,
    daemonScript: resolveDaemonScript(resourcesDir, appDir),
    skillsDir: resolveSkillsDir(resourcesDir, appDir),
    userDataDir,
    appVersion: version,
  });
}

/** A start at login: the web office opens, the app itself does not. */
export async function runHandoffLaunch(shell: DesktopShell, config: AppConfig): Promise<void> {
  if (await isPortTaken(config.officePort ?? LOCAL_SERVER_PORT)) {
    console.log('[ZOLT] 이미 창구가 열려 있어 데몬을 세우지 않았습니다.');
  } else {
    const tokens = createTokenStore(shell);
    const result = handOffOffice(shell, {
      workspaceRoot: readLastWorkspace(shell.app.userDataDir),
      token: await tokens.loadToken(),
      officeToken: await createOfficeToken(tokens).read(),
      keepRunning: true,
    });
    console.log(
      result.started
        ? '[ZOLT] 데몬을 세웠습니다. 앱은 물러납니다.'
        : `[ZOLT] 데몬을 세우지 못했습니다 (${result.reason}).`,
    );
  }
  await wait(LAST_WORDS_MS);
  shell.app.exit(0);
}
