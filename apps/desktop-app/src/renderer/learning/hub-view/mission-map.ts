import type { PackUnit, ProjectPack } from '@zolt/agent-protocol/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/mission-spec';
import type { CapabilityProgress } from '@zolt/agent-runtime/protocol/learning';
import type { Locale } from '../../page-i18n';
import { icon } from '../hub-covers';
import {
  CAPABILITY_LABELS,
  escapeHtml,
  label,
  levelOf,
  projectGate,
  unlockRequirementRows,
  unlockRuleOf,
} from '../learning-shared';
import { spaceTitle } from '../lobby';
import { catalogue, missionSummary, packUnits } from '../pack-catalogue';
import { countOf, HUB_COPY, plural } from './copy';
import { coverBlock } from './cover-block';
import { bubbleText } from './hero';
import { countDone, holdsMission, nextMission } from './hero-pick';
import type { HubState } from './hub-state';
import { formatLastPracticed } from './last-practiced';
import { bubble, node, packAttrs, primary, renderSkillRow, secondary } from './pieces';
import { startButton } from './start-button';

/** The second floor: all missions of one pack, and the one to do now. */
export function renderMissionMap(pack: ProjectPack, state: HubState): string {
  const { completed, active } = state;
  const isActiveHere = active !== undefined && holdsMission(pack, active);
  const current = isActiveHere ? active : nextMission(pack, completed);
  const units = packUnits(pack).map((unit) => renderUnit(unit, pack, current, state));
  return `<div class="map">
    <h1 class="map-back"><button class="text-button link-button" type="button" data-learning-action="to-lobby">${icon('arrow-left')}${spaceTitle(pack.space)}</button></h1>
    ${mapHead(pack, state)}
    ${units.join('')}
  </div>`;
}

function mapHead(pack: ProjectPack, state: HubState): string {
  const { completed, covers, folderPackId, locale, states, now = new Date() } = state;
  const total = pack.missions.length;
  const done = countDone(pack, completed);
  const date = formatLastPracticed(states, locale, now);
  const meta = [
    { ko: `${done}/${total} 미션`, en: `${done}/${total} missions` }[locale],
    ...(date ? [{ ko: `지난번 ${date}`, en: `last ${date}` }[locale]] : []),
  ];
  return `<header class="map-head">
    ${coverBlock(pack, covers, locale, 'thumb', total > 0 && done === total)}
    <div class="map-title">
      <h2 tabindex="-1" data-hub-focus>${escapeHtml(pack.title[locale])}</h2>
      <p class="map-meta">${meta.join(' · ')}</p>
      ${gateNote(pack, state)}
      ${folderPackId === pack.id ? secondary('show-game', HUB_COPY.openGame[locale], 'play') : ''}
    </div>
    ${skillRows(pack, states, locale)}
  </header>`;
}

function gateNote(pack: ProjectPack, { facts, locale }: HubState): string {
  if (projectGate(pack, facts).gate !== 'challenge') return '';
  const display = unlockRuleOf(pack)?.display ?? [];
  const open = display.filter(({ capabilityId, min }) => levelOf(capabilityId, facts) < min).length;
  const ko = `아직 채우지 않은 조건이 ${open > 0 ? `${open}개 ` : ''}있어요. 지금 도전해도 되고, 그만큼 도움을 더 받으며 시작해요.`;
  const unmet =
    open > 0 ? `${open} condition${plural(open)} ${open === 1 ? "isn't" : "aren't"}` : "A condition isn't";
  const en = `${unmet} met yet. You can still take it on — you'll just get more help.`;
  return `<p class="map-gate">${{ ko, en }[locale]}</p>${unlockRequirementRows(display, facts, locale)}`;
}

/** The two capabilities that the pack trains most. */
function skillRows(pack: ProjectPack, states: readonly CapabilityProgress[], locale: Locale): string {
  const weights = new Map<string, number>();
  for (const { capabilityId, weight } of pack.missions.flatMap(({ targets }) => targets)) {
    weights.set(capabilityId, (weights.get(capabilityId) ?? 0) + (weight === 'primary' ? 2 : 1));
  }
  const heaviest = [...weights].sort(([, a], [, b]) => b - a).slice(0, 2);
  if (heaviest.length === 0) return '';
  const rows = heaviest.map(([id]) => {
    const state = states.find(({ capabilityId }) => capabilityId === id);
    return renderSkillRow(label(CAPABILITY_LABELS, id, locale), state, state ? '' : HUB_COPY.notYet[locale]);
  });
  return `<section class="map-skills"><h3>${HUB_COPY.skills[locale]}</h3>
    <ul class="plain-list">${rows.join('')}</ul></section>`;
}

function renderUnit(
  unit: PackUnit,
  pack: ProjectPack,
  current: MissionSpec | undefined,
  state: HubState,
): string {
  const { completed, locale } = state;
  const missions = unit.missionIds.flatMap((id) => pack.missions.find((mission) => mission.id === id) ?? []);
  if (missions.length === 0) return '';
  const done = missions.filter(({ id }) => completed.has(id)).length;
  const isDone = done === missions.length;
  const isCurrent = missions.some(({ id }) => id === current?.id);
  const title = escapeHtml(unit.title[locale]);
  const rows = missions.map((mission) => {
    if (mission.id === current?.id) return nowCard(pack, mission, state);
    if (completed.has(mission.id)) return doneRow(pack, mission, locale);
    return futureRow(mission, locale, mission === missions.at(-1) && mission === pack.missions.at(-1));
  });
  const steps = `<ol class="steps plain-list">${rows.join('')}</ol>`;

  if (title && isDone && !isCurrent) {
    const see = HUB_COPY.seeFinished[locale].replace('{n}', String(done)).replace('{s}', plural(done));
    return `<details class="unit-done">
      <summary class="unit-head">${icon('chevron-right')}<span class="unit-title">${title}</span>
        <span class="unit-count" data-complete>${done}/${missions.length}${icon('check')} · ${see}</span></summary>
      ${steps}
    </details>`;
  }
  const lessons = missions.filter(({ id }) => catalogue.MISSION_LESSONS[id]).length;
  const count = `${done}/${missions.length}${lessons > 0 ? ` · ${countOf.lessons(lessons, locale)}` : ''}`;
  const heading = `<header class="unit-head"><h3 class="unit-title">${title}</h3><span class="unit-count">${count}</span></header>
    ${isCurrent ? `<p class="unit-pace">${HUB_COPY.pace[locale]}</p>` : ''}`;
  return `<section class="unit" data-state="${isCurrent ? 'current' : isDone ? 'done' : 'ahead'}">
    ${title ? heading : ''}${steps}
  </section>`;
}

/** The mission to do now stands apart from the rows. */
function nowCard(pack: ProjectPack, mission: MissionSpec, state: HubState): string {
  const { active, completed, facts, locale } = state;
  const isRunning = mission.id === active?.id;
  const isBegun = countDone(pack, completed) > 0;
  const status = isRunning ? 'active' : isBegun ? 'progress' : 'fresh';
  const button = isRunning
    ? primary('resume-mission', HUB_COPY.resume[locale])
    : startButton(pack, mission, facts, locale, isBegun);
  const hasLesson = catalogue.MISSION_LESSONS[mission.id] !== undefined;
  const lesson = isRunning && hasLesson ? secondary('open-lesson', HUB_COPY.lessonOpen[locale], 'book') : '';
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
    ${hasArtifact ? `<button class="step-title" type="button" data-learning-action="view-artifact"${attributes}>${title}</button>` : `<span class="step-title">${title}</span>`}
    <button class="text-button" type="button" data-learning-action="start-project-mission"${attributes} data-replay="1">${HUB_COPY.again[locale]}</button>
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
  if (catalogue.MISSION_LESSONS[id] === undefined) return '';
  return `<span class="lesson-badge">${icon('book')}${HUB_COPY.lessonHas[locale]}</span>`;
}
