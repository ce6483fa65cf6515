import { runTool } from './terminal.mjs';

/** What may be used differs by where code runs, so each of these has its own settings. */
const PROGRAMS = [
  'tsconfig.json',
  'packages/agent-protocol/tsconfig.json',
  'apps/desktop-app/src/renderer/tsconfig.json',
];

/** Format, lint, and who may import whom; gives whether all is well. */
export async function checkSources(...options) {
  return (await runTool('@biomejs/biome/bin/biome', ['check', '--error-on-warnings', ...options])) === 0;
}

export async function checkTypes() {
  const codes = await Promise.all(PROGRAMS.map((program) => runTool('typescript/bin/tsc', ['-p', program])));
  return codes.every((code) => code === 0);
}
