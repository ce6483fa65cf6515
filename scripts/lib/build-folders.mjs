import { existsSync, readdirSync, renameSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { ROOT } from './terminal.mjs';

/** Fixed path of the newest build: a link to its folder. */
export const CURRENT = join(ROOT, 'dist');
const BUILDS = join(ROOT, '.cache/builds');
/** How long any new build is kept: an app that has just started may not have registered itself yet. */
const MIN_KEEP_MS = 60_000;

/** Each build gets its own folder, because a running app keeps reading the build that it was started from. */
export function newBuildFolder() {
  return join(BUILDS, `${Date.now().toString(36)}-${process.pid}`);
}

export async function makeCurrent(build) {
  const fresh = `${build}.link`;
  try {
    symlinkSync(build, fresh, 'junction');
  } catch {
    await cp(build, fresh, { recursive: true }); // some file systems have no links, for example on USB sticks
  }
  try {
    renameSync(fresh, CURRENT);
  } catch {
    rmSync(CURRENT, { recursive: true, force: true }); // a rename cannot replace a folder, nor a link on Windows
    renameSync(fresh, CURRENT);
  }
}

/** Removes old builds that no running app uses. */
export function removeUnusedBuilds() {
  if (!existsSync(BUILDS) || !existsSync(CURRENT)) return;
  const { ino } = statSync(CURRENT);
  for (const name of readdirSync(BUILDS)) {
    const folder = join(BUILDS, name);
    const build = statSync(folder, { throwIfNoEntry: false }); // undefined for a dangling link
    const isKept = build?.ino === ino || Date.now() - build?.birthtimeMs < MIN_KEEP_MS || isInUse(folder);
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
    return error.code === 'EPERM'; // the process belongs to another user
  }
}
