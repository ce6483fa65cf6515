import type { Needs } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { ignoreStrayClicks } from '../widgets/stray-clicks';

export interface QuestionCardOptions {
  className: string;
  content: readonly HTMLElement[];
  skipLabel: string;
  submitLabel: string;
  /** Whether the answer can be sent as it stands. */
  isComplete(): boolean;
  send(answer: 'answered' | 'dismissed'): Promise<void>;
}

/** Creates the frame of a question card, with buttons to send the answer and to skip the question. */
export function createQuestionCard(
  page: Needs<'column' | 'composer'>,
  options: QuestionCardOptions,
): HTMLElement {
  const card = createPart('form', `card ${options.className}`);
  const controls = createPart('fieldset', 'question-controls');
  const actions = createPart('div', 'card-actions');
  const submit = createPart('button', 'button primary', options.submitLabel);

  /** The card stays disabled until the main process closes the request. */
  async function send(answer: 'answered' | 'dismissed'): Promise<void> {
    controls.disabled = true;
    if (card.contains(document.activeElement)) (document.activeElement as HTMLElement).blur();
    page.composer.focus(); // disabling the focused control would lose the focus
    try {
      await options.send(answer);
      page.column.scrollToBottom();
    } catch {
      controls.disabled = false; // lets the student try again
    }
  }

  const updateSubmit = () => {
    submit.disabled = !options.isComplete();
  };
  card.addEventListener('input', updateSubmit);
  card.addEventListener('click', updateSubmit);
  card.addEventListener('submit', (event) => {
    event.preventDefault();
    void send('answered');
  });
  actions.append(
    createButton('button', options.skipLabel, () => void send('dismissed')),
    submit,
  );
  const content = createPart('div', 'question-content scrolls');
  content.append(...options.content);
  controls.append(content, actions);
  card.append(controls);
  updateSubmit();
  ignoreStrayClicks(actions);
  return card;
}
