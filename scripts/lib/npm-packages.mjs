import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { ensureNode } from './node-version.mjs';
import { ROOT, run, say, stop } from './terminal.mjs';

const LOCK_FILE = join(ROOT, 'package-lock.json');
/** What npm noted down at the end of its last run. */
const INSTALLED_FILE = join(ROOT, 'node_modules/.package-lock.json');

/** Every script begins with it, before it writes anything. */
export async function ensureNpmPackages() {
  ensureOwnUser();
  ensureNode();
  if (isInstalled()) return;
  say('Installing the npm packages');
  // All of them, also on a computer that is set to leave out those for developers.
  const install = 'npm ci --include=dev --include=optional --loglevel=error';
  const code = await run(install, [], { shell: true }); // on Windows, only a shell can start it
  if (code !== 0) stop('The npm packages could not be installed; the lines above say why.');
}

/** Where nobody typed sudo, as in a container, root is the one who goes on using the project. */
function ensureOwnUser() {
  if (!process.env.SUDO_UID || statSync(ROOT).uid === process.getuid()) return;
  stop('Type it again without sudo: what root writes here, you could not change afterwards.');
}

/** Compares contents, since the times of files say little after a checkout. */
function isInstalled() {
  if (!existsSync(INSTALLED_FILE)) return false;
  const installed = packagesOf(INSTALLED_FILE);
  return Object.entries(packagesOf(LOCK_FILE)).every(
    ([path, { version, optional }]) =>
      !path.includes('node_modules/') ||
      optional ||
      (path in installed && installed[path].version === version),
  );
}

function packagesOf(file) {
  return JSON.parse(readFileSync(file, 'utf8')).packages;
}
