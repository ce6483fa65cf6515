import { PLAN_FOLLOW_UP_MAX_CHARS } from '@zolt/agent-protocol/request-guards';
import { cutText } from '@zolt/agent-protocol/whole-characters';

/**
 * Trims and shortens a text from the model for a card. The student's answer contains the same text, and is rejected if
 * it is too long.
 */
export function cardText(value: unknown, maxChars = PLAN_FOLLOW_UP_MAX_CHARS): string {
  return cutText(String(value ?? '').trim(), maxChars);
}

/** Applies `cardText` to each value, and returns the first `max` texts that are not empty. */
export function cardTexts(values: readonly unknown[], max: number): string[] {
  return values
    .map((value) => cardText(value))
    .filter(Boolean)
    .slice(0, max);
}
