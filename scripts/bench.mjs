import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { buildWhenStale } from './lib/app-build.mjs';
import { ensureNpmPackages } from './lib/npm-packages.mjs';
import { ROOT, run, stop } from './lib/terminal.mjs';

const [name, ...args] = process.argv.slice(2);
const names = readdirSync(join(ROOT, 'dev/bench'))
  .filter((file) => file.endsWith('.ts'))
  .map((file) => file.slice(0, -3));
if (!names.includes(name)) stop(`Usage: npm run bench NAME, with NAME one of: ${names.join(', ')}`);

await ensureNpmPackages();
await buildWhenStale();
const { compileScript } = await import('./lib/bundle.mjs');
const script = await compileScript(`dev/bench/${name}.ts`);
process.exitCode = await run(process.execPath, ['--expose-gc', script, ...args]);
