import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { replaceFile } from '@zolt/agent-runtime/storage/replace-file';
import { environmentWith } from '../config';

export interface HandoffOptions {
  /** Runs a script without a window. */
  execPath: string;
  daemonScript: string;
  skillsDir: string;
  /** The app's own data, which the daemon works with too. */
  userDataDir: string;
  /** The folder that the agent goes on in. */
  workspaceRoot: string | null;
  token: string | null;
  /** With it, paired pages need not ask again. */
  officeToken?: string;
  appVersion: string;
  keepRunning: boolean;
}

export type HandoffResult =
  { started: true } | { started: false; reason: 'not_wanted' | 'no_session' | 'missing_daemon' };

/** Marks a start of the app that opens no window. */
export const HANDOFF_FLAG = '--daemon-handoff';

const LAST_WORKSPACE_FILE = 'last-workspace.json';

export function isHandoffLaunch(argv: readonly string[]): boolean {
  return argv.includes(HANDOFF_FLAG);
}

export function planHandoff(options: HandoffOptions): HandoffResult {
  const { keepRunning, token, workspaceRoot, daemonScript } = options;
  if (!keepRunning) return { started: false, reason: 'not_wanted' };
  if (!token || !workspaceRoot) return { started: false, reason: 'no_session' };
  return existsSync(daemonScript) ? { started: true } : { started: false, reason: 'missing_daemon' };
}

/** Leaves the web office to a program that outlives the app. */
export function handOffToDaemon(options: HandoffOptions): HandoffResult {
  const plan = planHandoff(options);
  if (!plan.started) return plan;
  const { execPath, daemonScript, skillsDir, workspaceRoot, token, officeToken, appVersion } = options;
  const folders = ['--workspace', workspaceRoot ?? '', '--skills', skillsDir];
  const child = spawn(execPath, [daemonScript, ...folders, `--user-data-dir=${options.userDataDir}`], {
    env: environmentWith({
      ZOLT_TOKEN: token ?? '',
      ...(officeToken && { ZOLT_OFFICE_TOKEN: officeToken }),
      ZOLT_APP_VERSION: appVersion,
    }),
    detached: true,
    windowsHide: true, // it would get a console of its own, in a window
    stdio: 'ignore',
  });
  child.on('error', (error) => console.warn('[ZOLT] the daemon did not start:', error));
  child.unref();
  return child.pid === undefined ? { started: false, reason: 'missing_daemon' } : plan;
}

/** Beside a packaged app, else in the app's own folder. */
export function resolveDaemonScript(resourcesDir: string | null, appDir: string): string {
  const places = [resourcesDir ?? appDir, appDir].map((folder) => join(folder, 'daemon', 'index.js'));
  return places.find(existsSync) ?? join(appDir, 'daemon', 'index.js');
}

/** For a start at login, when nobody has opened a project yet. */
export function rememberWorkspace(userDataDir: string, folderPath: string | null): void {
  try {
    replaceFile(join(userDataDir, LAST_WORKSPACE_FILE), JSON.stringify({ folderPath }));
  } catch {
    // The next login then starts nothing.
  }
}

export function readLastWorkspace(userDataDir: string): string | null {
  try {
    const content: unknown = JSON.parse(readFileSync(join(userDataDir, LAST_WORKSPACE_FILE), 'utf8'));
    const folder = isRecord(content) ? content.folderPath : undefined;
    return typeof folder === 'string' && existsSync(folder) ? folder : null;
  } catch {
    return null;
  }
}
