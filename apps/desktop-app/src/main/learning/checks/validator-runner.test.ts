import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { MissionSpec, MissionValidator } from '@zolt/agent-protocol/course/mission-spec';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, expect, it, test, vi } from 'vitest';
import { parseValidatorOutput } from './validator-output';
import { allReportedPass, runOne, runValidators } from './validator-runner';

let base: string;
let project: string;
beforeEach(() => {
  installNodeRunnerPlatform();
  base = mkdtempSync(join(tmpdir(), 'zolt-checks-'));
  project = join(base, 'project');
  mkdirSync(join(project, 'evals'), { recursive: true });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  rmSync(base, { recursive: true });
});

const options = () => ({
  workspaceRoot: project,
  missionRunId: 'mrun_1',
  spec: {} as MissionSpec,
  triggeredBy: 'user' as const,
});
const check = { id: 'c', capabilityId: 'workflow.loop' };
const file = (target: string, pattern: string): MissionValidator => ({
  ...check,
  type: 'file_state',
  target,
  pattern,
});
const exists = (target: string): MissionValidator => ({ ...check, type: 'artifact_exists', target });
const core: MissionValidator = {
  ...check,
  type: 'code_execution',
  template: 'node_eval_core',
  expect: 'pass',
};
const suite = (name: string): MissionValidator => ({ ...core, template: 'node_eval_suite', suite: name });
const resultOf = async (validator: MissionValidator) => (await runOne(validator, options())).report?.result;

/** Runs the check of a game with this code as its test harness. */
function runHarness(code: string) {
  writeFileSync(join(project, 'evals', 'run.mjs'), code);
  return runOne(core, options());
}
const line = (rest: object) => `console.log(${JSON.stringify(JSON.stringify({ harness: 1, ...rest }))});`;

/** As if somebody had waited for minutes once something has begun. */
async function passTimeOnce(hasBegun: () => boolean): Promise<void> {
  while (!hasBegun()) await new Promise(setImmediate);
  vi.advanceTimersByTime(120_000);
}

it('looks at files of the project, and at nothing else', async () => {
  writeFileSync(join(project, 'notes.md'), '\uFEFF# Title\nA wish');
  writeFileSync(join(project, 'large.txt'), `${' '.repeat(1_048_576)}end`);
  mkdirSync(join(project, '.zolt'));
  writeFileSync(join(project, '.zolt', 'key'), 'k');
  writeFileSync(join(base, 'outside.txt'), 'secret');
  symlinkSync(join(base, 'outside.txt'), join(project, 'link.txt'));
  symlinkSync('.zolt/key', join(project, 'key.txt'));

  const cases: [MissionValidator, string][] = [
    [exists('.'), 'pass'],
    [exists('notes.md'), 'pass'],
    [exists('gone.md'), 'fail'],
    [exists(join(project, 'notes.md')), 'fail'],
    [exists('../outside.txt'), 'fail'],
    [exists('link.txt'), 'fail'],
    [exists('.zolt/key'), 'fail'],
    [file('notes.md', '^# Title$'), 'pass'],
    [file('notes.md', 'a wish'), 'fail'],
    [file('large.txt', 'end'), 'fail'],
    [file('link.txt', 'secret'), 'fail'],
    [file('key.txt', 'k'), 'fail'],
    [file('evals', ''), 'fail'],
    [file('notes.md', '('), 'fail'],
  ];
  for (const [validator, result] of cases) {
    expect([validator, await resultOf(validator)]).toEqual([validator, result]);
  }
});

it('blames no work for a pattern that needs too much memory', async () => {
  writeFileSync(join(project, 'a.txt'), `${'a'.repeat(1_048_575)}!`);
  expect(await resultOf(file('a.txt', '^(?:(((((((a)))))))|b)*$'))).toBe('error');
});

it('gives up on a pattern that takes for ever', async () => {
  writeFileSync(join(project, 'a.txt'), `${'a'.repeat(50)}b`);
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const result = resultOf(file('a.txt', '^(a+)+$'));
  await passTimeOnce(() => vi.getTimerCount() > 0);
  expect(await result).toBe('error');
});

test.each([
  ['passes', 'process.exit(0)', { report: { result: 'pass' } }],
  [
    'says what failed',
    `${line({ failed: 1, suites: [{ tests: [{ name: 'win', ok: false, message: 'No win' }, { ok: true }] }] })} process.exit(1)`,
    { report: { result: 'fail' }, detail: { failures: [{ name: 'win', message: 'No win' }], failed: 1 } },
  ],
  ['exits well all the same', line({ failed: 2 }), { report: { result: 'fail' }, detail: { failed: 2 } }],
  [
    'is spoken for by the game',
    line({ passed: 9 }) + line({ failed: 1 }),
    { report: { result: 'fail' }, detail: { ambiguous: true } },
  ],
  [
    'breaks',
    'console.log("out"); throw new Error("why")',
    { report: { result: 'fail' }, detail: { raw: expect.stringMatching(/^out\n.*why/s) } },
  ],
  [
    'is killed',
    'process.kill(process.pid, "SIGKILL")',
    { report: { result: 'error' }, detail: { raw: expect.stringMatching(/./) } },
  ],
])('reads the outcome of a harness that %s', async (_case, code, outcome) => {
  expect(await runHarness(code)).toMatchObject(outcome);
});

test.each([
  [
    'leaves a program running that holds its output',
    `
    import { spawn } from 'node:child_process';
    const { pid } = spawn('sleep', ['600'], { stdio: 'inherit' });
    import { writeFileSync } from 'node:fs';
    writeFileSync('pid', String(pid));
    process.exit(0);`,
    'pass',
  ],
  [
    'prints without end',
    `
    import { writeFileSync } from 'node:fs';
    writeFileSync('pid', String(process.pid));
    process.on('SIGTERM', () => {});
    const print = () => process.stdout.write('x'.repeat(1_000_000), print);
    print();`,
    'error',
  ],
])('ends the code of a student that %s', async (_case, code, result) => {
  expect((await runHarness(code)).report?.result).toBe(result);
  const pid = Number(readFileSync(join(project, 'pid'), 'utf8'));
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'));
});

it('ends the code of a student that never ends by itself', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const execution = runHarness('import "node:fs"; for (;;);');
  await passTimeOnce(() => vi.getTimerCount() > 0);
  expect(await execution).toMatchObject({
    report: { result: 'error' },
    detail: { raw: expect.stringContaining('2분') },
  });
});

it('names the program that is missing on this computer', async () => {
  vi.stubEnv('PATH', base);
  expect(await runOne({ ...core, template: 'pytest_project' }, options())).toMatchObject({
    report: { result: 'error' },
    detail: { raw: expect.stringMatching(/: python3$/) },
  });
});

it('keeps the sign-in of the student from their code', async () => {
  vi.stubEnv('ZOLT_TOKEN', 'secret');
  vi.stubEnv('ZOLT_OFFICE_TOKEN', 'secret');
  const code = 'process.exit(Object.keys(process.env).some((name) => name.endsWith("_TOKEN")) ? 1 : 0)';
  expect((await runHarness(code)).report?.result).toBe('pass');
});

it('lets a mission pass only when every check that could run did', async () => {
  writeFileSync(join(project, 'a.txt'), '');
  const judged: MissionValidator = { ...check, type: 'semantic', rubric: 'Is it good?' };
  const passes = async (...validators: MissionValidator[]) =>
    allReportedPass(await runValidators({ ...options(), spec: { validators } as MissionSpec }));
  expect(await passes(exists('a.txt'), judged)).toBe(true);
  expect(await passes(exists('a.txt'), exists('b.txt'))).toBe(false);
  expect(await passes(exists('a.txt'), suite('Core'))).toBe(false);
  expect(await passes(judged)).toBe(false);
});

it('keeps a long story short', () => {
  const tests = Array.from({ length: 30 }, () => ({ name: 'x'.repeat(400), ok: false }));
  const output = `${JSON.stringify({ harness: 1, suites: [{ tests }, 5], needsSetup: 5 })}\n{"harness": 1`;
  const { failures } = parseValidatorOutput(output, '') ?? {};
  expect([failures?.length, failures?.[0]]).toEqual([20, { name: `${'x'.repeat(300)}…`, message: '' }]);
  expect(parseValidatorOutput('a'.repeat(9_000), 'end')?.raw).toMatch(/^…a+\nend$/);
  expect(parseValidatorOutput(' ', '')).toBeUndefined();
});
