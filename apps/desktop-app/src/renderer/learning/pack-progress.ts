import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';

export function findMission(pack: ProjectPack | undefined, missionId?: string): MissionSpec | undefined {
  return pack?.missions.find(({ id }) => id === missionId);
}

export function countDone({ missions }: ProjectPack, completed: ReadonlySet<string>): number {
  return missions.filter(({ id }) => completed.has(id)).length;
}

/**
 * Whether the pack is new to the student, so that starting it creates a folder. A pack that has a folder counts as
 * begun, even if no mission is done.
 */
export function startsInNewFolder(
  pack: ProjectPack,
  { completed, packsWithFolder }: { completed: ReadonlySet<string>; packsWithFolder: ReadonlySet<string> },
): boolean {
  return pack.missions.length > 0 && countDone(pack, completed) === 0 && !packsWithFolder.has(pack.id);
}

export function nextMission(
  { missions }: ProjectPack,
  completed: ReadonlySet<string>,
): MissionSpec | undefined {
  return missions.find(({ id }) => !completed.has(id));
}
