import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import { icon } from '../hub-icons';
import {
  CAPABILITY_LABELS,
  label,
  levelOf,
  projectGate,
  unlockRequirementRows,
  unlockRuleOf,
} from '../learning-shared';
import { packUnits } from '../pack-catalogue';
import { countDone, findMission, nextMission } from '../pack-progress';
import { spaceTitle } from '../spaces';
import { HUB_COPY, plural } from './copy';
import { coverBlock } from './cover-block';
import type { HubState } from './hub-state';
import { formatLastPracticed } from './last-practiced';
import { renderUnit } from './map-unit';
import { renderSkillRow, secondary } from './pieces';

/** Renders the map of a pack: all its missions, with the current one highlighted. */
export function renderMissionMap(pack: ProjectPack, state: HubState): string {
  const { completed, active } = state;
  const current = findMission(pack, active?.id) ?? nextMission(pack, completed);
  const units = packUnits(pack).map((unit) => renderUnit(unit, pack, current, state));
  return `<div class="map">
    <h1 class="map-back"><button class="text-button link-button" type="button" data-learning-action="to-lobby">${icon('arrow-left')}${spaceTitle(pack.space)}</button></h1>
    ${mapHead(pack, state)}
    ${units.join('')}
  </div>`;
}

function mapHead(pack: ProjectPack, state: HubState): string {
  const { completed, isProgressUnknown, covers, folderPackId, locale, states, now = new Date() } = state;
  const total = pack.missions.length;
  const done = countDone(pack, completed);
  const date = done > 0 && formatLastPracticed(states, locale, now);
  const count = { ko: `${done}/${total} 미션`, en: `${done}/${total} missions` };
  const meta = [
    (isProgressUnknown ? HUB_COPY.progressUnknown : count)[locale],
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
    ${skillRows(pack, state)}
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

/** Renders the two capabilities that the pack trains most. */
function skillRows(pack: ProjectPack, { states, isProgressUnknown, locale }: HubState): string {
  const weights = new Map<string, number>();
  for (const { capabilityId, weight } of pack.missions.flatMap(({ targets }) => targets)) {
    weights.set(capabilityId, (weights.get(capabilityId) ?? 0) + (weight === 'primary' ? 2 : 1));
  }
  const heaviest = [...weights].sort(([, a], [, b]) => b - a).slice(0, 2);
  if (heaviest.length === 0) return '';
  const rows = heaviest.map(([id]) => {
    const state = states.find(({ capabilityId }) => capabilityId === id);
    return renderSkillRow(
      label(CAPABILITY_LABELS, id, locale),
      state,
      state || isProgressUnknown ? '' : HUB_COPY.notYet[locale],
    );
  });
  return `<section class="map-skills"><h3>${HUB_COPY.skills[locale]}</h3>
    <ul class="plain-list">${rows.join('')}</ul></section>`;
}
