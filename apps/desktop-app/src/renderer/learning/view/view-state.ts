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
  /** Not known, or not bound yet, until the main process has told. */
  conversationId: string | undefined;
  /** From the run's last checks. */
  results: readonly ValidatorResultView[] | undefined;
  /** Its pack's folder is no longer on this computer. */
  isFolderGone: boolean;
}

/** As a run is known that has just begun. */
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
  /** What the checks said when it was asked for. */
  at: string;
  attempt: number;
}

/** What the student has written into a run's answer box. */
export interface TypedAnswer {
  text: string;
  /** The file holds nothing newer. */
  isRead: boolean;
  /** What the file said last, if it was read; empty where there was none. */
  saved?: string | undefined;
}

/** All that the learning side of the page knows. */
export interface ViewState {
  active: NowMission | undefined;
  nextUp: PackMission | undefined;
  /** While it is set, the done moment shows; without level-ups nobody has judged the work. */
  lastFinished: (PackMission & { levelUps: readonly LevelUp[] | undefined }) | undefined;
  /** What the done moment shows. */
  doneHtml: string | undefined;

  /** A learning state was asked for and has come or failed. */
  stateLoaded: boolean;
  /** The learning service itself has told; what this computer remembers may lack what was done on another one. */
  isProgressRead: boolean;
  states: readonly CapabilityProgress[];
  completedMissions: ReadonlySet<string>;
  /** Those that were completed on this page, which an older learning state lacks. */
  locallyCompleted: ReadonlySet<string>;
  unlockFacts: UnlockFacts | undefined;
  covers: WorldCovers;
  /** The packs that have a folder on this computer. */
  packsWithFolder: ReadonlySet<string>;

  doorFloor: 'hub' | 'map';
  hubSpace: SpaceDef['id'];
  mapPackId: string | undefined;

  /** The runs whose now card is folded. */
  collapsedRuns: Set<string>;
  stopConfirmRunId: string | undefined;
  /** By run. */
  answers: Map<string, TypedAnswer>;
  /** What came of the student's press on "Save", until they write on. */
  saveNote: { text: string; runId: string } | undefined;
  hint: Hint | undefined;
  /** The run for which a hint is on its way. */
  hintingRunId: string | undefined;
  /** What the next drawing of the now card scrolls to. */
  revealInBody: 'checks' | 'hint' | undefined;

  busy: boolean;
  /** The run whose work is being checked. */
  checkingRunId: string | undefined;
  workingAction: WorkingAction | undefined;
  /** The control that was pressed last. */
  pendingTrigger: HTMLElement | undefined;

  lessonOnStage: boolean;
  turnInFlight: boolean;
  filesChangedThisTurn: boolean;
  /** Until then, by `performance.now()`, a change of files is the answer that this page has written. */
  ownWriteUntil: number;
}

/** What a person begins with. */
export const nothingLearned = () =>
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
