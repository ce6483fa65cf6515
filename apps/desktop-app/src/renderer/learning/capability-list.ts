import { CAPABILITY_IDS, capabilitySpineOf } from '@zolt/agent-protocol/course/capabilities';
import type { CapabilityProgress } from '@zolt/agent-runtime/protocol/learning';
import type { Locale } from '../page-i18n';
import { HUB_COPY } from './hub-view/copy';
import { renderSkillRow } from './hub-view/pieces';
import { CAPABILITY_LABELS, label, RELIABILITY_LABELS, SPINE_LABELS } from './learning-shared';

const NOTHING_YET = {
  ko: '미션을 끝내면 그동안 한 일을 검사해서 레벨이 올라요.',
  en: 'Finish a mission and we check what you did, so these level up.',
};

const GROWN = { ko: '지금까지 키운 스킬', en: "Skills you've built so far" };

/**
 * Renders all capabilities of the course with the student's levels. Capabilities with progress also get a section at
 * the top.
 */
export function renderCapabilityList(
  states: readonly CapabilityProgress[],
  locale: Locale,
  isProgressUnknown = false,
): string {
  const why = isProgressUnknown ? HUB_COPY.progressUnknown : NOTHING_YET;
  const hint = states.length === 0 ? `<p class="dialog-note">${why[locale]}</p>` : '';
  const stateOf = (id: string) => states.find(({ capabilityId }) => capabilityId === id);
  const renderSection = (title: string, ids: readonly string[]) => {
    const rows = ids.map((id) => renderRow(id, stateOf(id), locale));
    return `<section><h3 class="group-title">${title}</h3><ul class="plain-list">${rows.join('')}</ul></section>`;
  };
  const grown = CAPABILITY_IDS.filter((id) => hasGrown(stateOf(id)));
  const sections = Object.keys(SPINE_LABELS).map((spine) =>
    renderSection(
      label(SPINE_LABELS, spine, locale),
      CAPABILITY_IDS.filter((id) => capabilitySpineOf(id) === spine),
    ),
  );
  return [hint, grown.length > 0 ? renderSection(GROWN[locale], grown) : '', ...sections].join('');
}

const hasGrown = (state: CapabilityProgress | undefined) =>
  state !== undefined && (state.level > 0 || state.xp > 0);

function renderRow(id: string, state: CapabilityProgress | undefined, locale: Locale): string {
  const name = label(CAPABILITY_LABELS, id, locale);
  const reliability = state?.reliability ? ` · ${label(RELIABILITY_LABELS, state.reliability, locale)}` : '';
  return renderSkillRow(`${name}${reliability}`, state);
}
