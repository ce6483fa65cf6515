import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type {
  AssessResult,
  CompleteMissionResult,
  ValidatorResultView,
} from '@zolt/agent-runtime/protocol/learning';
import type { AppConfig } from '../../config';
import type { HostManager } from '../../hosts/host-manager';
import type { PreviewView } from '../../preview/preview-view';
import { saveGameCover } from '../covers';
import type { CapturedRun, Learning } from '../learning';
import type { ActiveMission } from '../mission-runtime';
import { readAnswer } from '../save-answer';
import {
  type AssessRequest,
  isRefusedForGood,
  type LearningCloud,
  LearningRefusal,
  learningCloudFor,
} from '../service/learning-cloud';
import {
  addToCachedState,
  clearPendingReports,
  queuePendingReports,
  readPendingReports,
  recordDemoCompletion,
} from '../service/learning-offline';
import { openMissionRun } from '../start-mission';
import type { PackStarters } from '../starters/pack-starters';
import {
  type AssetFolders,
  hasStarter,
  missionUsesEvalHarness,
  renewTemplateMarker,
  resolveTemplatesDir,
  restoreEvalHarness,
} from '../starters/starters';
import { createUnshownCompletion } from './unshown-completion';
import {
  allReportedPass,
  demoPassExecutions,
  runValidators,
  type ValidatorExecution,
} from './validator-runner';

/** Checks the student's work and completes missions. Throws "learning_busy" while another check or completion runs. */
export interface WorkChecks {
  runChecks(missionRunId?: unknown, answerFile?: unknown): Promise<{ results: ValidatorResultView[] }>;
  /** A repeated call for the same run, such as after a reload of the page, gets the same result. */
  completeMission(missionRunId?: unknown, answerFile?: unknown): Promise<CompleteMissionResult>;
  /** The run that is being completed, or whose result no page has shown yet. */
  unshownCompletion(): ActiveMission | null;
  forgetCompletion(missionRunId: unknown): void;
}

export interface WorkChecksOptions {
  learning: Learning;
  packs: PackStarters;
  config: AppConfig;
  assets: AssetFolders;
  hosts: HostManager;
  preview: PreviewView;
}

export function createWorkChecks(options: WorkChecksOptions): WorkChecks {
  const { learning, packs, config, assets, hosts, preview } = options;
  const { userDataDir } = assets;
  let busyWith: CapturedRun | undefined;
  const unshown = createUnshownCompletion();

  /**
   * Runs one check or completion at a time. After a sign-out, the next account does not have to wait: an assessment may
   * take a minute.
   */
  async function withLearningLatch<T>(
    missionRunId: unknown,
    work: (captured: CapturedRun) => Promise<T>,
  ): Promise<T> {
    if (busyWith && !busyWith.account.signal.aborted) throw new Error('learning_busy');
    const captured = learning.captureRun(missionRunId);
    busyWith = captured;
    try {
      return await work(captured);
    } finally {
      if (busyWith === captured) busyWith = undefined;
    }
  }

  async function check(
    { run, workspaceRoot, signal }: CapturedRun,
    triggeredBy: 'user' | 'system',
  ): Promise<ValidatorExecution[]> {
    const { missionRunId, spec, packId } = run;
    if (config.isDemo) return demoPassExecutions({ missionRunId, spec, triggeredBy });
    const starters = [packs.packTeaching(spec.id)?.templateId, learning.templateOf(workspaceRoot), packId];
    const templateId = starters.find((id) => id && hasStarter(assets, id)) ?? '';
    const templatesDir = resolveTemplatesDir(assets, templateId);
    await renewTemplateMarker(templatesDir, workspaceRoot, templateId);
    const { restored } = await restoreEvalHarness(templatesDir, workspaceRoot, templateId);
    if (!restored && missionUsesEvalHarness(spec)) throw new Error('eval_harness_unrestored');
    const executions = await runValidators({
      workspaceRoot,
      userDataDir,
      missionRunId,
      spec,
      triggeredBy,
      signal,
    });
    assertNotLeft(signal);
    learning.noteResults(executions.map(toValidatorResultView));
    return executions;
  }

  /** Sends the new reports, after those that are still queued. If this fails, the new reports are queued, too. */
  async function reportAll(
    cloud: LearningCloud,
    { account: { accountKey } }: CapturedRun,
    executions: readonly ValidatorExecution[],
  ): Promise<void> {
    const fresh = reportsOf(executions);
    const queued = readPendingReports(userDataDir, accountKey);
    try {
      await cloud.reportValidatorRuns([...queued, ...fresh]);
      if (queued.length > 0) clearPendingReports(userDataDir, accountKey);
    } catch (error) {
      console.warn(`[ZOLT] validator runs not reported — queued: ${errorMessageOf(error)}`);
      queuePendingReports(userDataDir, accountKey, fresh);
    }
  }

  function completeHere(run: ActiveMission, reason: string): CompleteMissionResult {
    console.warn(`[ZOLT] assess unavailable — closing the mission locally: ${reason}`);
    learning.endRun(run.missionRunId);
    recordDemoCompletion(userDataDir, run.spec.id);
    return { status: 'demo_completed', levelUps: [], evidence: [] };
  }

  /**
   * Sends the saved answer, because the service assesses it, too. The service may have missed it, or may know only the
   * answer of an earlier run.
   */
  async function sendAnswer(
    cloud: LearningCloud,
    { run, workspaceRoot }: CapturedRun,
    file: unknown,
  ): Promise<void> {
    const content = typeof file === 'string' ? await readAnswer(workspaceRoot, file) : undefined;
    if (typeof file !== 'string' || content === undefined) return;
    const answer = { missionRunId: run.missionRunId, missionId: run.spec.id, file, content };
    await requestForRun(run, cloud, () => cloud.saveAnswer(answer));
  }

  async function judge(captured: CapturedRun, answerFile: unknown): Promise<CompleteMissionResult> {
    const { account, run, workspaceRoot } = captured;
    const cloud = learningCloudFor(account, config);
    const executions = await check(captured, 'system');
    await reportAll(cloud, captured, executions);
    assertNotLeft(captured.signal);
    const results = executions.map(toValidatorResultView);
    if (!allReportedPass(executions)) return { status: 'checks_failed', results };

    let assessment: AssessResult;
    try {
      await sendAnswer(cloud, captured, answerFile).catch((error) => {
        if (!isRefusedForGood(error)) throw error;
        console.warn(`[ZOLT] the mission is judged without the answer: ${errorMessageOf(error)}`);
      });
      assessment = await requestForRun(run, cloud, () => cloud.assess(assessRequest(run)));
    } catch (error) {
      const message = errorMessageOf(error);
      if (config.isDemo) return completeHere(run, message);
      console.warn(`[ZOLT] assess failed: ${message}`);
      const why = error instanceof LearningRefusal && { reason: error.reason };
      return { status: 'assess_unavailable', results, ...why };
    }
    learning.endRun(run.missionRunId);
    addToCachedState(userDataDir, account.accountKey, run.spec.id);
    await saveGameCover(workspaceRoot, run.spec.id, hosts, preview);
    return assessment;
  }

  return {
    runChecks: (missionRunId, answerFile) =>
      withLearningLatch(missionRunId, async (captured) => {
        const cloud = learningCloudFor(captured.account, config);
        // Not awaited, because the service may never respond.
        sendAnswer(cloud, captured, answerFile).catch((error) =>
          console.warn(`[ZOLT] answer record failed: ${errorMessageOf(error)}`),
        );
        const executions = await check(captured, 'user');
        cloud
          .reportValidatorRuns(reportsOf(executions))
          .catch((error) => console.warn(`[ZOLT] validator report failed: ${errorMessageOf(error)}`));
        return { results: executions.map(toValidatorResultView) };
      }),

    completeMission: async (missionRunId, answerFile) =>
      unshown.answerFor(missionRunId) ??
      withLearningLatch(missionRunId, (captured) => unshown.keep(captured, judge(captured, answerFile))),
    unshownCompletion: unshown.run,
    forgetCompletion: unshown.forget,
  };
}

function assertNotLeft(signal: AbortSignal): void {
  if (signal.aborted) throw new Error('conversation_switched');
}

/**
 * Sends a request about a run. If the service does not know the run, such as after an offline start, registers the run
 * and tries again.
 */
async function requestForRun<T>(
  run: ActiveMission,
  cloud: LearningCloud,
  request: () => Promise<T>,
): Promise<T> {
  try {
    return await request();
  } catch (error) {
    if (!(error instanceof LearningRefusal && error.status === 404)) throw error;
    await openMissionRun(cloud, run);
    return request();
  }
}

function assessRequest({ missionRunId, spec }: ActiveMission): AssessRequest {
  const { id: missionId, specVersion, context, targets, validators } = spec;
  const semanticValidators = validators.flatMap((validator) => {
    if (validator.type !== 'semantic') return [];
    const { id, capabilityId, rubric, sampling } = validator;
    return [{ id, capabilityId, rubric, ...(sampling && { sampling }) }];
  });
  return {
    missionRunId,
    missionId,
    specVersion,
    context,
    targets,
    ...(semanticValidators.length > 0 && { semanticValidators }),
  };
}

function reportsOf(executions: readonly ValidatorExecution[]) {
  return executions.flatMap(({ report }) => report ?? []);
}

function toValidatorResultView({
  validator,
  report,
  skipped,
  detail,
}: ValidatorExecution): ValidatorResultView {
  return {
    validatorId: validator.id,
    result: report?.result ?? null,
    ...(skipped && { skipped }),
    ...(detail && { detail }),
  };
}
