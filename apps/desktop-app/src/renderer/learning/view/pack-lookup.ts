import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import { catalogue } from '../pack-catalogue';
import { findMission } from '../pack-progress';

export function findPack(packId: string | undefined): ProjectPack | undefined {
  return catalogue.PROJECT_PACKS.find(({ id }) => id === packId);
}

/** The pack that a mission belongs to; some belong to none. */
export function packOf(missionId: string): ProjectPack | undefined {
  return catalogue.PROJECT_PACKS.find((pack) => findMission(pack, missionId));
}
