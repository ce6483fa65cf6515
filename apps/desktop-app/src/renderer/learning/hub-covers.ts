import COVER_ETH from './covers/data-before-sharing.svg';
import COVER_DS from './covers/data-library-rank.svg';
import COVER_NT from './covers/data-number-traps.svg';
import COVER_STAT from './covers/data-one-number.svg';
import COVER_EMPTY from './covers/empty.svg';
import COVER_MC from './covers/minecraft-build.svg';
import COVER_NB from './covers/neon-breakout.svg';
import COVER_SD from './covers/space-dodger.svg';
import COVER_ZP from './covers/zolt-project.svg';

export const COVERS: Readonly<Record<string, string>> = {
  'zolt-project': COVER_ZP,
  'data-library-rank': COVER_DS,
  'data-before-sharing': COVER_ETH,
  'data-number-traps': COVER_NT,
  'data-one-number': COVER_STAT,
  'minecraft-build': COVER_MC,
  'neon-breakout': COVER_NB,
  'space-dodger': COVER_SD,
};

export { COVER_EMPTY };

export function coverSvg(packId: string): string {
  return (Object.hasOwn(COVERS, packId) && COVERS[packId]) || COVER_EMPTY;
}
