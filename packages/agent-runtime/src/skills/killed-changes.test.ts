/*
 * Checks that a skill change killed at any step leaves the project whole after recovery. Each
 * change runs in a worker thread on a fresh copy of a prepared project and is ended at step 1, 2
 * and so on, until one run completes. After each run, `recoverMarketplaceTransactions` repairs the
 * copy, and the tests inspect the files and the install record. All folders lie under one
 * temporary `base`.
 */
import { once } from 'node:events';
import { cp, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { bundleScript } from '../testing/bundle-script';
import { installMarketplacePackage } from './marketplace/install';
import { readMarketplaceLock } from './marketplace/lock';
import { type MarketplacePackage, marketplacePackageChecksum } from './marketplace/package';
import { recoverMarketplaceTransactions } from './recovery';
import type { KilledChange } from './testing/killed-change';

let base: string;
let script: string;
beforeAll(async () => {
  installNodeRunnerPlatform();
  base = await mkdtemp(join(tmpdir(), 'zolt-killed-'));
  script = join(base, 'change.mjs');
  // Exit code 7 is reached only if the change returns before it is killed, which tells
  // `killAtEachStep` that there are no more steps.
  const contents = `
    import { workerData } from 'node:worker_threads';
    import { changeSkillUntilKilled } from './testing/killed-change';
    await changeSkillUntilKilled(workerData);
    process.exit(7);`;
  await bundleScript(contents, import.meta.dirname, script);
});
afterAll(() => rm(base, { recursive: true }));

/** Returns a version of the skill with one file that other versions lack. */
function version(number: number): MarketplacePackage {
  // The version is the last character of SKILL.md, where `versionIn` reads it, so it must be a
  // single digit. The second file reveals a mixture: a half-done update from 1 to 2 could leave
  // both only-1.txt and only-2.txt.
  const texts = {
    'SKILL.md': `---\nname: maze\ndescription: Digs.\n---\n${number}`,
    [`only-${number}.txt`]: '',
  };
  const files = Object.entries(texts).map(([path, text]) => ({
    path,
    contentBase64: Buffer.from(text).toString('base64'),
  }));
  const checksum = marketplacePackageChecksum(files);
  return { name: 'maze', description: 'Digs.', version: number, checksum, files };
}

async function createSource(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  for (const { path, contentBase64 } of version(2).files) {
    await writeFile(join(folder, path), Buffer.from(contentBase64, 'base64'));
  }
}

/** Returns the version of the project's skill. Fails if the skill is incomplete or temporary files are left. */
async function versionIn(root: string): Promise<string> {
  const skills = join(root, '.zolt', 'skills');
  // A missing folder counts as empty, since a project without any change need not have one.
  const left = await readdir(join(root, '.zolt', '.skill-marketplace-transactions')).catch(() => []);
  expect(left).toEqual([]);
  const names = await readdir(skills).catch(() => []);
  if (names.length === 0) return 'none';
  expect(names).toEqual(['maze']);
  const number = (await readFile(join(skills, 'maze', 'SKILL.md'), 'utf8')).slice(-1);
  expect((await readdir(join(skills, 'maze'))).sort()).toEqual(['SKILL.md', `only-${number}.txt`]);
  return number;
}

/** Kills the change at each of its steps, in a new copy of the project each time, and then runs the recovery. */
async function* killAtEachStep(change: KilledChange['change'], prepared: string) {
  // Lies beside the prepared project, not in it, so that the copies do not contain it.
  const library = `${prepared}-source`;
  await createSource(join(library, 'maze'));
  // "copy" takes the folder that contains the skill's folder, "import" the skill's folder itself.
  const source = {
    add: version(2),
    update: version(2),
    copy: library,
    import: join(library, 'maze'),
    remove: '',
  };
  // The number of steps need not be known: the loop ends after the first run that outlives its
  // `endsAt`. That completed run is yielded too, with `isOver` set.
  for (let endsAt = 1, isOver = false; !isOver; endsAt++) {
    const root = `${prepared}-${endsAt}`;
    await cp(prepared, root, { recursive: true });
    const workerData: KilledChange = { change, root, source: source[change], endsAt };
    // `once` rejects if the worker emits an error, so a change that throws by itself fails the
    // test instead of passing for a killed one.
    const [exitCode] = await once(new Worker(script, { workerData }), 'exit');
    isOver = exitCode === 7;
    await recoverMarketplaceTransactions(root);
    yield { root, isOver, step: `killed at step ${endsAt}` };
  }
}

test.each<[KilledChange['change'], before: string, after: string]>([
  ['add', 'none', '2'],
  ['update', '1', '2'],
  ['copy', 'none', '2'],
  ['import', '1', '2'],
  ['remove', '1', 'none'],
])(
  '"%s" killed at any step leaves either the old or the new skill complete',
  async (change, before, after) => {
    const prepared = join(base, change);
    await mkdir(prepared);
    if (before === '1') await installMarketplacePackage(prepared, version(1));
    const seen = new Set<string>();
    for await (const { root, isOver, step } of killAtEachStep(change, prepared)) {
      const found = await versionIn(root);
      // A killed change may end on either side, but a completed one must show the new state.
      expect(isOver ? [after] : [before, after], step).toContain(found);
      seen.add(found);

      // The marketplace's install record must match the installed skill.
      const record = (await readMarketplaceLock(root)).get('maze');
      // A record may be absent, but one that exists must not name another version than the files.
      // After a completed change, only "add" and "update" leave a record.
      if (record) expect(String(record.version)).toBe(found);
      if (isOver) expect(record !== undefined).toBe(change === 'add' || change === 'update');
    }
    // Both states must occur, so at least one kill came early enough for the old state to remain
    // or be restored.
    expect(seen).toEqual(new Set([before, after]));
  },
);

test.each(['update', 'import', 'remove'] as const)(
  '"%s" killed at any step keeps the files that the student has added to the skill',
  async (change) => {
    // The prefix keeps these folders apart from those of the test above, which share `base`.
    const prepared = join(base, `own-${change}`);
    await mkdir(prepared);
    await installMarketplacePackage(prepared, version(1));
    await writeFile(join(prepared, '.zolt', 'skills', 'maze', 'own.txt'), 'mine');
    for await (const { root, isOver, step } of killAtEachStep(change, prepared)) {
      const files = await readdir(join(root, '.zolt'), { recursive: true });
      const places = files.filter((path) => path.endsWith('own.txt'));
      // The list has one entry, so the student's file must be neither lost nor duplicated. A
      // completed change has moved it to `replaced-skills`; after a kill it may be there or still
      // in the skill.
      const expected = isOver
        ? ['replaced-skills/maze/own.txt']
        : [expect.stringMatching(/^(replaced-)?skills\/maze/)];
      expect(places, step).toEqual(expected);
    }
  },
);
