import { PICKED_ELEMENT_MARK } from '@zolt/agent-protocol/conversation';
import { shortenText } from '@zolt/agent-protocol/whole-characters';

/** What the chat needs of an element that the student picked in the preview. */
export interface PickedElementText {
  selector: string;
  /** The element's visible text; absent when it shows none. */
  text?: string;
}

const CHIP_LABEL_MAX_CHARS = 48;

export function pickedChipLabel({ selector }: PickedElementText): string {
  return shortenText(selector, CHIP_LABEL_MAX_CHARS);
}

export function describePickedElement({ selector, text }: PickedElementText): string {
  return text ? `${selector} — "${text}"` : selector;
}

/** Tells the agent which element a message is about. The words are for the agent, so they stay Korean. */
export function withPickedContext(message: string, picked?: PickedElementText): string {
  return picked ? `${PICKED_ELEMENT_MARK} ${describePickedElement(picked)}\n\n${message}` : message;
}
