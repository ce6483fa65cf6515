import {
  isLearningScaffoldLevel,
  type LearningScaffoldLevel,
  type MissionTarget,
  type UnlockRule,
} from '@zolt/agent-protocol/course/capabilities';
import type { MissionContext, MissionSpec, MissionValidator } from '@zolt/agent-protocol/course/mission-spec';
import { isOneOf, isRecord } from '@zolt/agent-protocol/records';
import type { AssessResult, HintCheck, LearningState } from '@zolt/agent-runtime/protocol/learning';
import { callService, type ServiceAccess } from '@zolt/agent-runtime/service-client';
import type { Account, SessionState } from '../../accounts/session-state';
import type { AppConfig } from '../../config';
import { readAssessment, readLearningState } from './service-answers';

/** Client of the learning service, which records what the student has learned. Each client works for one account. */
export interface LearningCloud {
  openMissionRun(record: MissionRunOpenRequest): Promise<void>;
  saveAnswer(record: AnswerRecord): Promise<void>;
  reportValidatorRuns(reports: readonly ValidatorRunReport[]): Promise<void>;
  assess(record: AssessRequest): Promise<AssessResult>;
  orchestrate(record: OrchestrateRequest, timeoutMs?: number): Promise<OrchestrateDecision>;
  /** Null if the service has no hint or takes too long. */
  hint(record: HintRequest): Promise<string | null>;
  fetchState(): Promise<LearningState>;
}

export interface MissionRunOpenRequest {
  missionRunId: string;
  missionId: string;
  specVersion: number;
  targetCapabilityIds: string[];
}

export interface AnswerRecord {
  missionRunId: string;
  missionId: string;
  file: string;
  /** As the student wrote it. */
  content: string;
}

/** How one check of a mission went. */
export interface ValidatorRunReport {
  reportId: string;
  missionRunId: string;
  validatorId: string;
  capabilityId: string;
  observedAt: string;
  triggeredBy: 'user' | 'system';
  validatorType: MissionValidator['type'];
  /** Only for test commands. */
  template?: string;
  result: 'pass' | 'fail' | 'error';
}

export interface AssessRequest {
  missionRunId: string;
  missionId: string;
  specVersion: number;
  context: MissionContext;
  targets: MissionTarget[];
  semanticValidators?: { id: string; capabilityId: string; rubric: string; sampling?: string }[];
}

export interface OrchestrateRequest {
  targets: MissionTarget[];
  maxScaffold: LearningScaffoldLevel;
  unlock?: UnlockRule;
}

export interface OrchestrateDecision {
  scaffoldLevel: LearningScaffoldLevel;
  reason: (typeof DECISION_REASONS)[number];
}

export interface HintRequest {
  missionTitle: string;
  missionBrief: string;
  policy: NonNullable<MissionSpec['hintPolicy']>;
  scaffoldLevel: LearningScaffoldLevel;
  checks: HintCheck[];
  files: { path: string; excerpt: string }[];
  locale: 'ko' | 'en';
  /** From 2 to 5 if the student asks again, otherwise undefined. */
  attempt?: number;
}

export interface LearningCloudOptions extends ServiceAccess {
  timeouts?: Partial<typeof DEFAULT_LEARNING_TIMEOUTS>;
}

/** In milliseconds. */
export const DEFAULT_LEARNING_TIMEOUTS = {
  openMissionRun: 10_000,
  saveAnswer: 10_000,
  reportValidatorRuns: 15_000,
  assess: 60_000,
  orchestrate: 15_000,
  hint: 45_000,
  fetchState: 10_000,
};

export const LEARNING_TIMEOUT_ERROR = 'learning_timeout';
/** Reasons for which the service refuses an assessment, by HTTP status. */
const ASSESS_REFUSALS: ReadonlyMap<number, string> = new Map([
  [409, 'assessment_in_progress'],
  [404, 'mission_run_not_found'],
]);
const DECISION_REASONS = ['author', 'orchestrator', 'challenge'] as const;
const LOGGED_REFUSAL_CHARS = 200;

/** Thrown if the service refuses a request. Without a `status`, the request has timed out. */
export class LearningRefusal extends Error {
  constructor(
    message: string,
    readonly status?: number,
    /** Code that tells the page why a mission was not assessed. */
    readonly reason = message,
  ) {
    super(message);
  }
}

export function createLearningCloud({ timeouts, ...access }: LearningCloudOptions): LearningCloud {
  const limits = { ...DEFAULT_LEARNING_TIMEOUTS, ...timeouts };

  async function request(path: string, timeoutMs: number, body?: object): Promise<Response> {
    try {
      const method = body ? 'POST' : 'GET';
      return await callService(access, `/v2/learning/${path}`, { method, body, timeoutMs });
    } catch (error) {
      throw isTimeout(error) ? new LearningRefusal(LEARNING_TIMEOUT_ERROR) : error;
    }
  }

  async function post(path: string, timeoutMs: number, body: object, failure: string): Promise<void> {
    const response = await request(path, timeoutMs, body);
    await response.body?.cancel();
    assertAccepted(response, failure);
  }

  return {
    openMissionRun: (record) =>
      post('mission-runs', limits.openMissionRun, record, 'mission run open failed'),
    saveAnswer: (record) => post('answers', limits.saveAnswer, record, 'answer save failed'),
    async reportValidatorRuns(runs) {
      if (runs.length === 0) return;
      await post('validator-runs', limits.reportValidatorRuns, { runs }, 'validator report failed');
    },
    async assess(record) {
      const response = await request('assess', limits.assess, record);
      const refusal = ASSESS_REFUSALS.get(response.status);
      if (refusal) throw new LearningRefusal(refusal, response.status);
      assertAccepted(response, 'assess failed');
      const assessment = readAssessment(await response.json());
      if (!assessment) throw new Error('assess returned malformed assessment');
      return assessment;
    },
    async orchestrate(record, timeoutMs = limits.orchestrate) {
      const response = await request('orchestrate', timeoutMs, record);
      assertAccepted(response, 'orchestrate failed');
      const decision: unknown = await response.json();
      if (!isDecision(decision)) throw new Error('orchestrate returned malformed decision');
      return decision;
    },
    async hint(record) {
      try {
        const response = await request('hint', limits.hint, record);
        if (response.ok) return hintOf(await response.json());
        const refusal = (await response.text().catch(() => '')).slice(0, LOGGED_REFUSAL_CHARS);
        console.warn(`[ZOLT] hint rejected: HTTP ${response.status} ${refusal}`);
      } catch (error) {
        if (!(error instanceof LearningRefusal || isTimeout(error))) throw error;
        console.warn(`[ZOLT] hint timed out after ${limits.hint}ms`);
      }
      return null;
    },
    async fetchState() {
      const response = await request('state', limits.fetchState);
      assertAccepted(response, 'learning state failed');
      const state = readLearningState(await response.json());
      if (!state) throw new Error('learning state is malformed');
      return state;
    },
  };
}

export function learningCloudFor({ token }: Account, { cloudUrl }: AppConfig): LearningCloud {
  return createLearningCloud({ baseUrl: cloudUrl, token });
}

/** Null while nobody is signed in. */
export function learningCloudFromSession(
  { currentAccount }: SessionState,
  config: AppConfig,
): LearningCloud | null {
  return currentAccount ? learningCloudFor(currentAccount, config) : null;
}

/** Whether the service would refuse the same request again because of its content. */
export function isRefusedForGood(error: unknown): boolean {
  return error instanceof LearningRefusal && [400, 404, 413, 422].includes(error.status ?? 0);
}

function assertAccepted({ ok, status }: Response, failure: string): void {
  if (ok) return;
  const reason = status === 401 ? 'sign_in_ended' : 'service_trouble';
  throw new LearningRefusal(`${failure}: HTTP ${status}`, status, reason);
}

function isTimeout(error: unknown): boolean {
  return error instanceof Error && (error.name === 'TimeoutError' || error.name === 'AbortError');
}

function isDecision(value: unknown): value is OrchestrateDecision {
  return (
    isRecord(value) && isLearningScaffoldLevel(value.scaffoldLevel) && isOneOf(DECISION_REASONS, value.reason)
  );
}

function hintOf(answer: unknown): string | null {
  const hint = isRecord(answer) ? answer.hint : undefined;
  return (typeof hint === 'string' && hint.trim()) || null;
}
