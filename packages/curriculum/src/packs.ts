import type { Mission } from './form/mission';
import { missionsOf, type Pack } from './form/pack';
import { DATA_BEFORE_SHARING } from './packs/data-before-sharing/pack';
import { DATA_LIBRARY_RANK } from './packs/data-library-rank/pack';
import { DATA_NUMBER_TRAPS } from './packs/data-number-traps/pack';
import { DATA_ONE_NUMBER } from './packs/data-one-number/pack';
import { MINECRAFT_BUILD } from './packs/minecraft-build/pack';
import { NEON_BREAKOUT } from './packs/neon-breakout/pack';
import { SPACE_DODGER } from './packs/space-dodger/pack';
import { ZOLT_PROJECT } from './packs/zolt-project/pack';

/** In the recommended order. */
export const PACKS: readonly Pack[] = [
  MINECRAFT_BUILD,
  ZOLT_PROJECT,
  DATA_LIBRARY_RANK,
  DATA_BEFORE_SHARING,
  DATA_NUMBER_TRAPS,
  DATA_ONE_NUMBER,
  NEON_BREAKOUT,
  SPACE_DODGER,
];

/** Returns a table by mission id. Missions for which `rowOf` returns undefined are left out. */
export function byMission<Row>(rowOf: (mission: Mission) => Row | undefined): Readonly<Record<string, Row>> {
  const rows = PACKS.flatMap(missionsOf).map((mission) => [mission.id, rowOf(mission)] as const);
  return Object.fromEntries(rows.filter((entry): entry is [string, Row] => entry[1] !== undefined));
}
