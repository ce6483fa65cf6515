import { createSerialChain } from '../../serial-chain';
import type { Panel, PanelAnswer } from './panel';

export type AskPerson = (panel: Panel) => Promise<PanelAnswer>;

/** Lets one thing at a time be settled with the person, in as many steps as it takes. */
export interface PanelQueue {
  settle<Result>(steps: (ask: AskPerson) => Promise<Result>): Promise<Result>;
}

/** The window that shows the panels. */
export interface PanelWindow {
  /** Answers as dismissed when nobody can see the panel, or the window closes. */
  showPanel(panel: Panel): Promise<PanelAnswer>;
  removePanel(): void;
}

export const DISMISSED: PanelAnswer = { button: '', fields: {} };

export function createPanelQueue(currentWindow: () => PanelWindow | undefined): PanelQueue {
  const chain = createSerialChain();
  return {
    settle: (steps) =>
      chain.run(async () => {
        const window = currentWindow();
        try {
          return await steps(async (panel) => (await window?.showPanel(panel)) ?? DISMISSED);
        } finally {
          window?.removePanel();
        }
      }),
  };
}
