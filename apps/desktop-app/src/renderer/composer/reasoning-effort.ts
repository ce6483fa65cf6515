import { readStored, writeStored } from '../page-storage';

export type ReasoningEffort = 'low' | 'medium' | 'high';

const REASONING_EFFORT_KEY = 'zolt-reasoning-effort';

/** How thoroughly the agent thinks about the next messages. */
export function readReasoningEffort(): ReasoningEffort {
  const stored = readStored(REASONING_EFFORT_KEY);
  return stored === 'low' || stored === 'high' ? stored : 'medium';
}

export function writeReasoningEffort(effort: ReasoningEffort): void {
  writeStored(REASONING_EFFORT_KEY, effort);
}
