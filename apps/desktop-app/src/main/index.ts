import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createBrowserShell } from '@zolt/desktop-shell/browser-shell';
import { StartError } from '@zolt/desktop-shell/shell';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { version } from '../../package.json';
import { readConfig } from './config';
import { startApp } from './startup';
import { markBuildInUse } from './system/build-in-use';
import { handleProcessEvents } from './system/follow-process';
import { keepLogPlain } from './system/plain-log';
import { shellLook } from './system/shell-look';

keepLogPlain();
installNodeRunnerPlatform();
try {
  const appDir = dirname(fileURLToPath(import.meta.url));
  const shell = createBrowserShell({ name: 'Zolt', version, appDir, look: shellLook });
  handleProcessEvents(shell.app);
  markBuildInUse(appDir);
  await startApp(shell, readConfig());
} catch (error) {
  if (!(error instanceof StartError)) throw error;
  console.error(error.message);
  process.exit(1);
}
