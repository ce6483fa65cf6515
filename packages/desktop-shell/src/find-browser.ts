import { existsSync } from 'node:fs';
import { posix, win32 } from 'node:path';

type Environment = Record<string, string | undefined>;

const LINUX_PROGRAMS = [
  'google-chrome',
  'google-chrome-stable',
  'chromium',
  'chromium-browser',
  'microsoft-edge',
  'microsoft-edge-stable',
];
/** The Chromium snap is skipped, because it cannot write to the app's browser profile. */
const SNAP = '/snap/bin/chromium';
const MAC_PROGRAMS = ['Google Chrome', 'Chromium', 'Microsoft Edge'];
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/**
 * Returns the path of an installed Chromium-family browser, or null if there is none. If CHROME_PATH is set, only that
 * browser counts. Otherwise, the first one on the PATH or in a usual folder is used.
 */
export function findBrowser(
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
  exists: (path: string) => boolean = existsSync,
): string | null {
  if (env.CHROME_PATH) return exists(env.CHROME_PATH) ? env.CHROME_PATH : null;
  // Where the snap is installed, `chromium-browser` only starts the snap.
  const isSnap = (path: string) =>
    path.endsWith(SNAP) || (path.endsWith('/chromium-browser') && exists(SNAP));
  return candidatePaths(env, platform).find((path) => exists(path) && !isSnap(path)) ?? null;
}

function candidatePaths(env: Environment, platform: NodeJS.Platform): string[] {
  if (platform === 'win32') {
    const onPath = inFolders(env.PATH?.split(';'), ['chrome.exe', 'chromium.exe', 'msedge.exe'], win32.join);
    const roots = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA];
    return [...onPath, ...inFolders(roots, WINDOWS_PROGRAMS, win32.join)];
  }
  const onPath = inFolders(env.PATH?.split(':'), LINUX_PROGRAMS, posix.join);
  if (platform === 'darwin') {
    const roots = ['/Applications', env.HOME && `${env.HOME}/Applications`];
    const programs = MAC_PROGRAMS.map((name) => `${name}.app/Contents/MacOS/${name}`);
    return [...onPath, ...inFolders(roots, programs, posix.join)];
  }
  return [...onPath, ...inFolders(['/usr/bin'], LINUX_PROGRAMS, posix.join)];
}

function inFolders(
  folders: (string | undefined)[] = [],
  programs: string[],
  join: (folder: string, program: string) => string,
): string[] {
  return programs.flatMap((program) => folders.flatMap((folder) => (folder ? [join(folder, program)] : [])));
}
