import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { run, say, stop } from './terminal.mjs';

/** Whether Chromium comes only as a snap, as on Ubuntu. A snap may not write to the app's browser profile. */
const hasOnlySnap =
  existsSync('/etc/os-release') &&
  /^ID(_LIKE)?=.*ubuntu/m.test(readFileSync('/etc/os-release', 'utf8')) &&
  !outputOf('apt-cache', 'show', 'chromium');

export const BROWSER = `a Chromium-family browser${hasOnlySnap ? ' that is no snap' : ''}`;

/** What the app needs from the system, with the packages to install by package manager. */
const NEEDS = [
  {
    name: BROWSER,
    isThere: hasBrowser,
    packages: {
      'apt-get': hasOnlySnap ? undefined : 'chromium',
      dnf: 'chromium',
      pacman: 'chromium',
      brew: '--cask google-chrome',
      winget: 'Google.Chrome',
    },
  },
];
if (process.platform === 'linux') {
  const everywhere = (name) => ({ 'apt-get': name, dnf: name, pacman: name });
  NEEDS.push(
    {
      name: 'bubblewrap',
      isThere: () => !!outputOf('bwrap', '--version'),
      packages: everywhere('bubblewrap'),
    },
    { name: 'socat', isThere: () => !!outputOf('socat', '-V'), packages: everywhere('socat') },
    {
      name: 'a Korean font',
      isThere: () => !!outputOf('fc-list', ':lang=ko', 'family'),
      // Includes an emoji font, but `isThere` does not require one: without it, emoji merely show as boxes.
      packages: {
        'apt-get': 'fontconfig fonts-nanum fonts-noto-color-emoji',
        dnf: 'google-noto-sans-cjk-fonts google-noto-color-emoji-fonts',
        pacman: 'noto-fonts-cjk noto-fonts-emoji',
      },
    },
  );
}

const BROWSER_URL = 'https://www.google.com/chrome/';

const INSTALL_COMMANDS = {
  'apt-get': 'sudo apt-get update && sudo apt-get install -y',
  dnf: 'sudo dnf install -y',
  pacman: 'sudo pacman -S --needed',
  brew: 'brew install',
  winget: 'winget install',
};

/** Installs what is missing, or prints the command for it. Returns the names of what is still missing. */
export async function ensureSystemPackages() {
  const { CHROME_PATH } = process.env;
  if (CHROME_PATH && !existsSync(CHROME_PATH)) {
    stop(`CHROME_PATH names "${CHROME_PATH}", where no browser is: correct it, or do without it.`);
  }
  let missing = await findMissing();
  const installable = missing.filter(({ packages }) => packages['apt-get']);
  if (installable.length > 0 && process.getuid?.() === 0 && existsSync('/etc/debian_version')) {
    say(`Installing ${namesOf(installable)}`);
    const quietly = {
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      stdio: ['ignore', 'ignore', 'inherit'],
    };
    await run('apt-get', ['-qq', 'update'], quietly);
    const packages = packagesOf(installable, 'apt-get').split(' ');
    await run('apt-get', ['-qq', 'install', '-y', '--no-install-recommends', ...packages], quietly);
    missing = await findMissing();
  }
  if (missing.length > 0) {
    const installer = Object.keys(INSTALL_COMMANDS).find((program) => outputOf(program, '--version'));
    const packages = packagesOf(missing, installer);
    const mustDownloadBrowser = missing.some((need) => need.name === BROWSER && !need.packages[installer]);
    const rest = mustDownloadBrowser ? ' the rest' : '';
    console.log(`Missing: ${namesOf(missing)}.`);
    if (mustDownloadBrowser) console.log(`Chrome is such a browser: ${BROWSER_URL}`);
    if (packages) console.log(`To install${rest}:\n\n  ${INSTALL_COMMANDS[installer]} ${packages}\n`);
  }
  return missing.map(({ name }) => name);
}

async function findMissing() {
  const found = await Promise.all(NEEDS.map(({ isThere }) => isThere()));
  return NEEDS.filter((_need, index) => !found[index]);
}

async function hasBrowser() {
  // Imported only here, because the bundler is an npm package that may have to be installed first.
  const { importSource } = await import('./bundle.mjs');
  const { findBrowser } = await importSource('packages/desktop-shell/src/find-browser.ts');
  return findBrowser() !== null;
}

/** Returns the program's trimmed output, or an empty string if there is no such program. */
function outputOf(program, ...args) {
  return (spawnSync(program, args, { encoding: 'utf8' }).stdout ?? '').trim();
}

function namesOf(needs) {
  return needs.map(({ name }) => name).join(', ');
}

function packagesOf(needs, installer) {
  return needs.flatMap(({ packages }) => packages[installer] ?? []).join(' ');
}
