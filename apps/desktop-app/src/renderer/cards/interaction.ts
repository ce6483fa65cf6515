import type { Needs } from '../page';
import { createButton } from '../widgets/dom';

/** Returns the key of a card. `id` identifies its tool call, request or plan. */
export function interactionKey(conversationId: string, id: string): string {
  return `${conversationId}:${id}`;
}

/**
 * Whether the card belongs to a conversation that isn't open. Such a card is rendered later, with that conversation's
 * history.
 */
export function isOtherConversation(
  page: Needs<'conversation'>,
  { conversationId }: { conversationId: string },
): boolean {
  const open = page.conversation.activeClientId;
  return open !== undefined && open !== conversationId;
}

/** Adds a card at the end of the conversation, and shows the chat if the pane covers it. */
export function presentCard(page: Needs<'announcer' | 'column' | 'pane'>, card: HTMLElement): void {
  const { activeElement } = document;
  if (activeElement === page.el.input && page.el.input.value.trim()) collapseUntilOpened(page, card);
  page.column.placeInColumn(card);
  const isWritingNote = activeElement === page.el.notesTextarea; // showing the chat would interrupt the typing
  if (!isWritingNote) page.pane.uncoverChat();
  if (card.querySelector('.card-opener')?.checkVisibility()) page.announcer.say(page.t('card.open'));
  page.column.scrollToBottom();
}

/** In a low window, an open card hides the message box. A collapsed one lets the student finish typing first. */
function collapseUntilOpened(page: Needs<'column'>, card: HTMLElement): void {
  if (card.classList.contains('is-folded')) return;
  const opener = createButton('text-button card-opener', page.t('card.open'), () => {
    card.classList.remove('is-folded');
    opener.remove();
    card.tabIndex = -1;
    card.focus(); // the focused button was just removed
    page.column.scrollToBottom();
  });
  card.classList.add('is-folded');
  card.prepend(opener);
}
