import type { UnlockFacts } from '@zolt/agent-protocol/course/capabilities';
import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import type { CapabilityProgress, LevelUp, WorldCovers } from '@zolt/agent-runtime/protocol/learning';
import type { Locale } from '../../page-i18n';
import type { SpaceDef, SpaceStatus } from '../spaces';

/** Input for rendering the hub and the mission maps. */
export interface HubState {
  /** The packs of the shown space, in the recommended order. */
  packs: readonly ProjectPack[];
  /** The shown space, "academy" by default. */
  space?: SpaceDef['id'];
  spaces: readonly SpaceStatus[];
  completed: ReadonlySet<string>;
  /** Whether the student's progress is still unknown. The hub must not show it as zero then. */
  isProgressUnknown?: boolean;
  facts: UnlockFacts | undefined;
  states: readonly CapabilityProgress[];
  locale: Locale;
  /** The pack that the open folder belongs to. */
  folderPackId: string | undefined;
  /** The running mission. */
  active: MissionSpec | undefined;
  /** Whether the running mission's folder was deleted or moved away. */
  isFolderGone?: boolean;
  covers: WorldCovers;
  /** Ids of the packs that have a folder on this computer. */
  packsWithFolder: ReadonlySet<string>;
  /** Whether the hub asks the student to confirm stopping the mission. */
  stopConfirm: boolean;
  now?: Date;
}

/** Content of the dialog that appears after a finished mission. */
export interface DoneMoment {
  pack: ProjectPack;
  finished: MissionSpec;
  /** Number of finished missions in the pack, including this one. */
  done: number;
  total: number;
  /** Undefined if the work was not judged, as in the demo. */
  levelUps: readonly LevelUp[] | undefined;
  /** Missions of this pack that were finished since the page was loaded. */
  thisSitting: readonly MissionSpec[];
  /** Undefined if all missions of the pack are done. */
  next: MissionSpec | undefined;
  /** Data URL of a picture of the student's own work. */
  cover: string | undefined;
}
