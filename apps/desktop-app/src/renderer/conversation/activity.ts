import type { Needs, PageModule } from '../page';
import { createActivityLine } from './activity-line';

/** What the running turn is doing, told above the composer and in the work group alike. */
export interface Activity {
  showTurnStatus(): void;
  hideTurnStatus(): void;
  setTurnStatusLabel(label: string): void;
  /** The running clock, and the words beside it. */
  readonly elapsedText: string;
  readonly statusLabel: string;
  /** Shows the Details button while there is a group to open. */
  setRevealable(on: boolean): void;
}

export function createActivity(page: Needs<'queue' | 'tools'>): PageModule<Activity> {
  const { el } = page;
  const line = createActivityLine({
    root: el.turnStatus,
    text: el.turnStatusText,
    elapsed: el.turnStatusElapsed,
    details: el.turnStatusDetails,
    stop: el.turnStatusStop,
    t: page.t,
    onStop: () => page.queue.stopTurn(),
    onReveal() {
      const group = page.tools.activeWorkGroup;
      group?.reveal();
      group?.element.scrollIntoView({ block: 'nearest' });
    },
    onTick: () => page.tools.activeWorkGroup?.refresh(),
  });

  return {
    verbs: {
      showTurnStatus: line.show,
      hideTurnStatus: line.hide,
      setTurnStatusLabel(label) {
        line.setLabel(label);
        page.tools.activeWorkGroup?.setLiveLabel(label);
      },
      get elapsedText() {
        return line.elapsedText;
      },
      get statusLabel() {
        return line.label;
      },
      setRevealable: line.setRevealable,
    },
    turnStarted() {
      line.show();
      line.setRevealable(page.tools.activeWorkGroup !== undefined); // the one that a loaded page found at work
    },
    turnEnded: line.hide,
    columnCleared: line.hide,
  };
}
