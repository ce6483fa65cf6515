import { buildApp } from './lib/app-build.mjs';
import { ensureNpmPackages } from './lib/npm-packages.mjs';

await ensureNpmPackages();
await buildApp();
