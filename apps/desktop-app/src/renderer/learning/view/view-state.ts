import type { UnlockFacts } from '@zolt/agent-protocol/course/capabilities';
import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import type {
  CapabilityProgress,
  LevelUp,
  ValidatorResultView,
  WorldCovers,
} from '@zolt/agent-runtime/protocol/learning';
import type { WorkingAction } from '../now-card/now-card';
import type { SpaceDef } from '../spaces';

/** The mission that runs in the open folder. */
export interface NowMission {
  mission: MissionSpec;
  missionRunId: string;
  /** Undefined if the mission has no conversation yet. */
  conversationId: string | undefined;
  results: readonly ValidatorResultView[] | undefined;
  /** Whether the mission's folder was deleted or moved away. */
  isFolderGone: boolean;
}

export function newRun(mission: MissionSpec, missionRunId: string): NowMission {
  return { mission, missionRunId, conversationId: undefined, results: undefined, isFolderGone: false };
}

export interface PackMission {
  pack: ProjectPack;
  mission: MissionSpec;
}

export interface Hint {
  text: string;
  runId: string;
  /** Identifies the check results at the time of the hint, see `checkSignature`. */
  signature: string;
  attempt: number;
}

/** The answer box of one mission run. */
export interface TypedAnswer {
  text: string;
  /** False if the file may have changed and has to be read again. */
  isRead: boolean;
  /** The file's text when it was last read or written. Empty if there was no file, undefined before the first read. */
  saved?: string | undefined;
}

export interface ViewState {
  active: NowMission | undefined;
  nextUp: PackMission | undefined;
  /** The finished mission in the done dialog. The dialog is open as long as this is set. */
  lastFinished: (PackMission & { levelUps: readonly LevelUp[] | undefined }) | undefined;
  /** The markup that the done dialog shows. If it has not changed, a redraw is skipped. */
  doneHtml: string | undefined;

  /**
   * Whether loading the student's progress has ended, successfully or not. Until then, the lobby shows a placeholder.
   */
  stateLoaded: boolean;
  /**
   * Whether the progress came from the learning service. Cached progress may lack missions done on another computer.
   */
  isProgressRead: boolean;
  states: readonly CapabilityProgress[];
  completedMissions: ReadonlySet<string>;
  /** Missions completed since the page was loaded. The learning service may not list them yet. */
  locallyCompleted: ReadonlySet<string>;
  unlockFacts: UnlockFacts | undefined;
  covers: WorldCovers;
  /** Ids of the packs that have a folder on this computer. */
  packsWithFolder: ReadonlySet<string>;

  /** What the lobby shows: all packs of the space, or the mission map of the pack `mapPackId`. */
  doorFloor: 'hub' | 'map';
  hubSpace: SpaceDef['id'];
  mapPackId: string | undefined;

  /** Ids of the mission runs whose now card is collapsed. */
  collapsedRuns: Set<string>;
  stopConfirmRunId: string | undefined;
  /** Keyed by run ID. */
  answers: Map<string, TypedAnswer>;
  /** Tells whether the last click on "Save" worked. Disappears when the student types again. */
  saveNote: { text: string; runId: string } | undefined;
  hint: Hint | undefined;
  /** The run that is waiting for a hint. */
  hintingRunId: string | undefined;
  /** Where the now card scrolls when it is rendered next. */
  revealInBody: 'checks' | 'hint' | undefined;

  busy: boolean;
  checkingRunId: string | undefined;
  workingAction: WorkingAction | undefined;
  /** The control that was clicked last. Does not change during a job, and shows the job's spinner. */
  pendingTrigger: HTMLElement | undefined;

  lessonOnStage: boolean;
  turnInFlight: boolean;
  filesChangedThisTurn: boolean;
  /** Until this moment (`performance.now()`), file changes are ignored: saving the answer causes one. */
  ownWriteUntil: number;
}

export const initialViewState = () =>
  ({
    active: undefined,
    nextUp: undefined,
    lastFinished: undefined,
    doneHtml: undefined,
    stateLoaded: false,
    isProgressRead: false,
    states: [],
    completedMissions: new Set(),
    locallyCompleted: new Set(),
    unlockFacts: undefined,
    covers: {},
    packsWithFolder: new Set(),
    doorFloor: 'hub',
    hubSpace: 'academy',
    mapPackId: undefined,
    collapsedRuns: new Set(),
    stopConfirmRunId: undefined,
    answers: new Map(),
    saveNote: undefined,
    hint: undefined,
    hintingRunId: undefined,
    revealInBody: undefined,
    busy: false,
    checkingRunId: undefined,
    workingAction: undefined,
    pendingTrigger: undefined,
    lessonOnStage: false,
    turnInFlight: false,
    filesChangedThisTurn: false,
    ownWriteUntil: 0,
  }) satisfies ViewState;
