import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { Locale } from '../../page-i18n';
import { icon } from '../hub-icons';
import { countDone, startsInNewFolder } from '../pack-progress';
import { SPACES, type SpaceDef, spaceTitle } from '../spaces';
import { countOf, HUB_COPY } from './copy';
import { coverBlock } from './cover-block';
import { renderHero, renderPracticeHero } from './hero';
import { type HeroPick, selectHeroPack } from './hero-pick';
import { type HubLines, hubLines, nextStartsInNewFolder } from './hub-lines';
import type { HubState } from './hub-state';
import { cardButton, packAttrs } from './pieces';

/** Renders the lobby's main view: the project to work on now, the other projects and the other spaces. */
export function renderHub(state: HubState): string {
  const { packs, space, active, locale, stopConfirm } = state;
  const pick = selectHeroPack(state);
  const practice = pick?.status === 'active' ? undefined : active;
  const others = practice ? packs : packs.filter((pack) => pack !== pick?.pack);
  const hero = practice
    ? renderPracticeHero(practice, locale, stopConfirm)
    : pick
      ? renderHero(pick, state)
      : '';
  const status = practice ? 'active' : pick?.status;
  const cards = others.map((pack) => renderPackCard(pack, state, status));
  return `<div class="hub">
    ${hubHead(space, hubLines(state, pick, practice), hero === '')}
    ${hero}
    <h2 class="hub-heading">${cardsHeading(pick, others, state)}</h2>
    <div class="pack-cards">${cards.join('')}${freeDoor(locale, active !== undefined)}</div>
    ${builtSpaceDoors(state)}
    ${spacesLine(locale)}
  </div>`;
}

/** Renders the placeholder that shows while the student's progress is loading. */
export function renderHubSkeleton(locale: Locale, space?: SpaceDef['id']): string {
  return `<div class="hub" aria-busy="true">
    ${hubHead(space, { line: HUB_COPY.loading[locale] }, true)}
    <div class="hero" aria-hidden="true"><div class="cover" data-size="hero"></div></div>
    <section class="way-out">
      <h2 class="hub-heading">${HUB_COPY.justFree[locale]}</h2>
      <div class="pack-cards">${freeDoor(locale, false)}</div>
    </section>
  </div>`;
}

function hubHead(space: SpaceDef['id'] | undefined, { line, recap }: HubLines, hasFocus: boolean): string {
  return `<header class="hub-head">
    <div>
      <h1 tabindex="-1"${hasFocus ? ' data-hub-focus' : ''}>${spaceTitle(space)}</h1>
      <p>${escapeHtml(line)}</p>
    </div>
    ${recap ? `<p class="hub-recap">${escapeHtml(recap)}</p>` : ''}
  </header>`;
}

function cardsHeading(pick: HeroPick | undefined, others: readonly ProjectPack[], state: HubState): string {
  const offersNextProject = pick?.status === 'complete' && nextStartsInNewFolder(state);
  const heading = offersNextProject
    ? HUB_COPY.nextGames
    : others.length > 0
      ? HUB_COPY.otherGames
      : HUB_COPY.justFree;
  return heading[state.locale];
}

function renderPackCard(pack: ProjectPack, state: HubState, heroStatus?: HeroPick['status']): string {
  const { completed, isProgressUnknown, covers, locale } = state;
  const total = pack.missions.length;
  const done = countDone(pack, completed);
  const isPlayable = total > 0;
  const title = pack.title[locale];
  return `<article class="card pack-card"${isPlayable ? '' : ' data-state="coming"'}>
    ${coverBlock(pack, covers, locale, 'thumb', isPlayable && done === total)}
    <div class="card-text">
      <div class="pack-title">
        <h3>${isPlayable ? cardButton('open-pack-map', title, packAttrs(pack)) : escapeHtml(title)}</h3>
        ${isPlayable && !isProgressUnknown ? `<span>${done}/${total}</span>` : ''}
      </div>
      <p>${countLine()}</p>
    </div>
  </article>`;

  function countLine(): string {
    if (!isPlayable) return HUB_COPY.comingSoon[locale];
    if (done === total) return HUB_COPY.doneChip[locale];
    if (done > 0) return countOf.remaining(total - done, locale);
    const mentionsNewFolder = heroStatus !== 'fresh' && startsInNewFolder(pack, state);
    return mentionsNewFolder ? HUB_COPY.newFolder[locale] : countOf.missions(total, locale);
  }
}

function freeDoor(locale: Locale, isMissionRunning: boolean): string {
  return `<article class="card free-door">
    <span class="free-door-sign">${icon('plus')}</span>
    <div class="card-text">
      <h3>${cardButton('enter-free', HUB_COPY.freeName[locale])}</h3>
      <p>${(isMissionRunning ? HUB_COPY.freeParked : HUB_COPY.freeBlurb)[locale]}</p>
    </div>
  </article>`;
}

function builtSpaceDoors({ spaces, space = 'academy', locale }: HubState): string {
  const doors = spaces
    .filter(({ def, gate }) => def.hasContent && def.id !== space && gate === 'available')
    .map(
      ({ def: { id, name, verb, blurb } }) => `<article class="card space-door">
        <h3>${cardButton('enter-space', name, ` data-space-id="${id}"`)}</h3>
        <span class="space-verb">${verb[locale]}</span>
        <p>${blurb[locale]}</p>
        ${icon('arrow-right')}
      </article>`,
    );
  return doors.length > 0
    ? `<h2 class="hub-heading">${HUB_COPY.otherSpaces[locale]}</h2>${doors.join('')}`
    : '';
}

function spacesLine(locale: Locale): string {
  const names = SPACES.filter(({ hasContent }) => !hasContent).map(({ name }) => name);
  if (names.length === 0) return '';
  return `<p class="spaces-line">
    ${[HUB_COPY.comingSpaces[locale], ...names].join(' · ')}
    <button class="text-button link-button" type="button" data-learning-action="open-spaces">${HUB_COPY.more[locale]}${icon('chevron-right')}</button>
  </p>`;
}
