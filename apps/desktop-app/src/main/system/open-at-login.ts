import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { HANDOFF_FLAG } from '../office/daemon-handoff';
import {
  installLaunchAgent,
  isLaunchAgentInstalled,
  launchAgentPointsAt,
  removeLaunchAgent,
} from './launch-agent';

/** Keeps the web office reachable after the person has signed in to the computer, without a window. */
export interface OpenAtLogin {
  /** Never fails: what came of it can be asked. */
  setOpenAtLogin(on: boolean): void;
  isOpenAtLogin(): boolean;
  /** An app that was moved since would not be found at the next login. */
  repairLaunchAgentIfStale(): void;
}

export function createOpenAtLogin(
  { app, loginItem }: Pick<DesktopShell, 'app' | 'loginItem'>,
  platform: NodeJS.Platform,
): OpenAtLogin {
  const install = () => installLaunchAgent([app.executablePath, ...app.launchArguments, HANDOFF_FLAG]);
  if (platform !== 'darwin') {
    return {
      setOpenAtLogin: (on) => loginItem.set(on, [HANDOFF_FLAG]),
      isOpenAtLogin: loginItem.isOn,
      repairLaunchAgentIfStale() {},
    };
  }
  return {
    setOpenAtLogin(on) {
      loginItem.set(false, []); // the launch agent alone starts the app
      try {
        if (on) install();
        else removeLaunchAgent();
      } catch (error) {
        console.warn('[ZOLT] the start at login was not changed:', error);
      }
    },
    isOpenAtLogin: isLaunchAgentInstalled,
    repairLaunchAgentIfStale() {
      try {
        if (isLaunchAgentInstalled() && !launchAgentPointsAt(app.executablePath)) install();
      } catch (error) {
        console.warn('[ZOLT] the start at login still names another place:', error);
      }
    },
  };
}
