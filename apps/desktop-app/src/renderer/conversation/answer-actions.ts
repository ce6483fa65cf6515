import { createPart } from '../widgets/dom';

/** Returns the row for buttons below the turn's last answer. Undefined if the turn has no answer. */
export function answerActions(messages: HTMLElement, turnId: string): HTMLElement | undefined {
  const answers = [...messages.querySelectorAll<HTMLElement>('.message.assistant')];
  const answer = answers.findLast(({ dataset }) => dataset.turnId === turnId);
  if (!answer) return undefined;
  const row = answer.querySelector<HTMLElement>('.message-actions');
  if (row) return row;
  const created = createPart('div', 'message-actions');
  answer.append(created);
  return created;
}
