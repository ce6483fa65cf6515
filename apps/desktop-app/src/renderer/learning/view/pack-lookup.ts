import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { catalogue } from '../pack-catalogue';

export function findPack(packId: string | undefined): ProjectPack | undefined {
  return catalogue.PROJECT_PACKS.find(({ id }) => id === packId);
}

/** The pack that a mission belongs to; some belong to none. */
export function packOf(missionId: string): ProjectPack | undefined {
  return catalogue.PROJECT_PACKS.find((pack) => findMission(pack, missionId));
}

export function findMission(pack: ProjectPack | undefined, missionId?: string): MissionSpec | undefined {
  return pack?.missions.find(({ id }) => id === missionId);
}
