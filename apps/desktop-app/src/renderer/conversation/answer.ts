import type { Translate } from '../page';
import { createPart } from '../widgets/dom';

/** Creates an empty bubble for text from the agent. */
export function createAnswer(t: Translate): { bubble: HTMLElement; body: HTMLElement } {
  const bubble = createPart('div', 'message assistant');
  bubble.role = 'group';
  bubble.ariaLabel = t('stream.byAgent');
  const body = createPart('div', 'message-body');
  bubble.append(body);
  return { bubble, body };
}
