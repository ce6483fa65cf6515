import { ensureNpmPackages } from './lib/npm-packages.mjs';
import { runTool } from './lib/terminal.mjs';

await ensureNpmPackages();
const args = process.argv.includes('--fix') ? ['--write'] : [];
process.exitCode = await runTool('@biomejs/biome/bin/biome', ['check', '--error-on-warnings', ...args]);
