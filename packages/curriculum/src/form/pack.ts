import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { type Mission, missionSpec } from './mission';

/** One project of the course as its folder holds it, beside the starter and the lessons. */
export interface Pack extends Omit<ProjectPack, 'templateId' | 'missions'> {
  units: Unit[];
}

export interface Unit {
  /** A pack without sections has one unit without a title. */
  title?: LocalizedLabel;
  missions: Mission[];
}

export function missionsOf({ units }: Pack): Mission[] {
  return units.flatMap(({ missions }) => missions);
}

/** The pack as the learning side reads it. */
export function projectPack(pack: Pack): ProjectPack {
  const { units, ...record } = pack;
  return { ...record, templateId: pack.id, missions: missionsOf(pack).map(missionSpec) };
}
