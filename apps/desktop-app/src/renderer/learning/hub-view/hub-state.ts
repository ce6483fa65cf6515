import type { UnlockFacts } from '@zolt/agent-protocol/course/capabilities';
import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import type { CapabilityProgress, LevelUp, WorldCovers } from '@zolt/agent-runtime/protocol/learning';
import type { Locale } from '../../page-i18n';
import type { SpaceDef, SpaceStatus } from '../spaces';

/** All that one drawing of the hub or of a mission map is made from. */
export interface HubState {
  /** Those of the shown space, in the order in which they are recommended. */
  packs: readonly ProjectPack[];
  /** "academy" when absent. */
  space?: SpaceDef['id'];
  spaces: readonly SpaceStatus[];
  completed: ReadonlySet<string>;
  /** Nobody can tell yet what the student has done, so nothing may say that it is nothing. */
  isProgressUnknown?: boolean;
  facts: UnlockFacts | undefined;
  states: readonly CapabilityProgress[];
  locale: Locale;
  /** The pack whose folder the student stands in. */
  folderPackId: string | undefined;
  /** The mission that runs. */
  active: MissionSpec | undefined;
  /** The folder that it runs in is no longer on this computer. */
  isFolderGone?: boolean;
  covers: WorldCovers;
  /** The packs whose next mission begins in a folder that is there already. */
  packsWithFolder: ReadonlySet<string>;
  /** Whether the student is being asked if the running mission should stop. */
  stopConfirm: boolean;
  now?: Date;
}

/** What is shown when a mission is done. */
export interface DoneMoment {
  pack: ProjectPack;
  finished: MissionSpec;
  /** How many missions of the pack are done, this one included. */
  done: number;
  total: number;
  /** Absent when nobody judged the work. */
  levelUps: readonly LevelUp[] | undefined;
  /** Those of the pack that were finished since the page was opened, in the pack's order. */
  thisSitting: readonly MissionSpec[];
  /** Absent after the pack's last mission. */
  next: MissionSpec | undefined;
  /** The address of a picture of the student's own work. */
  cover: string | undefined;
}
