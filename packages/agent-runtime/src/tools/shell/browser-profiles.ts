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
const elsewhere = [
  '~/.mozilla',
  '~/.thunderbird',
  '~/.local/share/TelegramDesktop',
  '~/Library/Thunderbird',
  '~/Library/Application Support/Telegram Desktop',
  '~/Library/Safari',
  '~/Library/Cookies',
  '~/Library/Containers/com.apple.Safari',
];
const asSnap = ['brave', 'chromium', 'firefox', 'telegram-desktop', 'thunderbird'].map(
  (name) => `~/snap/${name}`,
);
const asFlatpak = [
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
 * Whoever changes a script of a site there runs it on that site as the student. The app's own window is one of a browser,
 * too.
 */
export const BROWSER_CACHES: readonly string[] = [
  ...[...linuxNames, 'thunderbird', 'Zolt'].map((name) => `~/.cache/${name}`),
  ...[...macNames, 'Thunderbird', 'com.apple.Safari', 'Zolt'].map((name) => `~/Library/Caches/${name}`),
];
const KNOWN = [
  ...linuxNames.map((name) => `~/.config/${name}`),
  ...macNames.map((name) => `~/Library/Application Support/${name}`),
  ...elsewhere,
  ...asSnap,
  ...asFlatpak,
  ...BROWSER_CACHES,
];
/** Where programs of all kinds have a folder each. */
const SETTINGS = ['.config', 'Library/Application Support'];
/** By the folder of each program that came as a package of its own, where such settings lie in it. */
const PACKAGED = { snap: 'current/.config', '.var/app': 'config' };

/**
 * Where browsers, mail programs and messengers keep copies of what the student reads, and cookies and passwords: whoever
 * reads those is signed in as the student.
 */
export function browserProfiles(): string[] {
  const found = [...SETTINGS.flatMap(programsWithBrowser), ...packagesWithBrowser()];
  return [...KNOWN, ...found.filter((path) => !isPattern(path))]; // with a pattern, the sandbox would not start
}

function packagesWithBrowser(): string[] {
  return Object.entries(PACKAGED).flatMap(([packages, settings]) =>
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
    return []; // another system has it, or nobody may look into it
  }
}
