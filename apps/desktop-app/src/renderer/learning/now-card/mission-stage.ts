import { isRecord } from '@zolt/agent-protocol/records';

/** How far a mission has come, which decides what the now card offers first. */
export type MissionStage = keyof typeof PRIMARY_ACTIONS;

/** What the learning service does not know of a mission run. */
export interface StageFlags {
  lessonOpened: boolean;
  /** The work may have changed since it was checked. */
  turnCompletedSinceCheck: boolean;
}

export interface StageInput extends StageFlags {
  hasLesson: boolean;
  /** Of the checks that run on this computer. */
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

/** Holds the flags of one run: those of another replace them. */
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
    return DEFAULT_FLAGS; // the student passes the stages once more
  }
}

export function writeStageFlags(storage: FlagStorage | undefined, runId: string, flags: StageFlags): void {
  try {
    storage?.setItem(STORAGE_KEY, JSON.stringify({ runId, ...flags }));
  } catch {
    // Where nothing can be stored, the card's plain buttons lead on.
  }
}

export function clearStageFlags(storage: FlagStorage | undefined): void {
  try {
    storage?.removeItem(STORAGE_KEY);
  } catch {
    // Then there is nothing to remove.
  }
}
