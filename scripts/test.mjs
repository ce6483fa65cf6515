import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { buildWhenStale } from './lib/app-build.mjs';
import { checkSources, checkTypes } from './lib/code-checks.mjs';
import { ensureNpmPackages } from './lib/npm-packages.mjs';
import { ensureSystemPackages } from './lib/system-packages.mjs';
import { ROOT, runTool, say, stop } from './lib/terminal.mjs';

/** Each check returns whether it passed, and the numbers of its tests if it has any. */
const KINDS = [
  ['Formatting and lint', async () => ({ isGood: await checkSources() })],
  ['Types', async () => ({ isGood: await checkTypes() })],
  ['Node tests', () => runTests('node')],
  ['Page tests', () => runTests('page')],
  ['Whole-app tests', () => runTests('app')],
];

await ensureNpmPackages();
const missing = await ensureSystemPackages();
if (missing.length > 0) stop(`The tests need ${missing.join(', ')}.`);
await buildWhenStale();

const summary = [];
const total = { passed: 0, failed: 0, skipped: 0 };
for (const [name, runKind] of KINDS) {
  say(name);
  const startedAt = performance.now();
  const { isGood, passed = 0, failed = 0, skipped = 0 } = await runKind();
  total.passed += passed;
  total.failed += isGood ? 0 : Math.max(1, failed); // a failed check without failed tests counts as one failure
  total.skipped += skipped;
  const tests = passed + failed > 0 ? `, ${passed} passed, ${failed} failed` : '';
  const seconds = ((performance.now() - startedAt) / 1000).toFixed(1);
  summary.push(`${isGood ? '✓' : '✗'} ${name}${tests} (${seconds} s)`);
  if (!isGood) {
    process.exitCode = 1;
    break;
  }
}
const { passed, failed, skipped } = total;
console.log(`\n${summary.join('\n')}\n\n${passed} passed, ${failed} failed, ${skipped} skipped`);

async function runTests(project) {
  const report = join(ROOT, `.cache/tests-${project}.json`);
  rmSync(report, { force: true });
  const code = await runTool('vitest/vitest.mjs', [
    'run',
    `--project=${project}`,
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${report}`,
  ]);
  const isGood = code === 0;
  if (!existsSync(report)) return { isGood }; // the test runner crashed before it could write a report
  const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(report, 'utf8'));
  return { isGood, passed: numPassedTests, failed: numFailedTests, skipped: numPendingTests };
}
