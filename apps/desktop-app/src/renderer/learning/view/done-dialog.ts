import type { Locale } from '../../page-i18n';
import { renderDoneMoment } from '../hub-view/done-moment';
import { countDone } from '../pack-progress';
import { drawInto } from './draw';
import type { ViewState } from './view-state';

/** Opens or updates the dialog after a completed mission: progress, new levels and the next mission. */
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
  if (dialog.open && markup === state.doneHtml) return; // redrawing now would skip the ring's animation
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
  // While the student is typing or playing, don't focus the button: their next key would press it.
  const isAtWork = document.activeElement?.matches('textarea, input, iframe');
  dialog.showModal();
  dialog.querySelector<HTMLElement>(isAtWork ? 'h2' : '.primary')?.focus();
  // The ring must be painted with its old value first. Otherwise, there is no transition.
  requestAnimationFrame(() => requestAnimationFrame(fillRing));
}
