import { isRecord } from '@zolt/agent-protocol/records';

/** How far the student is in the mission. Decides which button of the now card is the primary one. */
export type MissionStage = keyof typeof PRIMARY_ACTIONS;

/** Progress that only this browser stores, not the learning service. */
export interface StageFlags {
  lessonOpened: boolean;
  /** The agent has been at work since the last check, so the checks have to run again. */
  turnCompletedSinceCheck: boolean;
}

export interface StageInput extends StageFlags {
  hasLesson: boolean;
  /** Number of checks that run on this computer. `passedCount` is how many of them passed. */
  checkCount: number;
  passedCount: number;
}

type FlagStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

export const DEFAULT_FLAGS: StageFlags = { lessonOpened: false, turnCompletedSinceCheck: false };

const PRIMARY_ACTIONS = {
  lesson: 'open-lesson',
  check: 'run-validators',
  complete: 'complete-mission',
} as const;

/** Stores the flags of a single run. The next run overwrites them. */
const STORAGE_KEY = 'zolt-now-card-stage';

export function missionStage(mission: StageInput): MissionStage {
  if (mission.hasLesson && !mission.lessonOpened) return 'lesson';
  if (mission.checkCount <= 0) return 'complete';
  const isChecked = mission.passedCount >= mission.checkCount && !mission.turnCompletedSinceCheck;
  return isChecked ? 'complete' : 'check';
}

export const stagePrimaryAction = (stage: MissionStage) => PRIMARY_ACTIONS[stage];

export function readStageFlags(storage: FlagStorage | undefined, runId: string): StageFlags {
  try {
    const stored: unknown = JSON.parse(storage?.getItem(STORAGE_KEY) ?? 'null');
    if (!isRecord(stored) || stored.runId !== runId) return DEFAULT_FLAGS;
    return {
      lessonOpened: stored.lessonOpened === true,
      turnCompletedSinceCheck: stored.turnCompletedSinceCheck === true,
    };
  } catch {
    return DEFAULT_FLAGS; // at worst, the card suggests the lesson again
  }
}

export function writeStageFlags(storage: FlagStorage | undefined, runId: string, flags: StageFlags): void {
  try {
    storage?.setItem(STORAGE_KEY, JSON.stringify({ runId, ...flags }));
  } catch {
    // Without storage, the card may keep suggesting a finished step. Its other buttons still work.
  }
}

export function clearStageFlags(storage: FlagStorage | undefined): void {
  try {
    storage?.removeItem(STORAGE_KEY);
  } catch {
    // Without storage, there is nothing to remove.
  }
}
