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
 * Missions, and what the student has learned. The page names the run that it means, because the student may have just
 * gone to another folder with a mission of its own; without a name it is the one that runs.
 */
export const learningChannels = {
  /** First copies those of the named files that are there: the agent may replace them. */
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
  /** With the file that holds the student's answer, if the mission asks for one; so does the next. */
  LEARNING_RUN_VALIDATORS: request<
    [missionRunId?: string, answerFile?: string],
    { results: ValidatorResultView[] }
  >(),
  LEARNING_COMPLETE_MISSION: request<[missionRunId?: string, answerFile?: string], CompleteMissionResult>(),
  /** The mission that is being completed, or whose end no page has shown yet; asked for by its name, it is the same. */
  LEARNING_UNSHOWN_COMPLETION: request<[], Pick<ActiveMissionView, 'spec' | 'missionRunId'> | null>(),
  LEARNING_COMPLETION_SHOWN: message<[missionRunId: string]>(),
  /** Who is patient gets what this computer knows only if the service stays silent for long. */
  LEARNING_GET_STATE: request<[isPatient?: boolean], LearningState>(),
  LEARNING_SET_SCAFFOLD: request<[level: LearningScaffoldLevel], { scaffoldLevel: LearningScaffoldLevel }>(),
  LEARNING_HINT: request<[checks: HintCheck[], attempt: number], HintResult>(),
  LEARNING_ABANDON_MISSION: request<[missionRunId?: string], { ended: boolean }>(),
  LEARNING_GET_ACTIVE: request<[], ActiveMissionView | null>(),
  /** The mission as the course has it today. */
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
  /** Of the last checks. */
  results?: readonly ValidatorResultView[];
  /** Somebody has deleted the folder that it runs in, or moved it away. */
  isFolderGone?: true;
}

export interface ValidatorResultView {
  validatorId: string;
  /** Null for a check that was not run. */
  result: 'pass' | 'fail' | 'error' | null;
  skipped?: 'unknown_template' | 'unsupported_type';
  detail?: ValidatorDetail;
}

/** What a test command said about its failure. */
export interface ValidatorDetail {
  failures: { name: string; message: string }[];
  passed?: number;
  failed?: number;
  /** What the project lacks before its tests can run. */
  needsSetup?: string;
  ambiguous?: true;
  /** The end of the output when it could not be read. */
  raw?: string;
}

export type CompleteMissionResult =
  | AssessResult
  | { status: 'checks_failed'; results: ValidatorResultView[] }
  /** `reason` is a code for why the learning service has refused or stayed silent; without one it was not reached. */
  | { status: 'assess_unavailable'; results: ValidatorResultView[]; reason?: string }
  | ({ status: 'demo_completed' } & AssessResult);

/** What the learning service has found in the student's work. */
export interface AssessResult {
  levelUps: LevelUp[];
  evidence: unknown[];
}

export interface LevelUp {
  capabilityId: string;
  previousLevel: number;
  nextLevel: number;
}

/** What the learning service knows of the student. */
export interface LearningState {
  completedMissionIds: string[];
  capabilities: CapabilityProgress[];
  /** Without them, no rule can be held against anything. */
  unlockFacts?: UnlockFacts;
  /** An older answer, kept for when the service cannot be reached. */
  stale?: true;
}

/** How far the student has come in one capability. */
export interface CapabilityProgress {
  capabilityId: string;
  level: number;
  xp: number;
  xpToNext: number;
  /** How well the evidence bears the level out. */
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
  /** With the name of the folder that the pack had, when somebody has deleted it or moved it away. */
  | { status: 'none'; lostFolder?: string }
  | { status: 'elsewhere'; project: ActiveProject };

/** A picture of the student's own work as a data address, by pack id. */
export type WorldCovers = Record<string, string>;
