import { createSerialChain } from '../../serial-chain';
import type { Panel, PanelAnswer } from './panel';

export type AskPerson = (panel: Panel) => Promise<PanelAnswer>;

/** Shows dialogs and menus to the user one at a time. A dialog may consist of several panels in a row. */
export interface PanelQueue {
  /** Runs a dialog after the previous one. Once the signal has aborted, all panels of the dialog count as dismissed. */
  settle<Result>(steps: (ask: AskPerson) => Promise<Result>, signal?: AbortSignal): Promise<Result>;
}

export interface PanelWindow {
  /** Resolves to `DISMISSED` if nobody can see the panel, or if the window closes. */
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
