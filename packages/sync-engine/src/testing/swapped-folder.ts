import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { onTestFinished } from 'vitest';

const SWAP = `
  const { renameSync, symlinkSync } = require('node:fs');
  const [name, elsewhere] = process.argv.slice(1);
  symlinkSync(elsewhere, 'link');
  process.stdout.write('ready');
  const stay = () => {
    for (const end = performance.now() + Math.random(); performance.now() < end; );
  };
  for (;;) {
    renameSync(name, 'folder');
    renameSync('link', name);
    stay();
    renameSync(name, 'link');
    renameSync('folder', name);
    stay();
  }`;

/**
 * Starts a program that keeps swapping a folder of the project for a link to `elsewhere` and back, as fast as it can.
 * The program ends with the test at the latest.
 */
export async function startSwapping(
  project: string,
  name: string,
  elsewhere: string,
): Promise<{ stop(): Promise<void> }> {
  const swapping = spawn(process.execPath, ['-e', SWAP, name, elsewhere], { cwd: project });
  const stop = async () => {
    if (swapping.kill('SIGKILL')) await once(swapping, 'exit');
  };
  onTestFinished(stop);
  await once(swapping.stdout, 'data');
  return { stop };
}
