import { countChecks } from '../now-card/checks';
import {
  type MissionStage,
  missionStage,
  readStageFlags,
  type StageFlags,
  writeStageFlags,
} from '../now-card/mission-stage';
import { catalogue } from '../pack-catalogue';
import type { CapabilityViewOptions } from './options';
import type { NowMission, ViewState } from './view-state';

/** Tracks the progress in a mission, and switches between the lesson and the student's work beside the chat. */
export interface MissionProgress {
  stageOf(active: NowMission): MissionStage;
  flagsOf(active: NowMission): StageFlags;
  setFlags(active: NowMission, change: Partial<StageFlags>): void;
  /** Returns false if lessons cannot be shown. */
  putLessonOnStage(path: string, userInitiated: boolean): boolean;
  putWorkOnStage(userInitiated: boolean): void;
  /**
   * Switches from the lesson to the student's work, but not while the student is using the lesson: its state would be
   * lost.
   */
  revealWorkAfterTurn(): void;
}

export function createMissionProgress(
  state: ViewState,
  options: CapabilityViewOptions,
  storage: Storage | undefined,
): MissionProgress {
  const flagsOf = ({ missionRunId }: NowMission) => readStageFlags(storage, missionRunId);

  function putWorkOnStage(userInitiated: boolean): void {
    const { showGame, showWork } = options;
    state.lessonOnStage = false;
    (userInitiated ? (showGame ?? showWork) : (showWork ?? showGame))?.();
  }

  return {
    stageOf(active) {
      const { here, passed } = countChecks(active.mission, active.results);
      return missionStage({
        ...flagsOf(active),
        hasLesson: catalogue.MISSION_LESSONS[active.mission.id] !== undefined,
        checkCount: here,
        passedCount: passed,
      });
    },
    flagsOf,
    setFlags(active, change) {
      writeStageFlags(storage, active.missionRunId, { ...flagsOf(active), ...change });
    },
    putLessonOnStage(path, userInitiated) {
      const { showLesson, openInPreview } = options;
      if (showLesson) showLesson(path, userInitiated);
      else if (openInPreview) openInPreview(path);
      else return false;
      state.lessonOnStage = true;
      return true;
    },
    putWorkOnStage,
    revealWorkAfterTurn() {
      const shown = options.currentPaneTab?.() ?? (state.lessonOnStage ? 'lesson' : 'work');
      const isBusyThere = document.activeElement instanceof HTMLIFrameElement;
      if (options.showWork && shown === 'lesson' && !isBusyThere) putWorkOnStage(false);
    },
  };
}
