/*
 * Runs the copying of starters, the restoring of their checks and the archiving of mission files
 * on real folders, links and files. Each test starts with a project that holds one file of the
 * student and a starter with a page, an empty folder and a check. Interrupted work is imitated by
 * laying out the files that it would leave behind.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { openMovedFiles } from '@zolt/sync-engine/moved-files';
import { afterEach, beforeEach, expect, it, test } from 'vitest';
import { archiveMissionFiles } from '../mission-archive';
import {
  provisionTemplate,
  readTemplateMarker,
  renewTemplateMarker,
  resolveLessonsDir,
  resolveTemplatesDir,
  restoreEvalHarness,
} from './starters';

let base: string;
let project: string;
let templates: string;
beforeEach(() => {
  installNodeRunnerPlatform();
  base = mkdtempSync(join(tmpdir(), 'zolt-starters-'));
  project = join(base, 'project');
  templates = join(base, 'templates');
  put('project/mine.txt', 'mine');
  put('templates/game/index.html', 'game');
  put('templates/game/assets/.keep', '');
  put('templates/game/evals/run.mjs', 'shipped');
});
afterEach(() => rmSync(base, { recursive: true }));

/**
 * Creates missing parent folders, so the first call in the setup also creates the project itself.
 */
function put(path: string, text: string): void {
  mkdirSync(dirname(join(base, path)), { recursive: true });
  writeFileSync(join(base, path), text);
}
const read = (path: string) => readFileSync(join(base, path), 'utf8');
const provision = (id = 'game') => provisionTemplate(templates, id, project);

it('copies a starter into a project once, with its empty folders', async () => {
  // The placeholder ".keep" is not reported, and the next line shows that it leaves an empty
  // folder behind.
  expect(await provision()).toEqual({ status: 'provisioned', files: ['evals/run.mjs', 'index.html'] });
  expect([readTemplateMarker(project), readdirSync(join(project, 'assets'))]).toEqual(['game', []]);
  // The marker alone decides that a starter is present, so a file that the student deleted does
  // not come back.
  rmSync(join(project, 'index.html'));
  expect(await provision()).toEqual({ status: 'already' });
  // The first id has no folder. The second leads to an existing folder but is not a valid name.
  // The third is a valid name that plain objects inherit, so it must not count as known.
  for (const id of ['gone', '../templates/game', 'constructor']) {
    expect(await provision(id)).toEqual({ status: 'unknown_template' });
  }
});

it('copies nothing if a starter conflicts with existing files', async () => {
  put('templates/game/assets/cat.svg', 'cat');
  // The link leads nowhere, so a check that follows links would miss it, and the copy must still
  // treat it as the student's.
  symlinkSync('nowhere', join(project, 'index.html'));
  writeFileSync(join(project, 'assets'), '');
  // Conflicting files are listed before folders. "assets/cat.svg" is missing from the list because
  // nothing can exist below a file; the blocked folder is reported instead.
  expect(await provision()).toEqual({ status: 'conflict', conflicts: ['index.html', 'assets'] });
  expect(readdirSync(project).sort()).toEqual(['assets', 'index.html', 'mine.txt']);
});

it('completes a starter if the app was killed while copying it', async () => {
  // Has the same content as in the starter and there is no marker, which is the state after an
  // interrupted copy. The file is therefore kept and the rest is added.
  put('project/index.html', 'game');
  expect(await provision()).toMatchObject({ status: 'provisioned' });
  expect(read('project/evals/run.mjs')).toBe('shipped');
});

it('removes a partial starter if the copying fails', async () => {
  // The marker is written last, so both starter files are already in place when the failure occurs
  // and have to be removed again.
  mkdirSync(join(project, '.zolt-template')); // makes it impossible to write the marker file
  await expect(provision()).rejects.toThrow();
  const files = ['index.html', 'evals/run.mjs'].map((path) => existsSync(join(project, path)));
  expect([files, read('project/mine.txt')]).toEqual([[false, false], 'mine']);
});

it('restores the original checks, and replaces links that lead elsewhere', async () => {
  await provision();
  // Not part of the starter, so restoring must leave it alone.
  put('project/evals/own.mjs', 'own');
  put('project/evals/run.mjs', 'cheated');
  expect(await restoreEvalHarness(templates, project)).toEqual({ restored: true });
  expect([read('project/evals/run.mjs'), read('project/evals/own.mjs')]).toEqual(['shipped', 'own']);

  put('elsewhere/run.mjs', 'secret');
  rmSync(join(project, 'evals'), { recursive: true });
  // Writing through this link would overwrite a file outside the project. The link is renamed
  // first, and a real folder takes its place.
  symlinkSync(join(base, 'elsewhere'), join(project, 'evals'));
  await restoreEvalHarness(templates, project);
  expect([read('project/evals/run.mjs'), read('elsewhere/run.mjs')]).toEqual(['shipped', 'secret']);

  rmSync(join(project, '.zolt-template'));
  // Without a marker the starter is unknown, so there is nothing to restore from.
  expect(await restoreEvalHarness(templates, project)).toEqual({ restored: false });
  // No starter has this id, so no marker may be written. The next call writes the one that the
  // restore then reads.
  await renewTemplateMarker(templates, project, 'unknown');
  await renewTemplateMarker(templates, project, 'game');
  expect(await restoreEvalHarness(templates, project)).toEqual({ restored: true });
});

it('renames files that are in the way of the checks instead of deleting them', async () => {
  await provision();
  rmSync(join(project, 'evals'), { recursive: true });
  // A file now stands where the folder belongs, and further down a folder stands where the file
  // belongs. Both are moved to a free name, with the number before the extension: "evals-2" and
  // "run-2.mjs".
  put('project/evals', 'my notes');
  await restoreEvalHarness(templates, project);
  rmSync(join(project, 'evals/run.mjs'));
  put('project/evals/run.mjs/own.mjs', 'own');
  await restoreEvalHarness(templates, project);
  const kept = ['evals/run.mjs', 'evals-2', 'evals/run-2.mjs/own.mjs'].map((path) => read(`project/${path}`));
  expect(kept).toEqual(['shipped', 'my notes', 'own']);
});

it('prefers downloaded starters, pack by pack', () => {
  // The app folder is never created, which shows that it is the fallback even if it does not
  // exist.
  const folders = { userDataDir: join(base, 'data'), resourcesDir: base, appDir: join(base, 'app') };
  put('data/content-channel/assets/templates/new/index.html', '');
  const places = ['new', 'game', 'unknown'].map((id) => resolveTemplatesDir(folders, id));
  expect(places).toEqual(
    ['data/content-channel/assets/templates', 'templates', 'app/templates'].map((dir) => join(base, dir)),
  );
  expect(resolveLessonsDir(folders)).toBe(join(base, 'app', 'lessons'));
});

it('archives the results of a mission only once, even if there were none', async () => {
  const archive = (folder: string, ...files: string[]) =>
    archiveMissionFiles({ workspaceRoot: project, folder, files });
  put('project/.zolt/workspace.json', '{}');
  // A requested file that does not exist is skipped and left out of the result.
  expect(await archive('mission-2', 'gone.md', 'mine.txt')).toEqual({
    status: 'archived',
    files: ['mine.txt'],
  });
  expect([existsSync(join(project, 'mine.txt')), read('project/.history/mission-2/mine.txt')]).toEqual([
    false,
    'mine',
  ]);
  const { placeOf } = await openMovedFiles(project);
  expect(placeOf('mine.txt')).toBe('.history/mission-2/mine.txt');

  // Even an archive without files is remembered, so the repeated request must not take the new
  // work that has appeared since.
  expect(await archive('mission-1', 'index.html')).toEqual({ status: 'nothing' });
  put('project/index.html', 'new work');
  expect(await archive('mission-1', 'index.html')).toEqual({ status: 'already' });
  expect(read('project/index.html')).toBe('new work');
});

it('finishes an archive if the app was killed in the middle', async () => {
  // Imitates an archive that stopped after moving its first file. The finished archive keeps that
  // old file, and the newer one of the same name stays in the project.
  put('project/.history/mission-2.part/wish.md', 'old');
  put('project/wish.md', 'new work');
  const files = ['wish.md', 'mine.txt'];
  const archived = await archiveMissionFiles({ workspaceRoot: project, folder: 'mission-2', files });
  expect(archived).toEqual({ status: 'archived', files });
  expect(readdirSync(join(project, '.history'), { recursive: true }).sort()).toEqual([
    'mission-2',
    'mission-2/mine.txt',
    'mission-2/wish.md',
  ]);
  expect(read('project/wish.md')).toBe('new work');
});

// The first column is both the test's title and the text expected in the error.
test.each([
  ['bad_folder', '../out', ['a']],
  ['bad_files', 'ok', ['a/b']],
  ['bad_files', 'ok', []],
  ['bad_files', 'ok', Array(33).fill('a')],
])('rejects an invalid archive request with %s', async (refusal, folder, files) => {
  await expect(archiveMissionFiles({ workspaceRoot: project, folder, files })).rejects.toThrow(refusal);
});

it('does not archive files through a link that leads out of the project', async () => {
  mkdirSync(join(base, 'outside'));
  symlinkSync(join(base, 'outside'), join(project, '.history'));
  const request = { workspaceRoot: project, folder: 'm', files: ['mine.txt'] };
  // Refusing is not enough: the file must still be in the project, and nothing may have arrived
  // behind the link.
  await expect(archiveMissionFiles(request)).rejects.toThrow('outside');
  expect([lstatSync(join(project, 'mine.txt')).isFile(), readdirSync(join(base, 'outside'))]).toEqual([
    true,
    [],
  ]);
});
