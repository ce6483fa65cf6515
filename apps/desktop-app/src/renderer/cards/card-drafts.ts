import { isRecord } from '@zolt/agent-protocol/records';
import { openStoredDrafts } from '../page-storage';
import { interactionKey } from './interaction';

/** Stores what the student has entered on unanswered cards. */
export interface CardDrafts {
  /** Restores the card's draft, then stores every change. */
  restoreAndTrack(key: string, card: HTMLElement): void;
  forget(key: string): void;
  /** Returns the texts from the conversation's cards that no longer wait for an answer, and deletes their drafts. */
  takeAbandonedTexts(conversationId: string, isWaiting: (key: string) => boolean): string;
}

/** `pressed` lists the card's option buttons and `texts` its text fields, both in page order. */
interface CardDraft {
  pressed: boolean[];
  texts: string[];
}

export function createCardDrafts(): CardDrafts {
  const drafts = openStoredDrafts('zolt-card-drafts', isCardDraft);
  return {
    restoreAndTrack(key, card) {
      const draft = drafts.get(key);
      if (draft) restoreDraft(card, draft);
      const keep = () => drafts.set(key, readFrom(card));
      card.addEventListener('input', keep);
      card.addEventListener('click', keep);
    },
    forget: drafts.delete,
    takeAbandonedTexts(conversationId, isWaiting) {
      const ended = drafts
        .ids()
        .filter((key) => key.startsWith(interactionKey(conversationId, '')) && !isWaiting(key));
      const texts = ended.flatMap((key) => drafts.get(key)?.texts ?? []);
      ended.forEach(drafts.delete);
      return texts.filter((text) => text.trim()).join('\n');
    },
  };
}

const optionsOf = (card: HTMLElement) => [...card.querySelectorAll<HTMLElement>('[aria-pressed]')];
const fieldsOf = (card: HTMLElement) => [
  ...card.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea'),
];

function readFrom(card: HTMLElement): CardDraft {
  return {
    pressed: optionsOf(card).map(({ ariaPressed }) => ariaPressed === 'true'),
    texts: fieldsOf(card).map(({ value }) => value),
  };
}

/** Simulates clicks and input events, so that the card's own listeners run. */
function restoreDraft(card: HTMLElement, { pressed, texts }: CardDraft): void {
  for (const [index, option] of optionsOf(card).entries()) {
    if (pressed[index]) option.click();
  }
  for (const [index, field] of fieldsOf(card).entries()) {
    if (!texts[index]) continue;
    field.value = texts[index];
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  }
}

function isCardDraft(value: unknown): value is CardDraft {
  return isRecord(value) && Array.isArray(value.pressed) && isTextList(value.texts);
}

function isTextList(value: unknown): boolean {
  return Array.isArray(value) && value.every((text) => typeof text === 'string');
}
