import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isPattern } from '@zolt/sandbox/runtime-adapter';

const onLinux = [
  '~/.config/google-chrome',
  '~/.config/google-chrome-beta',
  '~/.config/google-chrome-unstable',
  '~/.config/chromium',
  '~/.config/microsoft-edge',
  '~/.config/microsoft-edge-beta',
  '~/.config/microsoft-edge-dev',
  '~/.config/BraveSoftware',
  '~/.config/mozilla',
  '~/.mozilla',
];
const asSnap = ['brave', 'chromium', 'firefox'].map((name) => `~/snap/${name}`);
const asFlatpak = [
  'com.brave.Browser',
  'com.google.Chrome',
  'com.google.ChromeDev',
  'com.microsoft.Edge',
  'org.chromium.Chromium',
  'org.mozilla.firefox',
].map((name) => `~/.var/app/${name}`);
const onMac = [
  '~/Library/Application Support/Google',
  '~/Library/Application Support/Chromium',
  '~/Library/Application Support/Microsoft Edge',
  '~/Library/Application Support/BraveSoftware',
  '~/Library/Application Support/Firefox',
  '~/Library/Safari',
  '~/Library/Cookies',
  '~/Library/Containers/com.apple.Safari',
];

const BROWSERS = [...onLinux, ...asSnap, ...asFlatpak, ...onMac];
/** Where programs of all kinds have a folder each. */
const SETTINGS = ['.config', 'Library/Application Support'];
/** By the folder of each program that came as a package of its own, where such settings lie in it. */
const PACKAGED = { snap: 'current/.config', '.var/app': 'config' };

/**
 * Where browsers, and messengers that are built on one, keep cookies and passwords: whoever reads them is signed in as
 * the student.
 */
export function browserProfiles(): string[] {
  const found = [...SETTINGS.flatMap(programsWithBrowser), ...packagesWithBrowser()];
  return [...BROWSERS, ...found.filter((path) => !isPattern(path))]; // with a pattern, the sandbox would not start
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
    .filter((name) => existsSync(join(folder, name, 'Local Storage')))
    .map((name) => `~/${settings}/${name}`);
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // another system has it, or nobody may look into it
  }
}
