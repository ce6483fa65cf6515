export interface RepairPolicy {
  /** Told of every tool outcome of a turn; answers whether the turn may go on. */
  recordToolOutcome(outcome: { toolName: string; failed: boolean }): RepairAdvice;
}

export type RepairAdvice = { action: 'continue' } | { action: 'stop'; message: string };

export const DEFAULT_REPAIR_CAP = 2;
export const TERMINAL_RUN = 'terminal_run';

const STOP_MESSAGE = /^Stopping after \d+ failed terminal_run attempts \(repair cap = \d+\)\.$/;

/** Whether an answer is only what the policy wrote there when it stopped the turn. */
export function isRepairStop(text: string): boolean {
  return STOP_MESSAGE.test(text);
}

/** Stops a turn that keeps failing at running commands. Successes in between don't reset the count. */
export function createDefaultRepairPolicy({ cap = DEFAULT_REPAIR_CAP }: { cap?: number } = {}): RepairPolicy {
  let failures = 0;
  return {
    recordToolOutcome({ toolName, failed }) {
      if (toolName !== TERMINAL_RUN || !failed) return { action: 'continue' };
      failures += 1;
      if (failures <= cap) return { action: 'continue' };
      // The failure that breaks the cap is not an attempt at repair, so the message leaves it out.
      const attempts = failures - 1;
      return {
        action: 'stop',
        message: `Stopping after ${attempts} failed ${TERMINAL_RUN} attempts (repair cap = ${cap}).`,
      };
    },
  };
}
