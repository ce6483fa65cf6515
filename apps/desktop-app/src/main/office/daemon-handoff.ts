import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { replaceFile } from '@zolt/agent-runtime/storage/replace-file';
import { environmentWith } from '../config';

export interface HandoffOptions {
  /** The program that runs the daemon script without a window. */
  execPath: string;
  daemonScript: string;
  skillsDir: string;
  /** The app's data folder, which the daemon uses too. */
  userDataDir: string;
  /** The folder in which the agent continues to work. */
  workspaceRoot: string | null;
  token: string | null;
  /** Lets pages that are already paired connect without asking again. */
  officeToken?: string;
  appVersion: string;
  keepRunning: boolean;
}

export type HandoffResult =
  { started: true } | { started: false; reason: 'not_wanted' | 'no_session' | 'missing_daemon' };

/** Command-line flag for a start that opens no window, but only starts the daemon. */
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

/** Starts the daemon, which keeps the web office open after the app has exited. */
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
    windowsHide: true, // otherwise Windows opens a console window
    stdio: 'ignore',
  });
  child.on('error', (error) => console.warn('[ZOLT] the daemon did not start:', error));
  child.unref();
  return child.pid === undefined ? { started: false, reason: 'missing_daemon' } : plan;
}

/** Returns the path of the daemon script: beside a packaged app, otherwise in the app's own folder. */
export function resolveDaemonScript(resourcesDir: string | null, appDir: string): string {
  const places = [resourcesDir ?? appDir, appDir].map((folder) => join(folder, 'daemon', 'index.js'));
  return places.find(existsSync) ?? join(appDir, 'daemon', 'index.js');
}

/** Saves the folder of the open project, for a start at login. */
export function rememberWorkspace(userDataDir: string, folderPath: string | null): void {
  try {
    replaceFile(join(userDataDir, LAST_WORKSPACE_FILE), JSON.stringify({ folderPath }));
  } catch {
    // Not fatal: only a start at login needs the folder.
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
