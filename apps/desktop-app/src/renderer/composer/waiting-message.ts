import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { Translate } from '../page';
import { createPart } from '../widgets/dom';

/** The bubble of the one message that waits for the running turn to end. */
export interface WaitingMessage {
  readonly id: string;
  readonly bubble: HTMLElement;
  /** Makes the bubble look like a sent message again. */
  unmark(): void;
}

export interface WaitingMessageOptions {
  id: string;
  bubble: HTMLElement;
  t: Translate;
  onSendNow(): void;
  onWithdraw(): void;
}

export function markBubbleQueued(options: WaitingMessageOptions): WaitingMessage {
  const { id, bubble, t, onSendNow, onWithdraw } = options;
  const button = (key: CatalogueKey, onClick: () => void) => {
    const element = createPart('button', 'text-button', t(key));
    element.type = 'button';
    element.addEventListener('click', onClick);
    return element;
  };
  const actions = createPart('div', 'queued-actions');
  actions.append(
    createPart('span', 'queued-tag', t('queue.waiting')),
    button('queue.sendNow', onSendNow),
    button('queue.withdraw', onWithdraw),
  );
  bubble.classList.add('is-queued');
  bubble.append(actions);
  return {
    id,
    bubble,
    unmark() {
      bubble.classList.remove('is-queued');
      actions.remove();
    },
  };
}
