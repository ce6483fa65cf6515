import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { followSystemLocale } from '@zolt/agent-runtime/i18n/main-texts';
import { createBrowserShell } from '@zolt/desktop-shell/browser-shell';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { version } from '../../package.json';
import { readConfig } from '../main/config';
import { saveDaemonPid } from '../main/office/daemon-note';
import { startServices } from '../main/start-services';
import { markBuildInUse } from '../main/system/build-in-use';
import { handleProcessEvents } from '../main/system/follow-process';
import type { MainWindow } from '../main/system/main-window';
import { quitInOrder } from '../main/system/quit';
import { shellLook } from '../main/system/shell-look';

const NO_WINDOW: MainWindow = {
  createWindow() {},
  showPage() {},
  focus() {},
  sendToRenderer() {},
  tellPage() {},
};

// Serves paired web pages while the app is closed.
installNodeRunnerPlatform();
const path = { type: 'string' } as const;
const { values: given } = parseArgs({ options: { workspace: path, skills: path, 'user-data-dir': path } });
const officeToken = process.env.ZOLT_OFFICE_TOKEN;
const appDir = dirname(dirname(fileURLToPath(import.meta.url)));
const shell = createBrowserShell({ name: 'Zolt', version, appDir, look: shellLook });
handleProcessEvents(shell.app);
markBuildInUse(appDir);
followSystemLocale(shell.app.locale);
if (!(await saveDaemonPid(shell.app.userDataDir))) shell.app.exit(0);
await startServices({
  shell,
  window: NO_WINDOW,
  config: {
    ...readConfig(),
    ...(given.workspace && { workspaceRoot: given.workspace }),
    ...(officeToken && { officeToken }),
  },
  ...(given.skills && { skillsDir: given.skills }),
  quit: quitInOrder(shell),
  isDaemon: true,
});
