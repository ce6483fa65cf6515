import type { Page } from '../page';

/** Names a card by its conversation and by what it is about. */
export function interactionKey(conversationId: string, id: string): string {
  return `${conversationId}:${id}`;
}

/** Cards of a conversation that is not open come back with its history. */
export function isElsewhere(page: Page, { conversationId }: { conversationId: string }): boolean {
  const open = page.conversation.activeClientId;
  return open !== undefined && open !== conversationId;
}

/** Puts a card that waits for the student at the end of the conversation, and the pane aside where it covers that. */
export function askInConversation(page: Page, card: HTMLElement): void {
  page.column.placeInColumn(card);
  const isCovered = page.pane.isOpen && page.pane.isSinglePaneWidth();
  const isWritingNote = document.activeElement === page.el.notesTextarea; // the next words would be lost
  if (isCovered && !isWritingNote) page.pane.setPreviewPaneOpen(false);
  page.column.scrollToBottom();
}
