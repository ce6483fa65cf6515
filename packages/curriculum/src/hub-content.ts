import type { PackUnit } from '@zolt/agent-protocol/course/curriculum';
import { byMission, PACKS } from './packs';

/** The sections on each pack's map, with their missions. Packs without sections are left out. */
export const PACK_UNITS: Readonly<Record<string, PackUnit[]>> = Object.fromEntries(
  PACKS.flatMap(({ id, units }) => {
    const titled = units.flatMap(({ title, missions }) =>
      title ? [{ title, missionIds: missions.map((mission) => mission.id) }] : [],
    );
    return titled.length > 0 ? [[id, titled]] : [];
  }),
);

export const MISSION_SUMMARIES = byMission(({ summary }) => summary);
