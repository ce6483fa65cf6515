import { PICKED_ELEMENT_MARK } from '@zolt/agent-protocol/conversation';
import { shortenText } from '@zolt/agent-protocol/whole-characters';

/** Describes the element that the student has picked in the preview. */
export interface PickedElementText {
  selector: string;
  /** The element's visible text, if any. */
  text?: string;
}

const CHIP_LABEL_MAX_CHARS = 48;

export function pickedChipLabel({ selector }: PickedElementText): string {
  return shortenText(selector, CHIP_LABEL_MAX_CHARS);
}

export function describePickedElement({ selector, text }: PickedElementText): string {
  return text ? `${selector} — "${text}"` : selector;
}

/**
 * Adds a first line that tells the agent which element the message is about. The line is for the agent, so it stays
 * Korean.
 */
export function withPickedContext(message: string, picked?: PickedElementText): string {
  return picked ? `${PICKED_ELEMENT_MARK} ${describePickedElement(picked)}\n\n${message}` : message;
}
