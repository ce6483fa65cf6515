import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { type Mission, missionSpec } from './mission';

/** One project of the course. Its folder also contains the starter and the lessons. */
export interface Pack extends Omit<ProjectPack, 'templateId' | 'missions'> {
  units: Unit[];
}

export interface Unit {
  /** Undefined if the pack has no sections. Such a pack has a single unit. */
  title?: LocalizedLabel;
  missions: Mission[];
}

export function missionsOf({ units }: Pack): Mission[] {
  return units.flatMap(({ missions }) => missions);
}

/** Converts the pack to the format that the app reads, with one list of all missions. */
export function projectPack(pack: Pack): ProjectPack {
  const { units, ...record } = pack;
  return { ...record, templateId: pack.id, missions: missionsOf(pack).map(missionSpec) };
}
