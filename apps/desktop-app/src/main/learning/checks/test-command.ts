import type { MissionValidator } from '@zolt/agent-protocol/course/mission-spec';
import { MISSION_SUITE_PATTERN } from '@zolt/agent-protocol/course/mission-spec';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { RunningCommand } from '@zolt/agent-runtime/tools/shell/command-process';
import {
  type ShellSandboxOptions,
  startConfinedProgram,
  stopOnAbort,
} from '@zolt/agent-runtime/tools/shell/shell-sandbox';
import { MAX_SCAN } from './validator-output';

export type Command = readonly [program: string, ...args: string[]];

/** How a test command ended, and what it had to say. */
export interface CommandOutcome {
  /** Null when it could not be started, was ended by a signal or had to be stopped. */
  exitCode: number | null;
  /** Only the end of a long one. */
  output: string;
  errorOutput: string;
  /** For the student, where there is no exit code. */
  failure?: string;
}

/** Stands for the suite that the mission names; no suite can have this name. */
export const SUITE_SLOT = '<suite>';

/** Comes with a starter and tells in a line of its output what each test found. */
export const HARNESS = 'evals/run.mjs';

const PYTHON = process.platform === 'win32' ? 'python' : 'python3';

const harness = (suite: string): Command => [process.execPath, HARNESS, suite, '--json'];

/** All that a mission can have run. It chooses one, and never composes a command. */
export const TEMPLATE_COMMANDS: ReadonlyMap<string, Command> = new Map<string, Command>([
  ['pytest_project', [PYTHON, '-m', 'pytest', '-q', '--tb=no']],
  ['vitest_project', ['npx', '--no-install', 'vitest', 'run']],
  ['lint_project', ['npx', '--no-install', 'eslint', '.']],
  ['node_eval_spec', harness('spec')],
  ['node_eval_core', harness('core')],
  ['node_eval_bughunt', harness('bughunt')],
  ['node_eval_feature', harness('feature')],
  ['node_eval_release', harness('release')],
  ['node_eval_suite', harness(SUITE_SLOT)],
]);

const TIME_LIMIT_MS = 120_000;
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024;
/** Exit codes of a shell, and of what Windows has in the place of a missing Python. */
const NOT_FOUND: readonly (number | null)[] = [127, 9009];
/** Above it, a signal has ended the program. */
const KILLED = 128;

/** The command of a check; nothing when the mission names one that there is not. */
export function commandOf({
  template,
  suite = '',
}: Extract<MissionValidator, { type: 'code_execution' }>): Command | undefined {
  const command = TEMPLATE_COMMANDS.get(template);
  if (!command?.includes(SUITE_SLOT)) return command;
  return MISSION_SUITE_PATTERN.test(suite) ? harness(suite) : undefined;
}

/** Runs the project's own code, so nothing of it goes on afterwards. Never fails. */
export async function runTestCommand(
  command: Command,
  folder: ShellSandboxOptions,
  signal?: AbortSignal,
): Promise<CommandOutcome> {
  const [program] = command;
  const notStarted = {
    exitCode: null,
    output: '',
    errorOutput: '',
    failure: mt('check.notStarted', { program }),
  };
  let tests: RunningCommand;
  try {
    tests = await startConfinedProgram(command, folder);
  } catch (error) {
    console.error(`[ZOLT] the sandbox took no check: ${errorMessageOf(error)}`);
    return notStarted;
  }
  stopOnAbort(signal, tests);

  const printed = { stdout: { text: '', bytes: 0 }, stderr: { text: '', bytes: 0 } };
  let stoppedFor: string | undefined;
  const stop = (reason: string) => {
    stoppedFor ??= reason;
    tests.stop();
  };
  tests.onOutput((stream, text) => {
    const { bytes } = take(printed[stream], text);
    if (bytes > MAX_OUTPUT_BYTES) stop(mt('check.printedTooMuch'));
  });
  const timer = setTimeout(() => stop(mt('check.tookTooLong')), TIME_LIMIT_MS);
  const exitCode = await tests.ended;
  clearTimeout(timer);
  tests.stop(); // what the tests have left running

  if (tests.pid === undefined || NOT_FOUND.includes(exitCode)) return notStarted;
  const { stdout, stderr } = printed;
  const streams = { output: stdout.text, errorOutput: stderr.text };
  const wasKilled = exitCode === null || exitCode > KILLED;
  if (!wasKilled && stoppedFor === undefined) return { exitCode, ...streams };
  return { exitCode: null, ...streams, failure: stoppedFor ?? mt('check.endedEarly') };
}

interface Printed {
  /** Its end, where everything that is read later stands. */
  text: string;
  bytes: number;
}

function take(printed: Printed, text: string): Printed {
  printed.bytes += Buffer.byteLength(text);
  printed.text += text;
  if (printed.text.length > 2 * MAX_SCAN) printed.text = printed.text.slice(-MAX_SCAN);
  return printed;
}
