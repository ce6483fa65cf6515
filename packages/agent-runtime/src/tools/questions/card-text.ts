import { PLAN_FOLLOW_UP_MAX_CHARS } from '@zolt/agent-protocol/request-guards';
import { cutText } from '@zolt/agent-protocol/whole-characters';

/** A text of a model's input as a card shows it: never longer than what the card's answer can repeat. */
export function cardText(value: unknown, maxChars = PLAN_FOLLOW_UP_MAX_CHARS): string {
  return cutText(String(value ?? '').trim(), maxChars);
}

/** The same for a list, of which the first entries with a text count. */
export function cardTexts(values: readonly unknown[], max: number): string[] {
  return values
    .map((value) => cardText(value))
    .filter(Boolean)
    .slice(0, max);
}
