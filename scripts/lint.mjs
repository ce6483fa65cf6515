import { checkSources, checkTypes } from './lib/code-checks.mjs';
import { ensureNpmPackages } from './lib/npm-packages.mjs';

await ensureNpmPackages();
const isClean = await checkSources(...(process.argv.includes('--fix') ? ['--write'] : []));
process.exitCode = (await checkTypes()) && isClean ? 0 : 1;
