import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';

export function findMission(pack: ProjectPack | undefined, missionId?: string): MissionSpec | undefined {
  return pack?.missions.find(({ id }) => id === missionId);
}

export function countDone({ missions }: ProjectPack, completed: ReadonlySet<string>): number {
  return missions.filter(({ id }) => completed.has(id)).length;
}

/** Whoever has a folder for a pack has begun it, also with nothing done yet. */
export function startsInNewFolder(
  pack: ProjectPack,
  { completed, packsWithFolder }: { completed: ReadonlySet<string>; packsWithFolder: ReadonlySet<string> },
): boolean {
  return pack.missions.length > 0 && countDone(pack, completed) === 0 && !packsWithFolder.has(pack.id);
}

/** The first that is not done. */
export function nextMission(
  { missions }: ProjectPack,
  completed: ReadonlySet<string>,
): MissionSpec | undefined {
  return missions.find(({ id }) => !completed.has(id));
}
