import { spawn } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { buildWhenStale } from './lib/app-build.mjs';
import { ensureNpmPackages } from './lib/npm-packages.mjs';
import { ensureSystemPackages } from './lib/system-packages.mjs';
import { ROOT, run, stop } from './lib/terminal.mjs';

const [name, ...args] = process.argv.slice(2);
const names = readdirSync(join(ROOT, 'dev/bench'))
  .filter((file) => file.endsWith('.ts'))
  .map((file) => file.slice(0, -3));
if (name && !names.includes(name)) stop(`Usage: npm run bench [NAME], with NAME one of: ${names.join(', ')}`);

await ensureNpmPackages();
const missing = await ensureSystemPackages();
if (missing.length > 0) stop(`The benchmarks need ${missing.join(', ')}.`);
await buildWhenStale();
const { compileScript } = await import('./lib/bundle.mjs');
const nodeArgsOf = async (bench) => ['--expose-gc', await compileScript(`dev/bench/${bench}.ts`)];

if (name) {
  process.exitCode = await run(process.execPath, [...(await nodeArgsOf(name)), ...args]);
} else {
  for (const bench of names) await summarize(bench);
}

/** Runs a benchmark and prints one line: its figures with an aim, or else its last figure. */
async function summarize(bench) {
  const child = spawn(process.execPath, await nodeArgsOf(bench), {
    cwd: ROOT,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const ended = new Promise((resolve) => child.once('close', resolve));
  const [output, complaint, exitCode] = await Promise.all([text(child.stdout), text(child.stderr), ended]);
  const lines = output.trim().split('\n');
  const aims = lines.filter((line) => line.includes('(aim:'));
  const figures = (aims.length > 0 ? aims : lines.slice(-1)).map((line) => line.trim().replace(/\s+/g, ' '));
  console.log(`${exitCode === 0 ? '✓' : '✗'} ${bench.padEnd(8)} ${figures.join('; ')}`);
  if (exitCode === 0) return;
  process.exitCode = 1;
  if (complaint) console.error(complaint.trimEnd());
}
