import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { Locale } from '../../page-i18n';
import { icon } from '../hub-icons';
import { requirementRow } from '../learning-shared';
import type { SpaceStatus } from '../spaces';
import { HUB_COPY } from './copy';
import { cardButton } from './pieces';

/** Renders the spaces that have no content yet, with the conditions that unlock them. */
export function renderSpacesSheet(statuses: readonly SpaceStatus[], locale: Locale): string {
  const cards = statuses
    .filter(({ def }) => !def.hasContent)
    .map((status) => renderSpaceCard(status, locale));
  return `<p class="dialog-note">${HUB_COPY.spacesIntro[locale]}</p>${cards.join('')}`;
}

/** Renders the card of a space. A locked card stays clickable: a click says that the space is still being built. */
export function renderSpaceCard({ def, gate, ready, requirements }: SpaceStatus, locale: Locale): string {
  const { id, name, verb, blurb } = def;
  const state = gate === 'locked' ? 'locked' : ready ? 'ready' : 'open';
  const stateMarkup = {
    locked: icon('lock', { ko: '잠김', en: 'Locked' }[locale]),
    ready: { ko: '준비 중', en: 'Coming soon' }[locale],
    open: { ko: '열림', en: 'OPEN' }[locale],
  }[state];
  const rows = requirements.map(({ label, have, need, met }) =>
    requirementRow(met, `${escapeHtml(label)} · ${have}/${need}`),
  );
  const waitsFor = gate === 'locked' ? `<ul class="requirements plain-list">${rows.join('')}</ul>` : '';
  return `<article class="card space-card" data-state="${state}">
    <h3>${cardButton('enter-space', name, ` data-space-id="${id}"`)}</h3>
    <span class="space-verb">${verb[locale]}</span>
    <span class="space-state">${stateMarkup}</span>
    <p>${blurb[locale]}</p>
    ${waitsFor}
  </article>`;
}
