import type { Needs, PageModule } from '../page';
import { createActivityLine } from './activity-line';

/** Shows what the running turn is doing, above the composer and in the work group. */
export interface Activity {
  showTurnStatus(): void;
  hideTurnStatus(): void;
  setTurnStatusLabel(label: string): void;
  /** Call this when an approval card has appeared or was closed. A sub-agent's card causes no turn event. */
  refreshTurnStatus(): void;
  /** How long the turn has been running, such as "1m 15s". */
  readonly elapsedText: string;
  readonly statusLabel: string;
  /** Shows or hides the Details button, which expands the work group. */
  setRevealable(on: boolean): void;
}

export function createActivity(page: Needs<'approvals' | 'queue' | 'tools'>): PageModule<Activity> {
  const { el } = page;
  let step = '';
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

  function refreshTurnStatus(): void {
    const label = page.approvals.isAwaited ? page.t('tool.awaitingApproval') : step;
    line.setLabel(label);
    page.tools.activeWorkGroup?.setLiveLabel(label);
  }

  return {
    verbs: {
      showTurnStatus: line.show,
      hideTurnStatus: line.hide,
      setTurnStatusLabel(label) {
        step = label;
        refreshTurnStatus();
      },
      refreshTurnStatus,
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
      // After a reload, a running turn already has a work group.
      line.setRevealable(page.tools.activeWorkGroup !== undefined);
    },
    turnEnded: line.hide,
    columnCleared: line.hide,
  };
}
