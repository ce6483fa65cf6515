export interface RepairPolicy {
  /** Records the outcome of a tool call, and returns whether the turn may go on. */
  recordToolOutcome(outcome: { toolName: string; failed: boolean }): RepairAdvice;
}

export type RepairAdvice = { action: 'continue' } | { action: 'stop'; message: string };

export const DEFAULT_REPAIR_CAP = 2;
export const TERMINAL_RUN = 'terminal_run';

const STOP_MESSAGE = /^Stopping after \d+ failed terminal_run attempts \(repair cap = \d+\)\.$/;

/** Whether a text is the message that the policy writes when it stops a turn. */
export function isRepairStop(text: string): boolean {
  return STOP_MESSAGE.test(text);
}

/** Stops a turn after too many failed commands, even if others succeed in between. */
export function createDefaultRepairPolicy({ cap = DEFAULT_REPAIR_CAP }: { cap?: number } = {}): RepairPolicy {
  let failures = 0;
  return {
    recordToolOutcome({ toolName, failed }) {
      if (toolName !== TERMINAL_RUN || !failed) return { action: 'continue' };
      failures += 1;
      if (failures <= cap) return { action: 'continue' };
      // The last failure exceeded the cap and does not count as an attempt.
      const attempts = failures - 1;
      return {
        action: 'stop',
        message: `Stopping after ${attempts} failed ${TERMINAL_RUN} attempts (repair cap = ${cap}).`,
      };
    },
  };
}
