import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { countDone, findMission, nextMission, startsInNewFolder } from '../pack-progress';
import type { HubState } from './hub-state';

type Known = Pick<HubState, 'packs' | 'completed' | 'packsWithFolder' | 'folderPackId' | 'active'>;

/** The project in the hub's largest card. */
export interface HeroPick {
  pack: ProjectPack;
  status: 'active' | 'complete' | 'progress' | 'fresh';
  /** The mission to do now. Undefined if all missions of the pack are done. */
  next: MissionSpec | undefined;
  done: number;
}

/**
 * Picks the pack of the running mission, if there is one. Otherwise prefers the pack of the open folder, then a pack in
 * progress, then a new one.
 */
export function selectHeroPack(known: Known): HeroPick | undefined {
  const { packs, completed, folderPackId, active } = known;
  const playable = packs.filter(({ missions }) => missions.length > 0);
  const running = active && playable.find((pack) => findMission(pack, active.id));
  if (running) {
    return { pack: running, status: 'active', next: active, done: countDone(running, completed) };
  }
  const picks = playable.map((pack) => describe(pack, known));
  return (
    picks.find(({ pack }) => pack.id === folderPackId) ??
    picks.find(({ status, done }) => status === 'progress' && done > 0) ??
    picks.find(({ status }) => status === 'progress') ??
    picks.find(({ status }) => status === 'fresh') ??
    picks[0]
  );
}

function describe(pack: ProjectPack, known: Known): HeroPick {
  const next = nextMission(pack, known.completed);
  const begun = startsInNewFolder(pack, known) ? 'fresh' : 'progress';
  return { pack, status: next ? begun : 'complete', next, done: countDone(pack, known.completed) };
}
