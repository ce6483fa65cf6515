import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { HANDOFF_FLAG } from '../office/daemon-handoff';
import {
  installLaunchAgent,
  isLaunchAgentInstalled,
  launchAgentPointsAt,
  removeLaunchAgent,
} from './launch-agent';

/** Opens the web office without a window when the student logs in to the computer. */
export interface OpenAtLogin {
  /** Never fails; `isOpenAtLogin` tells the result. */
  setOpenAtLogin(on: boolean): void;
  isOpenAtLogin(): boolean;
  /** Updates the path in the launch agent if the app was moved. */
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
      loginItem.set(false, []); // the launch agent replaces the login item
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
