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
 * Starts a program in a project that puts one of its folders and a link to another place under the same name in turn, as
 * fast as it can. It ends with the test at the latest.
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
