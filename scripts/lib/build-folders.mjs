import { existsSync, readdirSync, renameSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { ROOT } from './terminal.mjs';

/** Leads to the newest build, so that programs find it always at the same place. */
export const CURRENT = join(ROOT, 'dist');
const BUILDS = join(ROOT, '.cache/builds');
/** Whoever has just started may not have noted yet that it runs. */
const YOUNG_MS = 60_000;

/** Each build has a folder of its own: an app that runs goes on reading the one that it was started from. */
export function newBuildFolder() {
  return join(BUILDS, `${Date.now().toString(36)}-${process.pid}`);
}

export async function makeCurrent(build) {
  const fresh = `${build}.link`;
  try {
    symlinkSync(build, fresh, 'junction');
  } catch {
    await cp(build, fresh, { recursive: true }); // a memory stick, say, knows no links
  }
  try {
    renameSync(fresh, CURRENT);
  } catch {
    rmSync(CURRENT, { recursive: true, force: true }); // a folder, or a link on Windows, is not replaced
    renameSync(fresh, CURRENT);
  }
}

/** Removes the builds from which nothing runs. */
export function removeUnusedBuilds() {
  if (!existsSync(BUILDS) || !existsSync(CURRENT)) return;
  const { ino } = statSync(CURRENT);
  for (const name of readdirSync(BUILDS)) {
    const folder = join(BUILDS, name);
    const build = statSync(folder, { throwIfNoEntry: false }); // none: the link of a build that broke off
    const isKept = build?.ino === ino || Date.now() - build?.birthtimeMs < YOUNG_MS || isInUse(folder);
    if (!isKept) rmSync(folder, { recursive: true, force: true });
  }
}

function isInUse(build) {
  const notes = join(build, 'app/running');
  return existsSync(notes) && readdirSync(notes).some((pid) => isRunning(Number(pid)));
}

function isRunning(pid) {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return error.code === 'EPERM'; // it runs as somebody else
  }
}
