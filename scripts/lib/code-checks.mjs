import { runTool } from './terminal.mjs';

/** One config for each environment that code runs in, because the available APIs differ. */
const PROGRAMS = [
  'tsconfig.json',
  'packages/agent-protocol/tsconfig.json',
  'apps/desktop-app/src/renderer/tsconfig.json',
];

/** Checks formatting, lint rules and forbidden imports. Returns whether all is well. */
export async function checkSources(...options) {
  return (await runTool('@biomejs/biome/bin/biome', ['check', '--error-on-warnings', ...options])) === 0;
}

export async function checkTypes() {
  const codes = await Promise.all(PROGRAMS.map((program) => runTool('typescript/bin/tsc', ['-p', program])));
  return codes.every((code) => code === 0);
}
