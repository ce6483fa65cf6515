/**
 * Tests the game: `node evals/run.mjs core`. With `--json` the last line is for programs.
 */
import { bughunt, core, feature, spec } from './suites.mjs';

const SUITES = { spec, core, bughunt, feature, release: { ...spec, ...core, ...bughunt, ...feature } };
const MAX_MESSAGE_CHARS = 300;

/** What a test has to say to the student. */
class Failure extends Error {}

let isFinished = false;
// The game runs in this process: if it ends the process, it has not passed.
process.on('exit', () => {
  if (!isFinished) process.exitCode = 1;
});

const [suite, ...flags] = process.argv.slice(2);
const tests = Object.hasOwn(SUITES, suite) ? await runSuite(SUITES[suite]) : [];
const failed = tests.filter(({ ok }) => !ok);

for (const { name, ok, message } of tests) console.log(ok ? `✓ ${name}` : `✗ ${name}: ${message}`);
const result = {
  harness: 1,
  suites: [{ tests }],
  passed: tests.length - failed.length,
  failed: failed.length,
};
isFinished = tests.length > 0;
process.stdout.write(flags.includes('--json') ? `\n${JSON.stringify(result)}\n` : '\n', () =>
  process.exit(isFinished && failed.length === 0 ? 0 : 1),
);

async function runSuite(suite) {
  const results = [];
  for (const [name, test] of Object.entries(suite)) {
    try {
      await test(expect);
      results.push({ name, ok: true, message: '' });
    } catch (error) {
      const message = explain(error).slice(0, MAX_MESSAGE_CHARS);
      const isTold = results.some((other) => other.message === message); // such as that a file is missing
      if (!isTold) results.push({ name, ok: false, message });
    }
  }
  return results;
}

/** Nothing tells which language the student reads, so every message says it in both. */
function expect(isTrue, ko, en) {
  if (!isTrue) throw new Failure(`${ko} / ${en}`);
}

function explain(error) {
  if (error instanceof Failure) return error.message;
  return `게임 코드가 오류로 멈췄어요 / The game’s code stopped with an error: ${error?.message ?? error}`;
}
