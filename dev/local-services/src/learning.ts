/*
 * Checks the learning requests and works on the account's learning record. A run becomes known
 * through `mission-runs` or through a model request with a learning context; answers and
 * assessments for any other run get a 404. Assessments add to the record, and `orchestrate` reads
 * it to decide how much help a mission gives. Malformed input ends in a 400 through the `require`
 * functions at the end.
 */
import { setTimeout as delay } from 'node:timers/promises';
import {
  isLearningScaffoldLevel,
  isMissionTarget,
  isUnlockRule,
  LEARNING_SCAFFOLD_LEVELS,
  type MissionTarget,
} from '@zolt/agent-protocol/course/capabilities';
import { isMissionContext } from '@zolt/agent-protocol/course/mission-spec';
import { evaluateUnlock } from '@zolt/agent-protocol/course/unlock-evaluation';
import { isRecord } from '@zolt/agent-protocol/records';
import type { Account } from './accounts';
import { Refusal, type Route } from './http';
import { createLearningRecord, type LearningRecord } from './learning-record';
import type { Memory } from './memory';
import type { ModelRequest } from './model-reply';

/** Tracks each student's missions, and what the student has learned from them. */
export interface LearningService {
  routes: Route[];
  /** Records the mission run and its scaffold level if the model request belongs to a mission. */
  noteMessage(account: Account, request: ModelRequest): void;
}

/** Simulated duration of an assessment, long enough for a second request to arrive meanwhile. */
const ASSESSMENT_MS = 100;
/** States of checks that need no hint: they have passed, or the student's computer cannot decide them. */
const SETTLED_STATES: readonly unknown[] = ['pass', 'judgedLater', 'unjudged'];

export function createLearningService(memory: Memory): LearningService {
  const records = new Map<string, LearningRecord>();
  // Runs whose assessment is under way, by run id alone, across all accounts.
  const inAssessment = new Set<string>();

  function recordOf({ id }: Account): LearningRecord {
    const record = records.get(id) ?? createLearningRecord(memory, id);
    records.set(id, record);
    return record;
  }

  const post = (name: string, answer: Route['answer']): Route => ({
    method: 'POST',
    path: new RegExp(`^/v2/learning/${name}$`),
    answer,
  });

  return {
    noteMessage(account, { learningContext }) {
      // A request without a learning context is no mission and passes. One with a context must
      // name both the run and the scaffold level, or it is refused.
      if (!isRecord(learningContext)) return;
      const { missionRunId, scaffoldLevel } = learningContext;
      recordOf(account).noteRun(requireText(missionRunId), requireText(scaffoldLevel));
    },
    routes: [
      post('mission-runs', ({ account, body }) => {
        const { missionRunId, missionId, targetCapabilityIds } = requireRecord(body);
        requireText(missionId);
        requireList(targetCapabilityIds, isText);
        // Passes no scaffold level, so one noted earlier stays.
        recordOf(account).noteRun(requireText(missionRunId));
        return {};
      }),
      post('answers', ({ account, body }) => {
        const { missionRunId, missionId, file, content } = requireRecord(body);
        [missionId, file].forEach(requireText);
        // Not `requireText`, because an empty answer is allowed.
        if (typeof content !== 'string') throw invalid();
        requireKnownRun(recordOf(account), requireText(missionRunId));
        return {};
      }),
      post('validator-runs', ({ body }) => {
        const runs = requireList(requireRecord(body).runs, isRecord);
        for (const { reportId, missionRunId, validatorId, result } of runs) {
          [reportId, missionRunId, validatorId, result].forEach(requireText);
        }
        // `requireList` accepts an empty list, so this case needs its own check.
        if (runs.length === 0) throw invalid();
        return {};
      }),
      post('orchestrate', ({ account, body }) => {
        const { targets, maxScaffold, unlock } = requireRecord(body);
        requireList(targets, isMissionTarget);
        if (!isLearningScaffoldLevel(maxScaffold)) throw invalid();
        // Without an unlock rule, the requested level stands.
        if (unlock === undefined) return { scaffoldLevel: maxScaffold, reason: 'author' };
        if (!isUnlockRule(unlock)) throw invalid();
        const { gate } = evaluateUnlock(unlock, recordOf(account).state().unlockFacts);
        if (gate === 'available') return { scaffoldLevel: maxScaffold, reason: 'author' };
        // The rule is not yet met, so the student gets the next level in the list. At the end of
        // the list there is none, and the requested level stays.
        const next = LEARNING_SCAFFOLD_LEVELS[LEARNING_SCAFFOLD_LEVELS.indexOf(maxScaffold) + 1];
        return { scaffoldLevel: next ?? maxScaffold, reason: 'challenge' };
      }),
      post('hint', ({ body }) => {
        const { checks, locale } = requireRecord(body);
        // Takes the first check that is not settled. A missing or unknown state counts as open
        // too.
        const open = requireList(checks, isRecord).find(({ state }) => !SETTLED_STATES.includes(state));
        // Any locale other than `en` gets the Korean hint. With no open check, the hint says that
        // all have passed.
        return { hint: HINTS[locale === 'en' ? 'en' : 'ko'](open && requireText(open.name)) };
      }),
      post('assess', async ({ account, body }) => {
        const { missionRunId, missionId, context, targets } = requireRecord(body);
        if (!isMissionContext(context)) throw invalid();
        const assessed = {
          missionRunId: requireText(missionRunId),
          missionId: requireText(missionId),
          context,
          targets: requireList<MissionTarget>(targets, isMissionTarget),
        };
        const record = recordOf(account);
        // Everything that can refuse the request comes before the run is marked; a throw after
        // that would leave the mark in place and block the run.
        requireKnownRun(record, assessed.missionRunId);
        // Nothing is awaited between this check and the mark, so two requests cannot both get
        // through. One that arrives during the delay gets a 409; a later one gets the stored
        // result.
        if (inAssessment.has(assessed.missionRunId)) throw new Refusal(409, 'assessment_in_progress');
        inAssessment.add(assessed.missionRunId);
        await delay(ASSESSMENT_MS);
        inAssessment.delete(assessed.missionRunId);
        // Follows the removal of the mark without a wait, so no other request can run before the
        // result is stored.
        return record.assess(assessed);
      }),
      {
        method: 'GET',
        path: /^\/v2\/learning\/state$/,
        answer: ({ account }) => recordOf(account).state(),
      },
    ],
  };
}

const HINTS = {
  ko: (check?: string) =>
    check
      ? `아직 남은 검사가 있어요. “${check}” 이 검사가 무엇을 보는지 읽고, 그것부터 손봐요.`
      : '모든 검사를 통과했어요. 이제 미션을 끝낼 수 있어요.',
  en: (check?: string) =>
    check
      ? `One check is still open: “${check}”. Read what it looks at, and start there.`
      : 'Every check passes. You can finish the mission now.',
};

function requireKnownRun(record: LearningRecord, missionRunId: string): void {
  if (!record.knowsRun(missionRunId)) throw new Refusal(404, 'mission_run_not_found');
}

function requireRecord(body: unknown): Record<string, unknown> {
  if (!isRecord(body)) throw invalid();
  return body;
}

function requireText(value: unknown): string {
  if (!isText(value)) throw invalid();
  return value;
}

/**
 * Returns the same array, typed by the check that its entries passed. An empty array is accepted.
 */
function requireList<T>(value: unknown, accepts: (entry: unknown) => entry is T): T[] {
  if (!Array.isArray(value) || !value.every(accepts)) throw invalid();
  return value;
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/**
 * Returns the error instead of throwing it, so that the `throw` at the call lets TypeScript narrow
 * the checked value.
 */
function invalid(): Refusal {
  return new Refusal(400, 'invalid_request');
}
