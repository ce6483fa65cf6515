import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { catalogue } from '../pack-catalogue';
import { findMission } from '../pack-progress';
import type { SpaceDef } from '../spaces';

export function findPack(packId: string | undefined): ProjectPack | undefined {
  return catalogue.PROJECT_PACKS.find(({ id }) => id === packId);
}

/**
 * Returns the space of the open folder's pack. If the folder belongs to no pack, returns the space that the student saw
 * last.
 */
export function spaceOfFolder(packId: string | undefined, seenLast: SpaceDef['id']): SpaceDef['id'] {
  return packId === undefined ? seenLast : (findPack(packId)?.space ?? 'academy');
}

/** Returns the mission's version in the current curriculum, or the given mission if the curriculum no longer has it. */
export function currentVersionOf(mission: MissionSpec): MissionSpec {
  return findMission(packOf(mission.id), mission.id) ?? mission;
}

/** Returns the mission's pack. Some missions belong to no pack. */
export function packOf(missionId: string): ProjectPack | undefined {
  return catalogue.PROJECT_PACKS.find((pack) => findMission(pack, missionId));
}
