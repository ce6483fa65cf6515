import type {
  LearningAutonomyLevel,
  LearningScaffoldLevel,
  UnlockFacts,
  UnlockRule,
} from '@zolt/agent-protocol/course/capabilities';
import type { ContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import type { ActiveProject } from '../sync/records';
import { message, request } from './channel';

/**
 * Missions and the student's progress. If `missionRunId` is left out, the running mission is meant. The page passes the
 * ID because the student may have just switched to another mission's folder.
 */
export const learningChannels = {
  /** First makes copies of the `filesToCopy` that exist, because the agent may overwrite the originals. */
  LEARNING_START_MISSION: request<
    [
      spec: MissionSpec,
      unlock: UnlockRule | undefined,
      packId: string | null,
      replaceActive: boolean,
      filesToCopy?: string[],
    ],
    StartMissionResult
  >(),
  /** `answerFile` holds the student's answer if the mission asks for one, here and in `LEARNING_COMPLETE_MISSION`. */
  LEARNING_RUN_VALIDATORS: request<
    [missionRunId?: string, answerFile?: string],
    { results: ValidatorResultView[] }
  >(),
  LEARNING_COMPLETE_MISSION: request<[missionRunId?: string, answerFile?: string], CompleteMissionResult>(),
  /**
   * Returns the mission that is being completed, or whose result no page has shown yet. Completing the same run again
   * returns the same result.
   */
  LEARNING_UNSHOWN_COMPLETION: request<[], Pick<ActiveMissionView, 'spec' | 'missionRunId'> | null>(),
  LEARNING_COMPLETION_SHOWN: message<[missionRunId: string]>(),
  /** If the learning service is slow, returns cached progress. With `isPatient`, waits longer for the service first. */
  LEARNING_GET_STATE: request<[isPatient?: boolean], LearningState>(),
  LEARNING_SET_SCAFFOLD: request<[level: LearningScaffoldLevel], { scaffoldLevel: LearningScaffoldLevel }>(),
  LEARNING_HINT: request<[checks: HintCheck[], attempt: number], HintResult>(),
  LEARNING_ABANDON_MISSION: request<[missionRunId?: string], { ended: boolean }>(),
  LEARNING_GET_ACTIVE: request<[], ActiveMissionView | null>(),
  /** Updates the running mission to the course's current version. */
  LEARNING_RENEW_MISSION: request<[spec: MissionSpec, missionRunId: string]>(),
  LEARNING_PROVISION_TEMPLATE: request<[templateId: string], ProvisionResult>(),
  LEARNING_SAVE_ANSWER: request<
    [fileName: string, text: string, missionRunId?: string],
    { saved: true; path: string }
  >(),
  LEARNING_ARCHIVE: request<[folder: string, files: string[], missionRunId?: string], ArchiveResult>(),
  LEARNING_FIND_PACK_FOLDER: request<[packId: string], PackFolderStatus>(),
  LEARNING_CLAIM_PACK_FOLDER: request<[packId: string, folderPath: string]>(),
  /** The packs that have a folder on this computer. */
  LEARNING_PACKS_WITH_FOLDER: request<[], string[]>(),
  LEARNING_WORLD_COVERS: request<[], WorldCovers>(),
  LEARNING_CONTENT_BUNDLE: request<[], ContentBundle | null>(),
};

export type StartMissionResult =
  { missionRunId: string; scaffoldLevel: LearningScaffoldLevel; copies?: string[] } | { status: 'cancelled' };

export interface ActiveMissionView {
  spec: MissionSpec;
  missionRunId: string;
  /** Null for a run that belongs to no conversation. */
  conversationId: string | null;
  scaffoldLevel: LearningScaffoldLevel;
  autonomyLevel: LearningAutonomyLevel;
  /** Results of the last checks. */
  results?: readonly ValidatorResultView[];
  /** The mission's folder was deleted or moved away. */
  isFolderGone?: true;
}

export interface ValidatorResultView {
  validatorId: string;
  /** Null for a check that was not run. */
  result: 'pass' | 'fail' | 'error' | null;
  skipped?: 'unknown_template' | 'unsupported_type';
  detail?: ValidatorDetail;
}

/** What a test command reported about its failure. */
export interface ValidatorDetail {
  failures: { name: string; message: string }[];
  passed?: number;
  failed?: number;
  /** What the project lacks before its tests can run. */
  needsSetup?: string;
  ambiguous?: true;
  /** The end of the output, if the output could not be parsed. */
  raw?: string;
}

export type CompleteMissionResult =
  | AssessResult
  | { status: 'checks_failed'; results: ValidatorResultView[] }
  /**
   * `reason` is a code for why the learning service refused or did not answer. Undefined if the service was not
   * reached.
   */
  | { status: 'assess_unavailable'; results: ValidatorResultView[]; reason?: string }
  | ({ status: 'demo_completed' } & AssessResult);

/** The learning service's assessment of the student's work. */
export interface AssessResult {
  levelUps: LevelUp[];
  evidence: unknown[];
}

export interface LevelUp {
  capabilityId: string;
  previousLevel: number;
  nextLevel: number;
}

/** The student's progress as the learning service knows it. */
export interface LearningState {
  completedMissionIds: string[];
  capabilities: CapabilityProgress[];
  /** Undefined if unknown. The unlock rules cannot be evaluated then. */
  unlockFacts?: UnlockFacts;
  /** Set for a cached answer, which is used if the service is slow or fails. */
  stale?: true;
}

/** How far the student has come in one capability. */
export interface CapabilityProgress {
  capabilityId: string;
  level: number;
  xp: number;
  xpToNext: number;
  /** How well the evidence supports the level. */
  reliability?: 'low' | 'medium' | 'high';
  lastPracticedAt?: string;
}

export interface HintCheck {
  name: string;
  state: string;
}

export type HintResult = { hint: string } | { status: 'unavailable' };

export type ProvisionResult =
  | { status: 'provisioned'; files: string[] }
  | { status: 'already' | 'unknown_template' }
  | { status: 'conflict'; conflicts: string[] };

export type ArchiveResult = { status: 'archived'; files: string[] } | { status: 'already' | 'nothing' };

export type PackFolderStatus =
  | { status: 'here' | 'unknown' }
  /** `lostFolder` is the name of the pack's former folder, if that was deleted or moved away. */
  | { status: 'none'; lostFolder?: string }
  | { status: 'elsewhere'; project: ActiveProject };

/** Pictures of the student's own work as data URLs, by pack ID. */
export type WorldCovers = Record<string, string>;
