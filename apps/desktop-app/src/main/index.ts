import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createBrowserShell } from '@zolt/desktop-shell/browser-shell';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { version } from '../../package.json';
import { readConfig } from './config';
import { startApp } from './startup';

installNodeRunnerPlatform();
const appDir = dirname(fileURLToPath(import.meta.url));
await startApp(createBrowserShell({ name: 'Zolt', version, appDir }), readConfig(process.env));
