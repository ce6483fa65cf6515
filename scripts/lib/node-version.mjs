import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT, stop } from './terminal.mjs';

/** On Windows, Node 23 to 24.14 silently fails to delete files if their path has Korean letters. */
const FIRST_ON_WINDOWS = '24.15';

export function ensureNode() {
  const { engines } = JSON.parse(readFileSync(join(ROOT, 'package.json'), 'utf8'));
  const problem = findVersionProblem(process.versions.node, process.platform, engines.node);
  if (problem) stop(problem);
}

/**
 * Returns an error message, or undefined if the version is supported. `range` names the first good release of each
 * major version. Later major versions are supported, too, but on Windows only from `FIRST_ON_WINDOWS` on.
 */
export function findVersionProblem(version, platform, range) {
  const firsts = range.match(/\d+\.\d+/g);
  if (platform === 'win32') firsts.push(FIRST_ON_WINDOWS);
  const [major, minor] = version.split('.').map(Number);
  const series = firsts.map((first) => first.split('.').map(Number));
  const own = series.find(([number]) => number === major);
  if (own ? minor >= own[1] : major > series[series.length - 1][0]) return undefined;
  return `Zolt needs Node ${firsts.join(', ')} or newer, not ${version}: install the LTS version from https://nodejs.org`;
}
