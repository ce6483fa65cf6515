import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startSharedProject } from './testing/shared-project';
import { startSwapping } from './testing/swapped-folder';

const ROUNDS = 25;
const NAMES = Array.from({ length: 5 }, (_, index) => `${index}.txt`);

it('neither uploads nor changes files outside the project while a program swaps folders for links', async () => {
  const cloud = await startSharedProject();
  onTestFinished(() => cloud.close());
  const home = await cloud.openComputer(({ local }) => (local ? 'keep_local' : 'keep_remote'));
  const elsewhere = join(home.workspaceRoot, 'private');
  mkdirSync(elsewhere);
  for (const name of NAMES) writeFileSync(join(elsewhere, name), 'secret');
  home.write({ 'art/cat.txt': 'open' });
  const swapping = await startSwapping(home.folder, 'art', elsewhere);

  for (let round = 0; round < ROUNDS; round++) {
    await home.push().catch(() => undefined); // a push may fail while the folder is swapped
    expect(Object.values(cloud.files())).not.toContain('secret');
  }
  for (let round = 0; round < ROUNDS; round++) {
    for (const name of ['cat.txt', ...NAMES]) await cloud.put(`art/${name}`, `round ${round}`);
    await home.pull().catch(() => undefined);
  }
  await swapping.stop();
  rmSync(join(home.folder, 'art'), { recursive: true, force: true }); // may be the link now
  await home.pull();
  expect(readdirSync(elsewhere).sort()).toEqual([...NAMES].sort());
  expect(NAMES.map((name) => readFileSync(join(elsewhere, name), 'utf8'))).toEqual(NAMES.map(() => 'secret'));
  expect(readFileSync(join(home.folder, 'art/cat.txt'), 'utf8')).toBe(`round ${ROUNDS - 1}`);
});
