import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { WorldCovers } from '@zolt/agent-runtime/protocol/learning';
import type { Locale } from '../../page-i18n';
import { coverSvg } from '../hub-covers';
import { icon } from '../hub-icons';

type CoverSize = 'hero' | 'thumb';

/** Renders the pack's cover: a picture of the student's own work or, if there is none yet, the default picture. */
export function coverBlock(
  pack: ProjectPack,
  covers: WorldCovers | undefined,
  locale: Locale,
  size: CoverSize,
  complete = false,
): string {
  const own = covers && Object.hasOwn(covers, pack.id) ? covers[pack.id] : undefined;
  const picture = own ? ownWork(own, locale) : coverSvg(pack.id);
  const badge = complete ? `<span class="cover-badge" aria-hidden="true">${icon('ribbon')}</span>` : '';
  return coverFrame(size, picture + badge);
}

export function coverFrame(size: CoverSize, markup: string): string {
  return `<div class="cover" data-size="${size}">${markup}</div>`;
}

export function ownWork(address: string, locale: Locale): string {
  const label = { ko: '내 결과물', en: 'My work' }[locale];
  return `<img src="${escapeHtml(address)}" alt="" /><span class="cover-label">${label}</span>`;
}
