import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { CapabilityProgress } from '@zolt/agent-runtime/protocol/learning';
import type { Locale } from '../../page-i18n';
import { icon, type LearningIcon } from '../hub-icons';
import { HUB_COPY } from './copy';

/** Radius of the progress ring in its view box of 44 × 44. */
export const RING_R = 18;
export const RING_C = 2 * Math.PI * RING_R;

/** Renders the filled button for the next step. Each screen has only one such button. */
export function primary(action: string, text: string, attributes = '', iconName?: LearningIcon): string {
  return button('button primary', action, text, attributes, iconName);
}

export function secondary(action: string, text: string, iconName?: LearningIcon, attributes = ''): string {
  return button('button', action, text, attributes, iconName);
}

function button(look: string, action: string, text: string, attributes: string, iconName?: LearningIcon) {
  return `<button class="${look} labelled" type="button" data-learning-action="${action}"${attributes}>
    ${iconName ? icon(iconName) : ''}<span class="button-label">${escapeHtml(text)}</span>
  </button>`;
}

/** Renders a button that looks like a link. The arrow means that the button opens another view. */
export function link(action: string, text: string, attributes = '', hasArrow = true): string {
  const arrow = hasArrow ? icon('arrow-right') : '';
  return `<button class="text-button link-button" type="button" data-learning-action="${action}"${attributes}>${escapeHtml(text)}${arrow}</button>`;
}

/** Renders a button that makes its whole card clickable. */
export function cardButton(action: string, text: string, attributes = ''): string {
  return `<button class="card-button" type="button" data-learning-action="${action}"${attributes}>${escapeHtml(text)}</button>`;
}

export function packAttrs(pack: ProjectPack, mission?: MissionSpec): string {
  const missionId = mission ? ` data-mission-id="${escapeHtml(mission.id)}"` : '';
  return ` data-project-id="${escapeHtml(pack.id)}"${missionId}`;
}

export function chip(text: string, tone: 'accent' | 'done'): string {
  return `<span class="chip" data-tone="${tone}">${escapeHtml(text)}</span>`;
}

/** Renders the dot that represents a mission. */
export function node(
  state: 'done' | 'now' | 'future',
  size: 'small' | 'medium' | 'large',
  content = state === 'done' ? icon('check') : '',
): string {
  return `<span class="node" data-state="${state}" data-size="${size}">${content}</span>`;
}

/** Renders the label above the dot of the current mission. */
export function bubble(text: string): string {
  return `<span class="bubble">${escapeHtml(text)}</span>`;
}

/**
 * Renders the progress ring. The arc first shows `start`, and the caller can then animate it to `done` with
 * `data-ring-offset`.
 */
export function renderRing(done: number, total: number, complete: boolean, start = done): string {
  const target = start === done ? '' : ` data-ring-offset="${ringOffset(done, total)}"`;
  const circle = `cx="22" cy="22" r="${RING_R}"`;
  return `<span class="ring"${complete ? ' data-complete' : ''}>
    <svg viewBox="0 0 44 44" aria-hidden="true">
      <circle class="ring-track" ${circle} />
      <circle class="ring-arc" ${circle} transform="rotate(-90 22 22)" stroke-dasharray="${RING_C.toFixed(2)}"
        stroke-dashoffset="${ringOffset(start, total)}"${target} />
    </svg>
    <span class="ring-count">${done}/${total}</span>
  </span>`;
}

/** Returns the `stroke-dashoffset` of the ring's arc: the length of the part that is not filled yet. */
export function ringOffset(done: number, total: number): string {
  const share = total > 0 ? Math.min(Math.max(done / total, 0), 1) : 0;
  return (RING_C * (1 - share)).toFixed(2);
}

/** Renders a capability with the student's level. `note` explains the level, such as "not yet". */
export function renderSkillRow(name: string, state: CapabilityProgress | undefined, note = ''): string {
  return `<li class="skill-row" data-state="${state ? 'assessed' : 'unassessed'}">
    <span>${escapeHtml(name)}</span>
    <span class="skill-level">${note ? `${escapeHtml(note)} · ` : ''}Lv.${state?.level ?? '—'}</span>
    ${renderLevelBar(state)}
  </li>`;
}

/** Renders how far the student has come from this level towards the next. */
function renderLevelBar(state: CapabilityProgress | undefined): string {
  const { xp, xpToNext } = state ?? { xp: 0, xpToNext: 0 };
  const percent = xp + xpToNext > 0 ? Math.min(Math.round((100 * xp) / (xp + xpToNext)), 100) : 0;
  return `<svg class="level-bar" aria-hidden="true"><rect width="${percent}%" height="100%" /></svg>`;
}

/**
 * Renders the question whether to stop the mission. The document may contain it twice, in the hub and in the now card,
 * so `host` keeps the element ids unique.
 */
export function renderStopConfirm(locale: Locale, host: 'hub' | 'card'): string {
  const textId = `mission-stop-text-${host}`;
  const answer = (look: string, action: string, text: string) =>
    `<button class="button ${look}" type="button" data-learning-action="${action}" aria-describedby="${textId}">${text}</button>`;
  return `<div class="stop-confirm" role="group" aria-label="${HUB_COPY.stopMission[locale]}">
    <p id="${textId}">${HUB_COPY.stopAsk[locale]}</p>
    <div class="stop-answers">
      ${answer('danger', 'abandon-mission', HUB_COPY.stopGo[locale])}
      ${answer('', 'keep-mission', HUB_COPY.stopKeep[locale])}
    </div>
  </div>`;
}
