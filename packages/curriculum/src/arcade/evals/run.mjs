/**
 * Tests the game: `node evals/run.mjs core`. With `--json` the last line is for programs.
 */
import { writeSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { bughunt, core, feature, spec } from './suites.mjs';

const SUITES = { spec, core, bughunt, feature, release: { ...spec, ...core, ...bughunt, ...feature } };
/** The app shows 300 characters of a message, which says it in two languages. */
const MAX_REASON_CHARS = 95;
const PROJECT = fileURLToPath(new URL('../', import.meta.url));
const ENDED_EARLY =
  '게임 코드가 검사를 도중에 끝냈어요. AI에게 process.exit()나 끝나지 않는 await를 찾아서 빼 달라고 해요. / ' +
  'The game’s code ended the check halfway. Ask the AI to find the process.exit(), or the await that never ends, and take it out.';

/** What a test has to say to the student. */
class Failure extends Error {}

let isFinished = false;
// The game runs in this process: if it ends the process, it has not passed.
process.on('exit', () => {
  if (isFinished) return;
  process.exitCode = 1;
  writeSync(1, report([{ name: 'the end', ok: false, message: ENDED_EARLY }])); // nothing waits any more
});

const [suite, ...flags] = process.argv.slice(2);
const tests = Object.hasOwn(SUITES, suite) ? await runSuite(SUITES[suite]) : [];
isFinished = true;
const hasPassed = tests.length > 0 && tests.every(({ ok }) => ok);
process.stdout.write(report(tests), () => process.exit(hasPassed ? 0 : 1));

function report(tests) {
  const lines = tests.map(({ name, ok, message }) => (ok ? `✓ ${name}` : `✗ ${name}: ${message}`));
  const failed = tests.filter(({ ok }) => !ok).length;
  const result = { harness: 1, suites: [{ tests }], passed: tests.length - failed, failed };
  if (flags.includes('--json')) lines.push('', JSON.stringify(result));
  return `\n${lines.join('\n')}\n`;
}

async function runSuite(suite) {
  const results = [];
  for (const [name, test] of Object.entries(suite)) {
    try {
      await test(expect);
      results.push({ name, ok: true, message: '' });
    } catch (error) {
      const message = explain(error);
      const isTold = results.some((other) => other.message === message); // such as that a file is missing
      if (!isTold) results.push({ name, ok: false, message });
    }
  }
  return results;
}

/** Nothing tells which language the student reads, so every message says it in both; the app shows one half. */
function expect(isTrue, ko, en) {
  if (!isTrue) throw new Failure(`${ko} / ${en}`);
}

function explain(error) {
  if (error instanceof Failure) return error.message;
  const reason = String(error?.message ?? error)
    .replaceAll(PROJECT, '')
    .replaceAll(' / ', '/') // that stands between the languages
    .slice(0, MAX_REASON_CHARS);
  return (
    `게임 코드가 오류로 멈췄어요. AI에게 이 오류를 고쳐 달라고 해요: ${reason} / ` +
    `The game’s code stopped with an error. Ask the AI to fix it: ${reason}`
  );
}
