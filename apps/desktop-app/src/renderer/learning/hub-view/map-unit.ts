import type { PackUnit, ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { Locale } from '../../page-i18n';
import { icon } from '../hub-icons';
import { catalogue, missionSummary } from '../pack-catalogue';
import { startsInNewFolder } from '../pack-progress';
import { countOf, HUB_COPY, plural } from './copy';
import { bubbleText } from './hero';
import type { HubState } from './hub-state';
import { bubble, node, packAttrs, primary, secondary } from './pieces';
import { startButton } from './start-button';

/** Renders one unit of the mission map. Collapses a finished unit that has a title and lacks the current mission. */
export function renderUnit(
  unit: PackUnit,
  pack: ProjectPack,
  current: MissionSpec | undefined,
  state: HubState,
): string {
  const { completed, isProgressUnknown, locale } = state;
  const missions = unit.missionIds.flatMap((id) => pack.missions.find((mission) => mission.id === id) ?? []);
  if (missions.length === 0) return '';
  const done = missions.filter(({ id }) => completed.has(id)).length;
  const isDone = done === missions.length;
  const isCurrent = missions.some(({ id }) => id === current?.id);
  const title = escapeHtml(unit.title[locale]);
  const rows = missions.map((mission) => {
    if (mission.id === current?.id) return currentRow(pack, mission, state);
    if (completed.has(mission.id)) return doneRow(pack, mission, locale);
    return futureRow(mission, locale, mission === missions.at(-1) && mission === pack.missions.at(-1));
  });
  const steps = `<ol class="steps plain-list">${rows.join('')}</ol>`;
  if (title && isDone && !isCurrent) return foldedUnit(title, done, steps, locale);

  const lessons = missions.filter(({ id }) => hasLesson(id)).length;
  const count = [
    isProgressUnknown ? countOf.missions(missions.length, locale) : `${done}/${missions.length}`,
    ...(lessons > 0 ? [countOf.lessons(lessons, locale)] : []),
  ].join(' · ');
  const heading = `<header class="unit-head">
      <h3 class="unit-title">${title}</h3><span class="unit-count">${count}</span>
    </header>
    ${isCurrent ? `<p class="unit-pace">${HUB_COPY.pace[locale]}</p>` : ''}`;
  return `<section class="unit" data-state="${isCurrent ? 'current' : isDone ? 'done' : 'ahead'}">
    ${title ? heading : ''}${steps}
  </section>`;
}

function foldedUnit(title: string, done: number, steps: string, locale: Locale): string {
  const see = HUB_COPY.seeFinished[locale].replace('{n}', String(done)).replace('{s}', plural(done));
  return `<details class="unit-done">
    <summary class="unit-head">
      ${icon('chevron-right')}<span class="unit-title">${title}</span>
      <span class="unit-count">${done}/${done}${icon('check')} · ${see}</span>
    </summary>
    ${steps}
  </details>`;
}

function currentRow(pack: ProjectPack, mission: MissionSpec, state: HubState): string {
  const { active, facts, locale } = state;
  const isRunning = mission.id === active?.id;
  const isBegun = !startsInNewFolder(pack, state);
  const status = isRunning ? 'active' : isBegun ? 'progress' : 'fresh';
  const button = isRunning
    ? primary('resume-mission', HUB_COPY.resume[locale])
    : startButton(pack, mission, facts, locale, isBegun);
  const lesson = hasLesson(mission.id) ? secondary('open-lesson', HUB_COPY.lessonOpen[locale], 'book') : '';
  return `<li class="step is-now">
    ${node('now', 'large', bubble(bubbleText(status, locale)))}
    <div class="step-card">
      <h4>${escapeHtml(mission.title[locale])}</h4>
      <p>${escapeHtml(missionSummary(mission, locale))}</p>
      <div class="step-buttons">${button}${isRunning ? lesson : lessonBadge(mission, locale)}</div>
    </div>
  </li>`;
}

function doneRow(pack: ProjectPack, mission: MissionSpec, locale: Locale): string {
  const title = escapeHtml(mission.title[locale]);
  const attributes = packAttrs(pack, mission);
  const hasArtifact = catalogue.MISSION_ARTIFACTS[mission.id] !== undefined;
  return `<li class="step is-done">
    ${node('done', 'medium', icon('check', HUB_COPY.doneChip[locale]))}
    ${hasArtifact ? `<button class="step-title labelled" type="button" data-learning-action="view-artifact"${attributes}>${title}</button>` : `<span class="step-title">${title}</span>`}
    <button class="text-button labelled" type="button" data-learning-action="start-project-mission"${attributes} data-replay="1">${HUB_COPY.again[locale]}</button>
  </li>`;
}

function futureRow(mission: MissionSpec, locale: Locale, isLast: boolean): string {
  return `<li class="step">
    ${node('future', 'medium', isLast ? icon('trophy') : '')}
    <span class="step-title">${escapeHtml(mission.title[locale])}</span>
    ${lessonBadge(mission, locale)}
  </li>`;
}

function lessonBadge({ id }: MissionSpec, locale: Locale): string {
  if (!hasLesson(id)) return '';
  return `<span class="lesson-badge">${icon('book')}${HUB_COPY.lessonHas[locale]}</span>`;
}

const hasLesson = (missionId: string) => catalogue.MISSION_LESSONS[missionId] !== undefined;
