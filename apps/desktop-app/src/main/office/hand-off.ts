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

/** Time for the last log messages to be written. */
const LOG_FLUSH_MS = 150;

export type HandedOver = Pick<HandoffOptions, 'workspaceRoot' | 'token' | 'officeToken' | 'keepRunning'>;

/** Hands the web office over to the daemon that ships with the app. */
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

/** Handles a start at login: starts the daemon for the web office, but not the app itself. */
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
  await wait(LOG_FLUSH_MS);
  shell.app.exit(0);
}
