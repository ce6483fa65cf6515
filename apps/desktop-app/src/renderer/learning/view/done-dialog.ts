import type { Locale } from '../../page-i18n';
import { renderDoneMoment } from '../hub-view/done-moment';
import { countDone } from '../pack-progress';
import { drawInto } from './draw';
import type { ViewState } from './view-state';

/** Shows what the mission that was just completed has brought, and what comes next. */
export function showDoneMoment(state: ViewState, dialog: HTMLDialogElement, locale: Locale): void {
  const { lastFinished, nextUp, completedMissions, locallyCompleted, covers } = state;
  if (!lastFinished) return;
  const { pack, mission, levelUps } = lastFinished;
  const moment = {
    pack,
    finished: mission,
    done: countDone(pack, completedMissions),
    total: pack.missions.length,
    levelUps,
    thisSitting: pack.missions.filter(({ id }) => locallyCompleted.has(id)),
    next: nextUp?.pack === pack ? nextUp.mission : undefined,
    cover: covers[pack.id],
  };
  const markup = renderDoneMoment(moment, locale);
  if (dialog.open && markup === state.doneHtml) return; // its ring may be growing
  state.doneHtml = markup;
  drawInto(dialog, markup);
  const fillRing = () => {
    for (const arc of dialog.querySelectorAll<SVGElement>('[data-ring-offset]')) {
      arc.setAttribute('stroke-dashoffset', arc.dataset.ringOffset ?? '');
    }
  };
  if (dialog.open) {
    fillRing();
    return;
  }
  // Whoever is writing or playing would press the filled button with their next key.
  const isAtWork = document.activeElement?.matches('textarea, input, iframe');
  dialog.showModal();
  dialog.querySelector<HTMLElement>(isAtWork ? 'h2' : '.primary')?.focus();
  // The ring must have been painted as it was before it can grow.
  requestAnimationFrame(() => requestAnimationFrame(fillRing));
}
