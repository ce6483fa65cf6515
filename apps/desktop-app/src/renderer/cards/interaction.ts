import type { Needs } from '../page';
import { createButton } from '../widgets/dom';

/** Names a card by its conversation and by what it is about. */
export function interactionKey(conversationId: string, id: string): string {
  return `${conversationId}:${id}`;
}

/** Cards of a conversation that is not open come back with its history. */
export function isElsewhere(
  page: Needs<'conversation'>,
  { conversationId }: { conversationId: string },
): boolean {
  const open = page.conversation.activeClientId;
  return open !== undefined && open !== conversationId;
}

/** Puts a card that waits for the student at the end of the conversation, and the pane aside where it covers that. */
export function askInConversation(page: Needs<'announcer' | 'column' | 'pane'>, card: HTMLElement): void {
  const { activeElement } = document;
  if (activeElement === page.el.input && page.el.input.value.trim()) foldUntilOpened(page, card);
  page.column.placeInColumn(card);
  const isWritingNote = activeElement === page.el.notesTextarea; // the next words would be lost
  if (!isWritingNote) page.pane.uncoverChat();
  if (card.querySelector('.card-opener')?.checkVisibility()) page.announcer.say(page.t('card.open'));
  page.column.scrollToBottom();
}

/** Where the card takes the room of the message box, the student finishes the sentence first. */
function foldUntilOpened(page: Needs<'column'>, card: HTMLElement): void {
  if (card.classList.contains('is-folded')) return;
  const opener = createButton('text-button card-opener', page.t('card.open'), () => {
    card.classList.remove('is-folded');
    opener.remove();
    card.tabIndex = -1;
    card.focus(); // the button that had it is gone
    page.column.scrollToBottom();
  });
  card.classList.add('is-folded');
  card.prepend(opener);
}
