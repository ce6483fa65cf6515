import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { ROOT } from './terminal.mjs';

/** Npm packages stay where npm put them, some bring programs of their own; the project's packages are sources. */
const keepNpmPackagesOutside = {
  name: 'keep-npm-packages-outside',
  setup({ onResolve }) {
    onResolve({ filter: /^[^./]/ }, ({ path, kind }) =>
      kind === 'entry-point' || path.startsWith('@zolt/') ? undefined : { path, external: true },
    );
  },
};

/** Bundles programs for Node; `entries` names each output file and its source. */
export function bundleForNode(entries, outdir) {
  return build({
    absWorkingDir: ROOT,
    entryPoints: entries,
    outdir,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    splitting: true, // what is imported later is also read later
    define: { BUILD_ID: JSON.stringify(new Date().toISOString()) },
    plugins: [keepNpmPackagesOutside],
    logLevel: 'warning',
  });
}

/** Bundles classic scripts, styles and fonts for the browser. In several pieces, the lobby would show later. */
export function bundleForPage(entries, outdir) {
  return build({
    absWorkingDir: ROOT,
    entryPoints: entries,
    outdir,
    bundle: true,
    platform: 'browser',
    target: 'chrome120',
    format: 'iife',
    minify: true, // the window shows once the browser has read all of it
    charset: 'utf8', // Korean texts would otherwise take twice the room
    loader: { '.svg': 'text', '.woff2': 'file' },
    assetNames: 'fonts/[name]',
    logLevel: 'warning',
  });
}

/** Bundles one TypeScript source for Node and gives the path of the script, ready to be run or imported. */
export async function compileScript(source) {
  const name = basename(source, '.ts');
  const outdir = join(ROOT, '.cache/scripts');
  await bundleForNode({ [name]: source }, outdir);
  return join(outdir, `${name}.js`);
}

/** Imports a TypeScript source into a script. */
export async function importSource(source) {
  return import(pathToFileURL(await compileScript(source)));
}
