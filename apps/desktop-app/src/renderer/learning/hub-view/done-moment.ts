import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { Locale } from '../../page-i18n';
import { CAPABILITY_LABELS, label } from '../learning-shared';
import { HUB_COPY } from './copy';
import { coverFrame, ownWork } from './cover-block';
import type { DoneMoment } from './hub-state';
import { chip, link, primary, renderRing } from './pieces';

/** Renders the dialog after a finished mission: progress, new levels and the next mission. */
export function renderDoneMoment(moment: DoneMoment, locale: Locale): string {
  const { finished, done, total, next, cover } = moment;
  const title = finished.title[locale];
  const isComplete = next === undefined;
  const allDone = isComplete ? { ko: ' · 모두 끝!', en: ' · all done!' }[locale] : '';
  return `<div class="done-moment">
    <h2 id="done-moment-title" tabindex="-1">${escapeHtml({ ko: `${title} 끝!`, en: `${title} — done!` }[locale])}</h2>
    ${cover ? coverFrame('thumb', ownWork(cover, locale)) : ''}
    <div class="done-progress">
      ${renderRing(done, total, isComplete, Math.max(0, done - 1))}
      <span>${{ ko: `${done}/${total} 미션`, en: `${done}/${total} missions` }[locale]}${allDone}</span>
    </div>
    ${sessionSummary(moment, locale)}
    ${verdict(moment, locale)}
    <hr />
    ${isComplete ? farewell(locale) : offer(next.title[locale], locale)}
  </div>`;
}

/** Lists the missions finished in this session. Returns nothing for a single mission, which the title already names. */
function sessionSummary({ pack, thisSitting }: DoneMoment, locale: Locale): string {
  const numbers = thisSitting
    .map(({ id }) => pack.missions.findIndex((mission) => mission.id === id) + 1)
    .filter((number) => number > 0);
  if (numbers.length < 2) return '';
  const words = { ko: '이번에 끝낸 것', en: 'Done this time' }[locale];
  return `<p class="done-note">${[words, ...numbers].join(' · ')}</p>`;
}

function verdict({ levelUps }: DoneMoment, locale: Locale): string {
  if (!levelUps) {
    const words = {
      ko: '검사 없이 넘어갔어요. 다음에 확인해요.',
      en: "Moved on without the checks. We'll look next time.",
    };
    return `<p class="done-note">${words[locale]}</p>`;
  }
  const chips = levelUps.map(({ capabilityId, previousLevel, nextLevel }) => {
    const name = label(CAPABILITY_LABELS, capabilityId, locale);
    return chip(`${name} Lv.${previousLevel} → Lv.${nextLevel}`, 'done');
  });
  return chips.length > 0 ? `<div class="level-ups">${chips.join('')}</div>` : '';
}

function offer(title: string, locale: Locale): string {
  return `<p>${{ ko: '다음 단계로 갈까요?', en: 'On to the next step?' }[locale]}</p>
    ${primary('next-mission', { ko: `다음 미션 시작 · ${title}`, en: `Start next mission · ${title}` }[locale])}
    <div class="done-links">
      ${link('show-game', HUB_COPY.openGame[locale], '', false)}
      ${link('next-mission-later', { ko: '나중에', en: 'Later' }[locale], '', false)}
    </div>`;
}

function farewell(locale: Locale): string {
  const words = {
    ko: '이 프로젝트의 미션을 모두 끝냈어요.',
    en: 'Every mission of this project is done.',
  };
  return `<p>${words[locale]}</p>
    ${primary('show-game', HUB_COPY.openGame[locale], '', 'play')}
    <div class="done-links">${link('next-mission-later', { ko: '닫기', en: 'Close' }[locale], '', false)}</div>`;
}
