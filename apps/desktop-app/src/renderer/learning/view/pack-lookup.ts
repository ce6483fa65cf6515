import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { catalogue } from '../pack-catalogue';
import { findMission } from '../pack-progress';
import type { SpaceDef } from '../spaces';

export function findPack(packId: string | undefined): ProjectPack | undefined {
  return catalogue.PROJECT_PACKS.find(({ id }) => id === packId);
}

/** The space of the pack that the open folder belongs to; elsewhere it is the one that the student saw last. */
export function spaceOfFolder(packId: string | undefined, seenLast: SpaceDef['id']): SpaceDef['id'] {
  return packId === undefined ? seenLast : (findPack(packId)?.space ?? 'academy');
}

/** The mission as the course has it today; one that has left the course stays as it was. */
export function newestForm(mission: MissionSpec): MissionSpec {
  return findMission(packOf(mission.id), mission.id) ?? mission;
}

/** The pack that a mission belongs to; some belong to none. */
export function packOf(missionId: string): ProjectPack | undefined {
  return catalogue.PROJECT_PACKS.find((pack) => findMission(pack, missionId));
}
