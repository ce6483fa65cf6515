import { isRecord } from '@zolt/agent-protocol/records';
import { openStoredDrafts } from '../page-storage';
import { interactionKey } from './interaction';

/** What a student has filled in on cards that still wait for an answer. */
export interface CardDrafts {
  /** Fills the card in as it was left, and keeps what changes on it. */
  follow(key: string, card: HTMLElement): void;
  forget(key: string): void;
  /** Gives what was typed on cards of the conversation that wait no more, and forgets it. */
  takeTyped(conversationId: string, isWaiting: (key: string) => boolean): string;
}

/** In the order of the card's controls. */
interface CardDraft {
  pressed: boolean[];
  texts: string[];
}

export function createCardDrafts(): CardDrafts {
  const drafts = openStoredDrafts('zolt-card-drafts', isCardDraft);
  return {
    follow(key, card) {
      const draft = drafts.get(key);
      if (draft) fillIn(card, draft);
      const keep = () => drafts.set(key, readFrom(card));
      card.addEventListener('input', keep);
      card.addEventListener('click', keep);
    },
    forget: drafts.delete,
    takeTyped(conversationId, isWaiting) {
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

/** As the student would do it, so that the card follows. */
function fillIn(card: HTMLElement, { pressed, texts }: CardDraft): void {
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
