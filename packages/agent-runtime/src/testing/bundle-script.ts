import { build } from 'esbuild';

/** Writes a script for a process or thread of its own; `contents` imports as a module of the given folder would. */
export async function bundleScript(contents: string, resolveDir: string, outfile: string): Promise<void> {
  await build({
    stdin: { contents, resolveDir },
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
}
