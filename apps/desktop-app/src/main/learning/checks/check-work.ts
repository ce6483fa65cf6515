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
import type { Learning, MissionScene } from '../learning';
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

/** Checks the student's work, and ends a mission that is done. Only one of both at a time: "learning_busy" else. */
export interface WorkChecks {
  runChecks(missionRunId?: unknown, answerFile?: unknown): Promise<{ results: ValidatorResultView[] }>;
  /** Whoever asks again for the same run, because the page was loaded anew, gets the same answer. */
  completeMission(missionRunId?: unknown, answerFile?: unknown): Promise<CompleteMissionResult>;
  /** The run that is being completed, or has been without any page having shown it. */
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
  let sceneAtWork: MissionScene | undefined;
  const unshown = createUnshownCompletion();

  /** The service may take a minute to judge a mission; whoever signs in meanwhile does not wait for that. */
  async function withLearningLatch<T>(
    missionRunId: unknown,
    work: (scene: MissionScene) => Promise<T>,
  ): Promise<T> {
    if (sceneAtWork && !sceneAtWork.account.signal.aborted) throw new Error('learning_busy');
    const scene = learning.captureRun(missionRunId);
    sceneAtWork = scene;
    try {
      return await work(scene);
    } finally {
      if (sceneAtWork === scene) sceneAtWork = undefined;
    }
  }

  async function check(
    { run, workspaceRoot, signal }: MissionScene,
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
    assertSameScene(signal);
    learning.noteResults(executions.map(toValidatorResultView));
    return executions;
  }

  /** What the service did not get goes with the next completion, old reports first. */
  async function reportAll(
    cloud: LearningCloud,
    { account: { accountKey } }: MissionScene,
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

  /** The service judges the answer too. It may have missed it, or know only that of an earlier run. */
  async function sendAnswer(
    cloud: LearningCloud,
    { run, workspaceRoot }: MissionScene,
    file: unknown,
  ): Promise<void> {
    const content = typeof file === 'string' ? await readAnswer(workspaceRoot, file) : undefined;
    if (typeof file !== 'string' || content === undefined) return;
    const answer = { missionRunId: run.missionRunId, missionId: run.spec.id, file, content };
    await askAbout(run, cloud, () => cloud.saveAnswer(answer));
  }

  async function judge(scene: MissionScene, answerFile: unknown): Promise<CompleteMissionResult> {
    const { account, run, workspaceRoot } = scene;
    const cloud = learningCloudFor(account, config);
    const executions = await check(scene, 'system');
    await reportAll(cloud, scene, executions);
    assertSameScene(scene.signal);
    const results = executions.map(toValidatorResultView);
    if (!allReportedPass(executions)) return { status: 'checks_failed', results };

    let assessment: AssessResult;
    try {
      await sendAnswer(cloud, scene, answerFile).catch((error) => {
        if (!isRefusedForGood(error)) throw error;
        console.warn(`[ZOLT] the mission is judged without the answer: ${errorMessageOf(error)}`);
      });
      assessment = await askAbout(run, cloud, () => cloud.assess(assessRequest(run)));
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
      withLearningLatch(missionRunId, async (scene) => {
        const cloud = learningCloudFor(scene.account, config);
        // The student need not wait for a service that stays silent.
        sendAnswer(cloud, scene, answerFile).catch((error) =>
          console.warn(`[ZOLT] answer record failed: ${errorMessageOf(error)}`),
        );
        const executions = await check(scene, 'user');
        cloud
          .reportValidatorRuns(reportsOf(executions))
          .catch((error) => console.warn(`[ZOLT] validator report failed: ${errorMessageOf(error)}`));
        return { results: executions.map(toValidatorResultView) };
      }),

    completeMission: async (missionRunId, answerFile) =>
      unshown.answerFor(missionRunId) ??
      withLearningLatch(missionRunId, (scene) => unshown.keep(scene, judge(scene, answerFile))),
    unshownCompletion: unshown.run,
    forgetCompletion: unshown.forget,
  };
}

function assertSameScene(signal: AbortSignal): void {
  if (signal.aborted) throw new Error('conversation_switched');
}

/** A run that began offline is unknown to the service until now. */
async function askAbout<T>(run: ActiveMission, cloud: LearningCloud, ask: () => Promise<T>): Promise<T> {
  try {
    return await ask();
  } catch (error) {
    if (!(error instanceof LearningRefusal && error.status === 404)) throw error;
    await openMissionRun(cloud, run);
    return ask();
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
