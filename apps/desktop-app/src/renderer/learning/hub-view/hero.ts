import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { Locale } from '../../page-i18n';
import { COVER_EMPTY } from '../hub-covers';
import { missionSummary } from '../pack-catalogue';
import { countOf, HUB_COPY } from './copy';
import { coverBlock, coverFrame } from './cover-block';
import type { HeroPick } from './hero-pick';
import type { HubState } from './hub-state';
import { bubble, chip, link, node, packAttrs, primary, renderRing, renderStopConfirm } from './pieces';
import { startButton } from './start-button';

/** Renders the hub's largest card: the project to work on now and its next step. */
export function renderHero(pick: HeroPick, state: HubState): string {
  const { pack, status, done } = pick;
  const { covers, isProgressUnknown, locale } = state;
  const total = pack.missions.length;
  const isComplete = status === 'complete';
  return heroCard(status, {
    cover: coverBlock(pack, covers, locale, 'hero', isComplete),
    title: pack.title[locale],
    beside: heroChip(pick, state) + (isProgressUnknown ? '' : renderRing(done, total, isComplete)),
    lines: heroLines(pick, state),
    buttons: heroButtons(pick, state),
    path: heroPath(pick, state),
  });
}

/** Renders the hub's largest card for a running mission that belongs to no pack of this space. */
export function renderPracticeHero({ title }: MissionSpec, locale: Locale, stopConfirm: boolean): string {
  return heroCard('active', {
    cover: coverFrame('hero', COVER_EMPTY),
    title: title[locale],
    beside: chip(HUB_COPY.inProgressChip[locale], 'accent'),
    lines: note(HUB_COPY.activeNote[locale]),
    buttons: runningButtons(locale, stopConfirm),
    path: '',
  });
}

interface HeroParts {
  cover: string;
  title: string;
  beside: string;
  lines: string;
  buttons: string;
  path: string;
}

function heroCard(
  status: HeroPick['status'],
  { cover, title, beside, lines, buttons, path }: HeroParts,
): string {
  return `<section class="hero" data-status="${status}">
    ${cover}
    <div class="hero-text">
      <div class="hero-title"><h2 tabindex="-1" data-hub-focus>${escapeHtml(title)}</h2>${beside}</div>
      <div class="hero-lines">${lines}</div>
      <div class="hero-buttons">${buttons}</div>
    </div>
    ${path}
  </section>`;
}

function heroChip({ pack, status }: HeroPick, { folderPackId, locale }: HubState): string {
  if (status === 'complete') return chip(HUB_COPY.doneChip[locale], 'done');
  if (status === 'active') return chip(HUB_COPY.inProgressChip[locale], 'accent');
  const isHere = folderPackId === pack.id && status === 'progress';
  return isHere ? chip(HUB_COPY.hereChip[locale], 'accent') : '';
}

function heroLines({ pack, status, next }: HeroPick, state: HubState): string {
  const { completed, folderPackId, isFolderGone, locale } = state;
  if (!next) {
    const total = pack.missions.length;
    const kept =
      folderPackId === pack.id
        ? {
            ko: '만든 것은 이 폴더에 그대로 있어요. 계속 다듬어도 돼요.',
            en: 'Your work stays in this folder. Keep polishing if you like.',
          }
        : {
            ko: '만든 것은 그 프로젝트 폴더에 그대로 있어요.',
            en: 'Your work is still in its project folder.',
          };
    return (
      lead({ ko: `${total}개 미션을 모두 끝냈어요.`, en: `All ${total} missions done.` }[locale]) +
      note(kept[locale])
    );
  }
  if (status === 'active') {
    return lead(next.title[locale]) + note(HUB_COPY[isFolderGone ? 'folderGone' : 'activeNote'][locale]);
  }
  const last = pack.missions.findLast(({ id }) => completed.has(id))?.title[locale];
  return [
    last ? note({ ko: `지난번: ${last} 끝냄`, en: `Last done: ${last}` }[locale]) : '',
    lead(`${HUB_COPY.nextMission[locale]} · ${next.title[locale]}`),
    note(missionSummary(next, locale)),
  ].join('');
}

const lead = (text: string) => `<p class="hero-lead">${escapeHtml(text)}</p>`;
const note = (text: string) => (text ? `<p class="hero-note">${escapeHtml(text)}</p>` : '');

function heroButtons({ pack, status, next }: HeroPick, state: HubState): string {
  const { facts, folderPackId, locale, stopConfirm } = state;
  if (status === 'active') return runningButtons(locale, stopConfirm);
  const attributes = packAttrs(pack);
  if (next) {
    const start = startButton(pack, next, facts, locale, status === 'progress');
    return start + link('open-pack-map', HUB_COPY.seeMissions[locale], attributes);
  }
  const lookBack = HUB_COPY.lookBack[locale];
  if (folderPackId !== pack.id) return primary('open-pack-map', lookBack, attributes);
  return (
    primary('show-game', HUB_COPY.openGame[locale], '', 'play') + link('open-pack-map', lookBack, attributes)
  );
}

function runningButtons(locale: Locale, stopConfirm: boolean): string {
  const stop = stopConfirm
    ? renderStopConfirm(locale, 'hub')
    : link('stop-mission', HUB_COPY.stopMission[locale], '', false);
  return primary('resume-mission', HUB_COPY.resume[locale]) + stop;
}

/**
 * Renders a row of dots, one for each mission. Screen readers skip the dots, because the text above tells the progress.
 */
function heroPath(
  { pack, status, next, done }: HeroPick,
  { completed, isProgressUnknown, locale }: HubState,
): string {
  const total = pack.missions.length;
  const nodes = pack.missions.map(({ id }) => {
    const state = id === next?.id ? 'now' : completed.has(id) ? 'done' : 'future';
    return `<li>${state === 'now' ? bubble(bubbleText(status, locale)) : ''}${node(state, 'small')}</li>`;
  });
  const remaining = isProgressUnknown ? '' : countOf.remaining(total - done, locale);
  const counts = {
    complete: '',
    fresh: countOf.missions(total, locale),
    active: remaining,
    progress: remaining,
  };
  return `<div class="path">
    <ol class="path-nodes plain-list" aria-hidden="true">${nodes.join('')}</ol>
    <span class="path-count">${counts[status]}</span>
  </div>`;
}

export function bubbleText(status: HeroPick['status'], locale: Locale): string {
  if (status === 'active') return HUB_COPY.inProgressBubble[locale];
  return (status === 'fresh' ? HUB_COPY.startHere : HUB_COPY.continueHere)[locale];
}
