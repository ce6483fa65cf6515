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

/** How a test command ended, and what it printed. */
export interface CommandOutcome {
  /** Null if the command could not be started, was killed by a signal or had to be stopped. */
  exitCode: number | null;
  /** Only the end, if the output is long. */
  output: string;
  errorOutput: string;
  /** Message for the student if there is no exit code. */
  failure?: string;
}

/** Placeholder for the suite that a mission names. No suite can have this name. */
export const SUITE_SLOT = '<suite>';

/** Test runner that comes with a starter. Prints the results of all tests in one line of JSON. */
export const HARNESS = 'evals/run.mjs';

const PYTHON = process.platform === 'win32' ? 'python' : 'python3';

const harness = (suite: string): Command => [process.execPath, HARNESS, suite, '--json'];

/** The only commands that a mission can run. A mission names one of these templates instead of a command. */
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
/** Exit codes for a missing program: 127 from a shell, 9009 from the Windows placeholder for Python. */
const NOT_FOUND: readonly (number | null)[] = [127, 9009];
/** A higher exit code means that a signal has ended the program. */
const KILLED = 128;

/** Returns the command of a check. Undefined if the mission names an unknown template or an invalid suite. */
export function commandOf({
  template,
  suite = '',
}: Extract<MissionValidator, { type: 'code_execution' }>): Command | undefined {
  const command = TEMPLATE_COMMANDS.get(template);
  if (!command?.includes(SUITE_SLOT)) return command;
  return MISSION_SUITE_PATTERN.test(suite) ? harness(suite) : undefined;
}

/** Runs a test command, then stops any processes that the command has left running. Never rejects. */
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
    const { bytes } = append(printed[stream], text);
    if (bytes > MAX_OUTPUT_BYTES) stop(mt('check.printedTooMuch'));
  });
  const timer = setTimeout(() => stop(mt('check.tookTooLong')), TIME_LIMIT_MS);
  const exitCode = await tests.ended;
  clearTimeout(timer);
  tests.stop(); // stops processes that the tests have left running

  if (tests.pid === undefined || NOT_FOUND.includes(exitCode)) return notStarted;
  const { stdout, stderr } = printed;
  const streams = { output: stdout.text, errorOutput: stderr.text };
  const wasKilled = exitCode === null || exitCode > KILLED;
  if (!wasKilled && stoppedFor === undefined) return { exitCode, ...streams };
  return { exitCode: null, ...streams, failure: stoppedFor ?? mt('check.endedEarly') };
}

interface Printed {
  /** The end of the output, which is all that the parser needs. */
  text: string;
  bytes: number;
}

function append(printed: Printed, text: string): Printed {
  printed.bytes += Buffer.byteLength(text);
  printed.text += text;
  if (printed.text.length > 2 * MAX_SCAN) printed.text = printed.text.slice(-MAX_SCAN);
  return printed;
}
