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

/** SVG shapes of each icon, for a view box of 24 × 24. */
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

/** Renders an icon in the size of the surrounding text. Without a `label`, screen readers skip the icon. */
export function icon(name: LearningIcon, label?: string): string {
  const meaning = label ? `role="img" aria-label="${escapeHtml(label)}"` : 'aria-hidden="true"';
  return `<svg class="hub-icon hub-icon-${name}" viewBox="0 0 24 24" stroke-width="${name === 'check' ? 2.5 : 2}" ${meaning}>${ICON_PATHS[name]}</svg>`;
}

function shapesOf(svg: string): string {
  return svg.slice(svg.indexOf('<', svg.indexOf('<svg') + 1), svg.lastIndexOf('</svg>')).trim();
}
