import { existsSync, lstatSync, readdirSync, rmSync, statSync, utimesSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { CURRENT, makeCurrent, newBuildFolder, removeUnusedBuilds } from './build-folders.mjs';
import { ROOT, say, stop } from './terminal.mjs';

const APP = 'apps/desktop-app';
const SOURCES = ['apps', 'packages', 'dev', 'scripts', 'package-lock.json'];

export async function buildWhenStale() {
  const isFresh = existsSync(CURRENT) && newestChange(SOURCES) < statSync(CURRENT).mtimeMs;
  if (!isFresh) await buildApp();
  removeUnusedBuilds();
}

/**
 * Builds `dist/app` (the main process, its bridge scripts, the page and other files that ship with the app) and
 * `dist/services` (the stand-in services). A failed build leaves the previous one untouched.
 */
export async function buildApp() {
  say('Building the app');
  const startedAt = new Date();
  const { bundleForNode, bundleForPage } = await import('./bundle.mjs');
  const build = newBuildFolder();
  const app = join(build, 'app');
  const results = await Promise.allSettled([
    bundleForNode({ main: `${APP}/src/main/index.ts`, 'daemon/index': `${APP}/src/daemon/index.ts` }, app),
    bundleForPage(
      {
        'window-bridge': `${APP}/src/window-bridge/index.ts`,
        'preview-bridge': `${APP}/src/preview-bridge/index.ts`,
      },
      app,
    ),
    bundleForPage(
      {
        index: `${APP}/src/renderer/index.ts`,
        'theme-init': `${APP}/src/renderer/theme/theme-init.ts`,
        styles: `${APP}/src/renderer/styles/index.css`,
        learning: `${APP}/src/renderer/learning/styles/index.css`,
      },
      join(app, 'page'),
    ),
    bundleForNode(
      { 'local-services': 'dev/local-services/src/local-services.ts', cli: 'dev/local-services/src/cli.ts' },
      join(build, 'services'),
    ),
  ]);
  const failed = results.find(({ status }) => status === 'rejected');
  if (failed) {
    rmSync(build, { recursive: true, force: true });
    // The bundler itself prints errors in the sources, but not why it failed to start.
    if (!failed.reason.errors) console.error(failed.reason.message);
    stop('The build failed; the lines above say why.');
  }
  // Not `cpSync`, which crashes Node on Windows if a path has Korean letters.
  for (const page of ['index.html', 'question.html']) {
    await cp(join(ROOT, APP, 'src/renderer', page), join(app, 'page', page));
  }
  await cp(join(ROOT, APP, 'resources'), app, { recursive: true });
  await copyCurriculum(app);
  utimesSync(build, startedAt, startedAt); // a source saved during the build must count as newer than the build
  await makeCurrent(build);
}

/**
 * Copies the starter files of each pack to `templates/PACK`, and all lesson pages to `lessons`. Starter files with
 * tests also get the program that runs the tests.
 */
async function copyCurriculum(app) {
  const curriculum = join(ROOT, 'packages/curriculum/src');
  const lessons = [join(curriculum, 'lessons')];
  for (const pack of readdirSync(join(curriculum, 'packs'))) {
    if (pack.startsWith('.')) continue; // such as `.DS_Store`, which the Mac's Finder creates
    const folder = join(curriculum, 'packs', pack);
    const template = join(app, 'templates', pack);
    await cp(join(folder, 'starter'), template, { recursive: true });
    if (existsSync(join(template, 'evals'))) {
      await cp(join(curriculum, 'arcade/evals'), join(template, 'evals'), { recursive: true });
    }
    lessons.push(join(folder, 'lessons'));
  }
  for (const folder of lessons.filter(existsSync)) {
    await cp(folder, join(app, 'lessons'), { recursive: true });
  }
}

/** Returns the latest modification time. Includes folders, whose time changes when a file is removed. */
function newestChange(paths) {
  return Math.max(
    ...paths.map((path) => {
      const stats = lstatSync(join(ROOT, path));
      if (!stats.isDirectory()) return stats.mtimeMs;
      const inside = readdirSync(join(ROOT, path)).filter((name) => name !== 'node_modules');
      return Math.max(stats.mtimeMs, newestChange(inside.map((name) => join(path, name))));
    }),
  );
}
