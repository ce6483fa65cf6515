import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import arrowLeft from 'lucide-static/icons/arrow-left.svg';
import arrowRight from 'lucide-static/icons/arrow-right.svg';
import ribbon from 'lucide-static/icons/award.svg';
import book from 'lucide-static/icons/book.svg';
import check from 'lucide-static/icons/check.svg';
import chevronRight from 'lucide-static/icons/chevron-right.svg';
import lock from 'lucide-static/icons/lock.svg';
import play from 'lucide-static/icons/play.svg';
import plus from 'lucide-static/icons/plus.svg';
import trophy from 'lucide-static/icons/trophy.svg';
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

/** What is drawn inside a square of 24. */
export const ICON_PATHS = {
  check: shapesOf(check),
  lock: shapesOf(lock),
  trophy: shapesOf(trophy),
  ribbon: shapesOf(ribbon),
  book: shapesOf(book),
  play: shapesOf(play),
  plus: shapesOf(plus),
  'arrow-left': shapesOf(arrowLeft),
  'arrow-right': shapesOf(arrowRight),
  'chevron-right': shapesOf(chevronRight),
};

export type LearningIcon = keyof typeof ICON_PATHS;

export function coverSvg(packId: string): string {
  return (Object.hasOwn(COVERS, packId) && COVERS[packId]) || COVER_EMPTY;
}

/** As large as the text around it. Without a label, the words beside it say what it means. */
export function icon(name: LearningIcon, label?: string): string {
  const meaning = label ? `role="img" aria-label="${escapeHtml(label)}"` : 'aria-hidden="true"';
  return `<svg class="hub-icon hub-icon-${name}" viewBox="0 0 24 24" stroke-width="${name === 'check' ? 2.5 : 2}" ${meaning}>${ICON_PATHS[name]}</svg>`;
}

function shapesOf(svg: string): string {
  return svg.slice(svg.indexOf('<', svg.indexOf('<svg') + 1), svg.lastIndexOf('</svg>')).trim();
}
