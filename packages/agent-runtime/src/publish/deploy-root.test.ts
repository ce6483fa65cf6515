import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readPreviewedEntry, recordPreviewedEntry, resolveDeployRoot } from './deploy-root';

const folders: string[] = [];

beforeAll(installNodeRunnerPlatform);
afterAll(() => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

/** Creates files whose modification times are one second apart. The first file is the newest. */
function project(...files: string[]): string {
  const root = mkdtempSync(join(tmpdir(), 'zolt-publish-'));
  folders.push(root);
  for (const [age, file] of files.entries()) {
    const [path = '', content = ''] = file.split('=');
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
    utimesSync(join(root, path), 1_000_000 - age, 1_000_000 - age);
  }
  return root;
}

const declare = (outputDir: string) => `zolt.deploy.json={"outputDir":"${outputDir}"}`;

test.each([
  [['dist/app.js', 'index.html', declare('site/'), 'site/index.html'], 'site', 'declared', 0],
  [['dist/index.html', 'index.html', declare('../site')], 'dist', 'convention', 0],
  [['dist/index.html', declare('site'), 'site/style.css'], 'dist', 'convention', 0],
  [['dist/index.html', declare('.git'), '.git/index.html'], 'dist', 'convention', 0],
  [['dist/index.html', 'index.html', declare('')], '', 'declared', 0],
  [['dist/index.html', 'app.js', declare('')], 'dist', 'convention', 0],
  [['dist/app.js', 'index.html'], '', 'root', 0],
  [['index.html', 'a/index.html', 'b/index.html'], '', 'root', 3],
  [['web/app/site/index.html', 'web/app/site/admin/index.html'], 'web/app/site', 'only-site', 0],
  [['b/index.html', 'a/index.html'], 'b', 'ranked', 2],
  [['a/b/c/d/index.html', '.next/index.html', 'coverage/index.html'], '', 'landing', 0],
  [['app/dist/index.html'], 'app/dist', 'only-site', 0],
])('for the files %j, chooses the folder "%s"', async (files, outputDir, reason, candidates) => {
  const found = await resolveDeployRoot({ folderPath: project(...files), ignorer: new ZoltIgnorer() });
  expect({ ...found, candidates: found.candidates.length }).toEqual({ outputDir, reason, candidates });
});

test('prefers the site that was opened in the preview last', async () => {
  const root = project('new/index.html', 'old/index.html');
  await recordPreviewedEntry(root, 'old\\index.html');
  await recordPreviewedEntry(root, 'new/picture.png');
  expect(await readPreviewedEntry(root)).toBe('old/index.html');
  expect(await resolveDeployRoot({ folderPath: root })).toMatchObject({ outputDir: 'old', reason: 'ranked' });
  await recordPreviewedEntry(root, 'old/pages/more.html');
  expect(await resolveDeployRoot({ folderPath: root })).toMatchObject({ outputDir: 'new' });
});

test('accepts the requested folder, unless it is private or outside the project', async () => {
  const folderPath = project('dist/index.html', 'site/notes.txt');
  expect(await resolveDeployRoot({ folderPath, outputSubdir: '' })).toMatchObject({ outputDir: '' });
  expect(await resolveDeployRoot({ folderPath, outputSubdir: '/site/' })).toMatchObject({
    outputDir: 'site',
  });
  for (const outputSubdir of ['../other', 'a/../../b', '.zolt', 'x/.GIT/hooks']) {
    const attempt = resolveDeployRoot({ folderPath, outputSubdir });
    await expect(attempt).rejects.toThrow(`output_dir_missing: ${outputSubdir}`);
  }
});
