import type { MissionValidator } from '@zolt/agent-protocol/course/mission-spec';
import { MISSION_SUITE_PATTERN } from '@zolt/agent-protocol/course/mission-spec';
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import { readProjectEnv } from '@zolt/agent-runtime/project/project-env';
import { startProgram } from '@zolt/agent-runtime/tools/shell/command-process';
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

const harness = (suite: string): Command => [process.execPath, HARNESS, suite, '--json'];

/** All that a mission can have run. It chooses one, and never composes a command. */
export const TEMPLATE_COMMANDS: ReadonlyMap<string, Command> = new Map<string, Command>([
  ['pytest_project', ['python3', '-m', 'pytest', '-q', '--tb=no']],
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

/** The command of a check; nothing when the mission names one that there is not. */
export function commandOf({
  template,
  suite = '',
}: Extract<MissionValidator, { type: 'code_execution' }>): Command | undefined {
  const command = TEMPLATE_COMMANDS.get(template);
  if (!command?.includes(SUITE_SLOT)) return command;
  return MISSION_SUITE_PATTERN.test(suite) ? harness(suite) : undefined;
}

/** Runs the student's own code, so nothing of it goes on afterwards. Never fails. */
export async function runTestCommand(
  [program, ...args]: Command,
  cwd: string,
  signal?: AbortSignal,
): Promise<CommandOutcome> {
  const command = startProgram(program, args, { cwd, env: readProjectEnv() });
  const printed = { stdout: { text: '', bytes: 0 }, stderr: { text: '', bytes: 0 } };
  let stoppedFor: string | undefined;
  const stop = (reason: string) => {
    stoppedFor ??= reason;
    command.stop();
  };
  command.onOutput((stream, text) => {
    const { bytes } = take(printed[stream], text);
    if (bytes > MAX_OUTPUT_BYTES) stop(mt('check.printedTooMuch'));
  });
  const timer = setTimeout(() => stop(mt('check.tookTooLong')), TIME_LIMIT_MS);
  signal?.addEventListener('abort', command.stop);
  const exitCode = await command.ended;
  signal?.removeEventListener('abort', command.stop);
  clearTimeout(timer);
  command.stop(); // what the command has left running

  const { stdout, stderr } = printed;
  const streams = { output: stdout.text, errorOutput: stderr.text };
  if (exitCode !== null && stoppedFor === undefined) return { exitCode, ...streams };
  const ending = command.pid === undefined ? mt('check.notStarted', { program }) : mt('check.endedEarly');
  return { exitCode: null, ...streams, failure: stoppedFor ?? ending };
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
