import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { ROOT } from './terminal.mjs';

/** Bundles only our own packages. Npm packages stay in `node_modules`, because some contain executables. */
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
    splitting: true, // code behind a dynamic import is read only when needed
    define: { BUILD_ID: JSON.stringify(new Date().toISOString()) },
    plugins: [keepNpmPackagesOutside],
    logLevel: 'warning',
  });
}

/** Bundles scripts, styles and fonts for the browser. Splitting the scripts would delay the lobby. */
export function bundleForPage(entries, outdir) {
  return build({
    absWorkingDir: ROOT,
    entryPoints: entries,
    outdir,
    bundle: true,
    platform: 'browser',
    target: 'chrome120',
    format: 'iife',
    minify: true, // the window appears only after the browser has read the whole script
    charset: 'utf8', // otherwise, Korean texts are escaped and take twice the space
    loader: { '.svg': 'text', '.woff2': 'file' },
    assetNames: 'fonts/[name]',
    logLevel: 'warning',
  });
}

/** Bundles a TypeScript file for Node and returns the path of the resulting script. */
export async function compileScript(source) {
  const name = basename(source, '.ts');
  const outdir = join(ROOT, '.cache/scripts');
  await bundleForNode({ [name]: source }, outdir);
  return join(outdir, `${name}.js`);
}

/** Bundles a TypeScript file and imports it. */
export async function importSource(source) {
  return import(pathToFileURL(await compileScript(source)));
}
