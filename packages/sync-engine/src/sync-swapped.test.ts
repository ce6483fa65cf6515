import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startSharedProject } from './testing/shared-project';

const ROUNDS = 25;
const NAMES = Array.from({ length: 5 }, (_, index) => `${index}.txt`);

/** Puts a folder and a link to another place under one name, as fast as it can. */
const SWAP = `
  const { renameSync, symlinkSync } = require('node:fs');
  symlinkSync(process.argv[1], 'link');
  process.stdout.write('ready');
  const stay = () => {
    for (const end = performance.now() + Math.random(); performance.now() < end; );
  };
  for (;;) {
    renameSync('art', 'folder');
    renameSync('link', 'art');
    stay();
    renameSync('art', 'link');
    renameSync('folder', 'art');
    stay();
  }`;

it('neither sends nor changes what lies elsewhere while a program swaps folders for links', {
  timeout: 60_000,
}, async () => {
  const cloud = await startSharedProject();
  onTestFinished(() => cloud.close());
  const home = await cloud.openComputer(({ local }) => (local ? 'keep_local' : 'keep_remote'));
  const elsewhere = join(home.workspaceRoot, 'private');
  mkdirSync(elsewhere);
  for (const name of NAMES) writeFileSync(join(elsewhere, name), 'secret');
  home.write({ 'art/cat.txt': 'open' });
  const swapping = spawn(process.execPath, ['-e', SWAP, elsewhere], { cwd: home.folder });
  const stop = async () => {
    if (swapping.kill('SIGKILL')) await once(swapping, 'exit');
  };
  onTestFinished(stop);
  await once(swapping.stdout, 'data');

  for (let round = 0; round < ROUNDS; round++) {
    await home.push().catch(() => undefined); // what cannot be reached in that moment may well be refused
    expect(Object.values(cloud.files())).not.toContain('secret');
  }
  for (let round = 0; round < ROUNDS; round++) {
    for (const name of ['cat.txt', ...NAMES]) await cloud.put(`art/${name}`, `round ${round}`);
    await home.pull().catch(() => undefined);
  }
  await stop();
  expect(readdirSync(elsewhere).sort()).toEqual([...NAMES].sort());
  expect(NAMES.map((name) => readFileSync(join(elsewhere, name), 'utf8'))).toEqual(NAMES.map(() => 'secret'));
  expect(readFileSync(join(home.folder, 'art/cat.txt'), 'utf8')).toMatch('round');
});
