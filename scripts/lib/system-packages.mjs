import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { run, say, stop } from './terminal.mjs';

/** Ubuntu has Chromium as a snap alone, which may not write where the app keeps its browser's files. */
const hasSnapAlone =
  existsSync('/etc/os-release') &&
  /^ID(_LIKE)?=.*ubuntu/m.test(readFileSync('/etc/os-release', 'utf8')) &&
  !outputOf('apt-cache', 'show', 'chromium');

export const BROWSER = `a Chromium-family browser${hasSnapAlone ? ' that is no snap' : ''}`;

/** What the app needs of the system, and the packages that bring it, by installer. */
const NEEDS = [
  {
    name: BROWSER,
    isThere: hasBrowser,
    packages: {
      'apt-get': hasSnapAlone ? undefined : 'chromium',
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
      // With the emoji that the texts use; a system that has Korean without them only draws boxes there.
      packages: {
        'apt-get': 'fontconfig fonts-nanum fonts-noto-color-emoji',
        dnf: 'google-noto-sans-cjk-fonts google-noto-color-emoji-fonts',
        pacman: 'noto-fonts-cjk noto-fonts-emoji',
      },
    },
  );
}

const BROWSER_ADDRESS = 'https://www.google.com/chrome/';

const INSTALL_COMMANDS = {
  'apt-get': 'sudo apt-get update && sudo apt-get install -y',
  dnf: 'sudo dnf install -y',
  pacman: 'sudo pacman -S --needed',
  brew: 'brew install',
  winget: 'winget install',
};

/** Installs what is missing, or prints the command that does; gives the names of what is missing still. */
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
    const isBrowserLeft = missing.some((need) => need.name === BROWSER && !need.packages[installer]);
    const rest = isBrowserLeft ? ' the rest' : '';
    console.log(`Missing: ${namesOf(missing)}.`);
    if (isBrowserLeft) console.log(`Chrome is such a browser: ${BROWSER_ADDRESS}`);
    if (packages) console.log(`To install${rest}:\n\n  ${INSTALL_COMMANDS[installer]} ${packages}\n`);
  }
  return missing.map(({ name }) => name);
}

async function findMissing() {
  const found = await Promise.all(NEEDS.map(({ isThere }) => isThere()));
  return NEEDS.filter((_need, index) => !found[index]);
}

async function hasBrowser() {
  // Loaded late: the bundler is there only once the npm packages are.
  const { importSource } = await import('./bundle.mjs');
  const { findBrowser } = await importSource('packages/desktop-shell/src/find-browser.ts');
  return findBrowser() !== null;
}

/** What the program prints, without the white space around it; empty when there is no such program. */
function outputOf(program, ...args) {
  return (spawnSync(program, args, { encoding: 'utf8' }).stdout ?? '').trim();
}

function namesOf(needs) {
  return needs.map(({ name }) => name).join(', ');
}

function packagesOf(needs, installer) {
  return needs.flatMap(({ packages }) => packages[installer] ?? []).join(' ');
}
