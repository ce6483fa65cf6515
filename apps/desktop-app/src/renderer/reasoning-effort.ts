export type ReasoningEffort = 'low' | 'medium' | 'high';

const REASONING_EFFORT_KEY = 'zolt-reasoning-effort';

/** How thoroughly the agent thinks about the next messages. */
export function readReasoningEffort(): ReasoningEffort {
  try {
    const stored = localStorage.getItem(REASONING_EFFORT_KEY);
    return stored === 'low' || stored === 'high' ? stored : 'medium';
  } catch {
    return 'medium'; // the browser refuses its storage
  }
}
