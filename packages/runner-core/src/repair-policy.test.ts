import { expect, it } from 'vitest';
import { createDefaultRepairPolicy } from './repair-policy';

it.each([
  { cap: undefined, failuresAllowed: 2 },
  { cap: 0, failuresAllowed: 0 },
])(
  'allows only $failuresAllowed failed commands with cap $cap, even with successes in between',
  ({ cap, failuresAllowed }) => {
    const policy = createDefaultRepairPolicy(cap === undefined ? {} : { cap });
    for (let failure = 0; failure < failuresAllowed; failure++) {
      expect(policy.recordToolOutcome({ toolName: 'terminal_run', failed: true })).toEqual({
        action: 'continue',
      });
      policy.recordToolOutcome({ toolName: 'terminal_run', failed: false });
      policy.recordToolOutcome({ toolName: 'workspace_edit_file', failed: true });
    }
    expect(policy.recordToolOutcome({ toolName: 'terminal_run', failed: true })).toEqual({
      action: 'stop',
      message: `Stopping after ${failuresAllowed} failed terminal_run attempts (repair cap = ${failuresAllowed}).`,
    });
  },
);
