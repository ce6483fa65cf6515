import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { ensureNode } from './node-version.mjs';
import { ROOT, run, say, stop } from './terminal.mjs';

const LOCK_FILE = join(ROOT, 'package-lock.json');
/** List of the installed packages, which npm writes at the end of an install. */
const INSTALLED_FILE = join(ROOT, 'node_modules/.package-lock.json');

/** Every script calls this first, before it writes anything. */
export async function ensureNpmPackages() {
  refuseSudo();
  ensureNode();
  if (isInstalled()) return;
  say('Installing the npm packages');
  // Includes development and optional packages, even if npm is configured to omit them.
  const install = 'npm ci --include=dev --include=optional --loglevel=error';
  const code = await run(install, [], { shell: true }); // on Windows, npm can only be started by a shell
  if (code !== 0) stop('The npm packages could not be installed; the lines above say why.');
}

/** Refuses sudo in another user's folder, but accepts a plain root user, as in a container. */
function refuseSudo() {
  if (!process.env.SUDO_UID || statSync(ROOT).uid === process.getuid()) return;
  stop('Type it again without sudo: what root writes here, you could not change afterwards.');
}

/** Compares package versions, because modification times say little after a checkout. */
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
