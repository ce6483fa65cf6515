import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isPattern } from '@zolt/sandbox/runtime-adapter';

const linuxNames = [
  'google-chrome',
  'google-chrome-beta',
  'google-chrome-unstable',
  'chromium',
  'microsoft-edge',
  'microsoft-edge-beta',
  'microsoft-edge-dev',
  'BraveSoftware',
  'mozilla',
];
const macNames = ['Google', 'Chromium', 'Microsoft Edge', 'BraveSoftware', 'Firefox'];
const otherProfiles = [
  '~/.mozilla',
  '~/.thunderbird',
  '~/.local/share/TelegramDesktop',
  '~/Library/Thunderbird',
  '~/Library/Application Support/Telegram Desktop',
  '~/Library/Safari',
  '~/Library/Cookies',
  '~/Library/Containers/com.apple.Safari',
];
const snapPackages = ['brave', 'chromium', 'firefox', 'telegram-desktop', 'thunderbird'].map(
  (name) => `~/snap/${name}`,
);
const flatpakPackages = [
  'com.brave.Browser',
  'com.google.Chrome',
  'com.google.ChromeDev',
  'com.microsoft.Edge',
  'org.chromium.Chromium',
  'org.mozilla.Thunderbird',
  'org.mozilla.firefox',
  'org.telegram.desktop',
].map((name) => `~/.var/app/${name}`);

/**
 * Caches of browsers and of the app's own window. Commands may not change the scripts in them, which run on websites
 * where the student is signed in.
 */
export const BROWSER_CACHES: readonly string[] = [
  ...[...linuxNames, 'thunderbird', 'Zolt'].map((name) => `~/.cache/${name}`),
  ...[...macNames, 'Thunderbird', 'com.apple.Safari', 'Zolt'].map((name) => `~/Library/Caches/${name}`),
];
const KNOWN_PROFILES = [
  ...linuxNames.map((name) => `~/.config/${name}`),
  ...macNames.map((name) => `~/Library/Application Support/${name}`),
  ...otherProfiles,
  ...snapPackages,
  ...flatpakPackages,
  ...BROWSER_CACHES,
];
/** Folders where each program has its own settings folder. */
const SETTINGS_FOLDERS = ['.config', 'Library/Application Support'];
/** Folders of installed Snap and Flatpak packages, with the path of the settings inside each package. */
const PACKAGE_FOLDERS = { snap: 'current/.config', '.var/app': 'config' };

/**
 * Returns the folders in which browsers, mail programs and messengers store cookies, passwords and messages. With this
 * data, a command could sign in as the student.
 */
export function browserProfiles(): string[] {
  const found = [...SETTINGS_FOLDERS.flatMap(programsWithBrowser), ...packagesWithBrowser()];
  // A path with a wildcard would disable the sandbox.
  return [...KNOWN_PROFILES, ...found.filter((path) => !isPattern(path))];
}

function packagesWithBrowser(): string[] {
  return Object.entries(PACKAGE_FOLDERS).flatMap(([packages, settings]) =>
    namesIn(join(homedir(), packages))
      .map((name) => `${packages}/${name}`)
      .filter((folder) => programsWithBrowser(`${folder}/${settings}`).length > 0)
      .map((folder) => `~/${folder}`),
  );
}

function programsWithBrowser(settings: string): string[] {
  const folder = join(homedir(), settings);
  return namesIn(folder)
    .filter((name) =>
      ['', 'Default'].some((profile) => existsSync(join(folder, name, profile, 'Local Storage'))),
    )
    .map((name) => `~/${settings}/${name}`);
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // missing on this system, or not readable
  }
}
