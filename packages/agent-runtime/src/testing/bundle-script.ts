import { build } from 'esbuild';

/** Bundles a script for a separate process or thread. Imports in `contents` are resolved from `resolveDir`. */
export async function bundleScript(contents: string, resolveDir: string, outfile: string): Promise<void> {
  await build({
    stdin: { contents, resolveDir },
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
}
