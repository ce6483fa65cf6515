import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { sep } from 'node:path';
import type { MissionSpec, MissionValidator } from '@zolt/agent-protocol/course/mission-spec';
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { ValidatorDetail, ValidatorResultView } from '@zolt/agent-runtime/protocol/learning';
import {
  isExplorerHiddenPath,
  resolveWithinWorkspace,
} from '@zolt/agent-runtime/tools/portable/workspace-policy';
import type { ValidatorRunReport } from '../service/learning-cloud';
import { fileMatches } from './file-probe';
import { type Command, commandOf, HARNESS, runTestCommand } from './test-command';
import { clip, MAX_RAW, parseValidatorOutput } from './validator-output';

export interface ValidatorRunOptions {
  workspaceRoot: string;
  /** The app's own data, which the project's code may not read. */
  userDataDir?: string;
  missionRunId: string;
  spec: MissionSpec;
  triggeredBy: ValidatorRunReport['triggeredBy'];
  now?(): string;
  /** Stops the checks. Their results must then be ignored. */
  signal?: AbortSignal;
}

/** The outcome of one check. */
export interface ValidatorExecution {
  validator: MissionValidator;
  /** Null for a check that was not run. */
  report: ValidatorRunReport | null;
  skipped?: NonNullable<ValidatorResultView['skipped']>;
  detail?: ValidatorDetail;
}

/** Runs a mission's checks one after another. Problems are reported as results, not thrown. */
export async function runValidators(options: ValidatorRunOptions): Promise<ValidatorExecution[]> {
  const executions: ValidatorExecution[] = [];
  for (const validator of options.spec.validators) {
    if (options.signal?.aborted) break;
    executions.push(await runOne(validator, options));
  }
  return executions;
}

export async function runOne(
  validator: MissionValidator,
  options: ValidatorRunOptions,
): Promise<ValidatorExecution> {
  const { workspaceRoot } = options;
  const report = reporter(validator, options);
  switch (validator.type) {
    case 'artifact_exists': {
      const path = await resolveContained(workspaceRoot, validator.target);
      return { validator, report: report(path === null ? 'fail' : 'pass') };
    }
    case 'file_state': {
      const path = await resolveContained(workspaceRoot, validator.target);
      const matches = path !== null && (await fileMatches(workspaceRoot, path, validator.pattern));
      return { validator, report: report(matches === undefined ? 'error' : matches ? 'pass' : 'fail') };
    }
    case 'code_execution': {
      const command = commandOf(validator);
      if (!command) return { validator, report: null, skipped: 'unknown_template' };
      const { result, detail } = await runTests(validator.id, command, options);
      return { validator, report: report(result), ...(detail && { detail }) };
    }
    default:
      return { validator, report: null, skipped: 'unsupported_type' };
  }
}

/** Reports every check as passed without running it, for the demo mode. */
export function demoPassExecutions(
  options: Omit<ValidatorRunOptions, 'workspaceRoot'>,
): ValidatorExecution[] {
  return options.spec.validators.map((validator) => ({
    validator,
    report: reporter(validator, options)('pass'),
  }));
}

/** Whether the work is good enough to be assessed. Ignores checks that only the learning service can judge. */
export function allReportedPass(executions: readonly ValidatorExecution[]): boolean {
  const reports = executions.flatMap(({ report }) => report ?? []);
  return (
    reports.length > 0 &&
    reports.every(({ result }) => result === 'pass') &&
    executions.every(({ skipped }) => skipped !== 'unknown_template')
  );
}

/** Returns the real path of a project file or folder. Null if it is missing, hidden or outside the project. */
export async function resolveContained(workspaceRoot: string, target: string): Promise<string | null> {
  const named = resolveWithinWorkspace(workspaceRoot, target, { allowDenied: true });
  if (!named.ok || isExplorerHiddenPath(named.path.relative)) return null;
  try {
    const [root, path] = await Promise.all([realpath(workspaceRoot), realpath(named.path.absolute)]);
    return path === root || path.startsWith(root + sep) ? path : null;
  } catch {
    return null; // it does not exist
  }
}

/** Runs the tests of a check. Exit code 0 means a pass. With a harness, the output must report a pass, too. */
async function runTests(
  id: string,
  command: Command,
  { workspaceRoot, userDataDir, signal }: ValidatorRunOptions,
): Promise<{ result: ValidatorRunReport['result']; detail?: ValidatorDetail }> {
  const folder = { workspaceRoot, ...(userDataDir !== undefined && { userDataDir }) };
  const { exitCode, output, errorOutput, failure } = await runTestCommand(command, folder, signal);
  const hasHarness = command.includes(HARNESS);
  if (exitCode === 0 && !hasHarness) return { result: 'pass' };
  const detail = parseValidatorOutput(output, errorOutput);
  if (exitCode === 0) {
    if (detail?.failed === 0) return { result: 'pass' };
    const { ambiguous = false, failed } = detail ?? {};
    console.warn(
      `[ZOLT] ${id}: 종료 코드는 통과인데 검사 기록은 아니다 — failed=${failed ?? '?'} ambiguous=${ambiguous}`,
    );
    return { result: 'fail', detail: detail ?? { failures: [], raw: mt('check.endedEarly') } };
  }
  if (exitCode !== null) return { result: 'fail', ...(detail && { detail }) };
  return { result: 'error', detail: detail ?? { failures: [], raw: clip(failure ?? '', MAX_RAW) } };
}

function reporter(
  validator: MissionValidator,
  {
    missionRunId,
    triggeredBy,
    now = () => new Date().toISOString(),
  }: Omit<ValidatorRunOptions, 'workspaceRoot'>,
): (result: ValidatorRunReport['result']) => ValidatorRunReport {
  const commonFields = {
    reportId: `vrep_${randomUUID()}`,
    missionRunId,
    validatorId: validator.id,
    capabilityId: validator.capabilityId,
    observedAt: now(),
    triggeredBy,
    validatorType: validator.type,
    ...(validator.type === 'code_execution' && { template: validator.template }),
  };
  return (result) => ({ ...commonFields, result });
}
