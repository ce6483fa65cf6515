import { createSerialChain } from '../../serial-chain';
import type { Panel, PanelAnswer } from './panel';

export type AskPerson = (panel: Panel) => Promise<PanelAnswer>;

/** Lets one thing at a time be settled with the person, in as many steps as it takes. */
export interface PanelQueue {
  /** Once the signal has ended, all that is asked counts as dismissed. */
  settle<Result>(steps: (ask: AskPerson) => Promise<Result>, signal?: AbortSignal): Promise<Result>;
}

/** The window that shows the panels. */
export interface PanelWindow {
  /** Answers as dismissed when nobody can see the panel, or the window closes. */
  showPanel(panel: Panel, signal?: AbortSignal): Promise<PanelAnswer>;
  removePanel(): void;
}

export const DISMISSED: PanelAnswer = { button: '', fields: {} };

export function createPanelQueue(currentWindow: () => PanelWindow | undefined): PanelQueue {
  const chain = createSerialChain();
  return {
    settle: (steps, signal) =>
      chain.run(async () => {
        const window = currentWindow();
        const remove = () => window?.removePanel();
        signal?.addEventListener('abort', remove);
        try {
          return await steps(async (panel) => (await window?.showPanel(panel, signal)) ?? DISMISSED);
        } finally {
          signal?.removeEventListener('abort', remove);
          remove();
        }
      }),
  };
}
