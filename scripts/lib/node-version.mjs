import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT, stop } from './terminal.mjs';

/** From 23 until here, Node for Windows deletes nothing below a path with Korean letters, and reports success. */
const FIRST_ON_WINDOWS = '24.15';

export function ensureNode() {
  const { engines } = JSON.parse(readFileSync(join(ROOT, 'package.json'), 'utf8'));
  const complaint = complainOfNode(process.versions.node, process.platform, engines.node);
  if (complaint) stop(complaint);
}

/** The range names the first good version of each series; every series after the last of them is good, too. */
export function complainOfNode(version, platform, range) {
  const firsts = range.match(/\d+\.\d+/g);
  if (platform === 'win32') firsts.push(FIRST_ON_WINDOWS);
  const [major, minor] = version.split('.').map(Number);
  const series = firsts.map((first) => first.split('.').map(Number));
  const own = series.find(([number]) => number === major);
  if (own ? minor >= own[1] : major > series[series.length - 1][0]) return undefined;
  return `Zolt needs Node ${firsts.join(', ')} or newer, not ${version}: install the LTS version from https://nodejs.org`;
}
