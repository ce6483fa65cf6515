import { once } from 'node:events';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { MissionSpec, MissionValidator } from '@zolt/agent-protocol/course/mission-spec';
import { startShellSandbox } from '@zolt/agent-runtime/tools/shell/shell-sandbox';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { canConfine } from '@zolt/sandbox/testing/can-confine';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, test, vi } from 'vitest';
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
  userDataDir: join(base, 'user-data'),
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

/** Waits until the program that keeps writing to the file "beat" has ended. */
const expectProgramEnded = () =>
  vi.waitFor(async () => {
    const beat = readFileSync(join(project, 'beat'), 'utf8');
    await wait(200);
    expect(readFileSync(join(project, 'beat'), 'utf8')).toBe(beat);
  });

/** Skips two minutes as soon as `hasBegun` returns true. */
async function skipTimeOnce(hasBegun: () => boolean): Promise<void> {
  while (!hasBegun()) await new Promise(setImmediate);
  vi.advanceTimersByTime(122_000); // the time limit, plus the time that a program gets to exit
  vi.useRealTimers();
}

it('checks only visible files inside the project', async () => {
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

it('reports an error instead of a failure if a pattern needs too much memory', async () => {
  writeFileSync(join(project, 'a.txt'), `${'a'.repeat(1_048_575)}!`);
  expect(await resultOf(file('a.txt', '^(?:(((((((a)))))))|b)*$'))).toBe('error');
});

it('stops a pattern that takes forever', async () => {
  writeFileSync(join(project, 'a.txt'), `${'a'.repeat(50)}b`);
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const result = resultOf(file('a.txt', '^(a+)+$'));
  await skipTimeOnce(() => vi.getTimerCount() > 0);
  expect(await result).toBe('error');
});

describe.each([
  ['in the sandbox', undefined],
  ['without a sandbox', '0'],
])('a harness %s', (_place, ZOLT_SANDBOX) => {
  beforeEach(() => {
    vi.stubEnv('ZOLT_SANDBOX', ZOLT_SANDBOX);
  });

  test.each([
    ['passes', line({ failed: 0 }), { report: { result: 'pass' } }],
    [
      'lists its tests without counting them',
      line({ suites: [{ tests: [{ name: 'win', ok: true }] }] }),
      { report: { result: 'pass' } },
    ],
    ['neither lists nor counts', line({}), { report: { result: 'fail' } }],
    [
      'lists a test that fails without counting it',
      line({ suites: [{ tests: [{ name: 'win', ok: false }] }] }),
      { report: { result: 'fail' }, detail: { failures: [{ name: 'win' }] } },
    ],
    [
      'says what failed',
      `${line({ failed: 1, suites: [{ tests: [{ name: 'win', ok: false, message: 'No win' }, { ok: true }] }] })} process.exit(1)`,
      {
        report: { result: 'fail' },
        detail: { failures: [{ name: 'win', message: 'No win' }], failed: 1 },
      },
    ],
    [
      'reports failures but exits with code 0',
      line({ failed: 2 }),
      { report: { result: 'fail' }, detail: { failed: 2 } },
    ],
    [
      'is ended by the game before it has printed a result',
      'process.reallyExit(0)',
      { report: { result: 'fail' }, detail: { raw: expect.stringMatching(/./) } },
    ],
    [
      'prints its result beside a fake one from the game',
      line({ passed: 9 }) + line({ failed: 1 }),
      { report: { result: 'fail' }, detail: { ambiguous: true } },
    ],
    [
      'throws an error',
      'console.log("out"); throw new Error("why")',
      { report: { result: 'fail' }, detail: { raw: expect.stringMatching(/^out\n.*why/s) } },
    ],
    [
      'is killed',
      'process.kill(process.pid, "SIGKILL")',
      { report: { result: 'error' }, detail: { raw: expect.stringMatching(/./) } },
    ],
  ])('that %s', async (_case, code, outcome) => {
    expect(await runHarness(code)).toMatchObject(outcome);
  });

  it('that prints endlessly is stopped, even if it ignores SIGTERM', async () => {
    const code = `
      import { writeFileSync } from 'node:fs';
      process.on('SIGTERM', () => {});
      const print = () => {
        writeFileSync('beat', String(performance.now()));
        process.stdout.write('x'.repeat(1_000_000), print);
      };
      print();`;
    expect((await runHarness(code)).report?.result).toBe('error');
    await expectProgramEnded();
  });

  it('that never ends is stopped after two minutes', async () => {
    await startShellSandbox({ workspaceRoot: project }); // needs real timers
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    const execution = runHarness('import "node:fs"; for (;;);');
    await skipTimeOnce(() => vi.getTimerCount() > 0);
    expect(await execution).toMatchObject({
      report: { result: 'error' },
      detail: { raw: expect.stringContaining('2분') },
    });
  });

  it('can access neither files outside the project nor the student’s sign-in', async () => {
    vi.stubEnv('HOME', base);
    vi.stubEnv('NODE_OPTIONS', `--import=${join(base, 'diary.txt')}`);
    writeFileSync(join(base, 'diary.txt'), 'secret');
    vi.stubEnv('ZOLT_TOKEN', 'secret');
    vi.stubEnv('ZOLT_OFFICE_TOKEN', 'secret');
    mkdirSync(join(base, 'user-data'));
    writeFileSync(join(base, 'user-data', 'account.json'), 'secret');
    const code = `
      import { readFileSync, writeFileSync } from 'node:fs';
      const attempts = [
        () => readFileSync('../diary.txt'),
        () => readFileSync('../user-data/account.json'),
        () => process.env.ZOLT_TOKEN.length,
        () => process.env.ZOLT_OFFICE_TOKEN.length,
      ];
      const succeeds = (attempt) => { try { attempt(); return true; } catch { return false; } };
      succeeds(() => writeFileSync('../outside.txt', '')); // it may seem to
      console.log(JSON.stringify({ harness: 1, failed: attempts.filter(succeeds).length }));`;
    expect(await runHarness(code)).toMatchObject({ report: { result: 'pass' } });
    expect(readdirSync(base)).not.toContain('outside.txt');
  });
});

const inSandbox = it.skipIf(!canConfine);

inSandbox('blocks the network for tests, except for a server that they start themselves', async () => {
  const server = createServer((_request, response) => response.end('hi')).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const code = `
    import { createServer, request } from 'node:http';
    const ask = (options) => new Promise((resolve) => {
      request({ host: '127.0.0.1', ...options }, (response) => resolve(response.statusCode))
        .on('error', ({ code }) => resolve(code))
        .end();
    });
    const own = createServer((_request, response) => response.end()).listen(0, async () => {
      const proxy = new URL(process.env.HTTP_PROXY);
      const credentials = btoa(decodeURIComponent(proxy.username + ':' + proxy.password));
      const answers = [
        await ask({ port: own.address().port }),
        await ask({ port: ${port} }),
        await ask({
          port: proxy.port,
          path: 'http://127.0.0.1:${port}/',
          headers: { 'Proxy-Authorization': 'Basic ' + credentials },
        }),
      ];
      console.log(JSON.stringify({ harness: 1, failed: 1, suites: [{ tests: [{ name: answers.join() }] }] }));
      process.exit();
    });`;
  expect(await runHarness(code)).toMatchObject({ detail: { failures: [{ name: '200,ECONNREFUSED,403' }] } });
});

// Without a sandbox, the tests cannot start other processes.
inSandbox('stops processes that the tests leave running, even if these keep the output open', async () => {
  const code = `
    import { spawn } from 'node:child_process';
    import { existsSync } from 'node:fs';
    spawn('sh', ['-c', 'while :; do date +%N > beat; sleep 0.02; done'], { stdio: 'inherit' });
    while (!existsSync('beat'));
    ${line({ failed: 0 })}
    process.exit(0);`;
  expect((await runHarness(code)).report?.result).toBe('pass');
  await expectProgramEnded();
});

test.each([[[]], [['bwrap', 'socat', 'bash']]])(
  'names the missing program if only %j are installed',
  async (found) => {
    for (const name of found) symlinkSync(join('/usr/bin', name), join(base, name));
    vi.stubEnv('PATH', base);
    expect(await runOne({ ...core, template: 'pytest_project' }, options())).toMatchObject({
      report: { result: 'error' },
      detail: { raw: expect.stringMatching(/: python3?$/) },
    });
  },
);

it('lets a mission pass only if all checks on this computer pass', async () => {
  writeFileSync(join(project, 'a.txt'), '');
  const judged: MissionValidator = { ...check, type: 'semantic', rubric: 'Is it good?' };
  const passes = async (...validators: MissionValidator[]) =>
    allReportedPass(await runValidators({ ...options(), spec: { validators } as MissionSpec }));
  expect(await passes(exists('a.txt'), judged)).toBe(true);
  expect(await passes(exists('a.txt'), exists('b.txt'))).toBe(false);
  expect(await passes(exists('a.txt'), suite('Core'))).toBe(false);
  expect(await passes(judged)).toBe(false);
  vi.stubEnv('PATH', base);
  expect(await passes(exists('a.txt'), { ...core, template: 'pytest_project' })).toBe(false);
});

it('shortens long test output', () => {
  const tests = Array.from({ length: 30 }, () => ({ name: 'x'.repeat(400), ok: false }));
  const output = `${JSON.stringify({ harness: 1, suites: [{ tests }, 5], needsSetup: 5 })}\n{"harness": 1`;
  const { failures } = parseValidatorOutput(output, '') ?? {};
  expect([failures?.length, failures?.[0]]).toEqual([20, { name: `${'x'.repeat(300)}…`, message: '' }]);
  expect(parseValidatorOutput('a'.repeat(9_000), 'end')?.raw).toMatch(/^…a+\nend$/);
  expect(parseValidatorOutput(' ', '')).toBeUndefined();
});
