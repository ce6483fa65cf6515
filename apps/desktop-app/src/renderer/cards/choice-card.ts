/*
 * Builds a card from a list of questions and sends all answers as one decision. Each question
 * keeps its picks and its text field to itself and hands out only its element and a `selected`
 * function. The card calls these functions anew for each completeness check and when sending, so
 * it holds no copy of the answers that could fall behind the page.
 */
import {
  type AskChoiceAnswer,
  type AskChoiceDecisionRequest,
  PLAN_FOLLOW_UP_MAX_CHARS,
} from '@zolt/agent-protocol/request-guards';
import type { QuestionOption, WorkflowQuestion } from '@zolt/agent-protocol/workflow-types';
import type { AskChoiceRequest } from '@zolt/agent-runtime/protocol/cards';
import type { Needs, Translate } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { createQuestionCard } from './question-card';

interface ChoiceQuestion {
  element: HTMLElement;
  /** Returns the picked options in the order of picking, then the student's own text. */
  selected(): string[];
}

/** Creates a card with multiple-choice questions. Each question also accepts the student's own text. */
export function createChoiceCard(
  page: Needs<'column' | 'composer'>,
  { conversationId, requestId, questions }: AskChoiceRequest,
): HTMLElement {
  const { zolt, t } = page;
  const asked = questions.map((question) => ({ question, ...createChoiceQuestion(t, question) }));

  // Keeps the order of the questions. `requirementId` is left out entirely when a question has
  // none.
  const answers = (): AskChoiceAnswer[] =>
    asked.map(({ question: { id, requirementId, question, header }, selected }) => ({
      questionId: id,
      ...(requirementId !== undefined && { requirementId }),
      question,
      header,
      selected: selected(),
    }));

  return createQuestionCard(page, {
    className: 'choice-card',
    content: asked.map(({ element }) => element),
    skipLabel: t('choice.skip'),
    submitLabel: t('choice.submit'),
    // Text made of spaces doesn't count, because `selected` trims it and drops empty strings.
    isComplete: () => asked.every(({ selected }) => selected().length > 0),
    send(answer) {
      // A dismissal sends no answers, even if some options were already picked.
      const decision: AskChoiceDecisionRequest =
        answer === 'dismissed'
          ? { conversationId, requestId, answers: [], dismissed: true }
          : { conversationId, requestId, answers: answers() };
      return zolt.sendAskChoiceDecision(decision);
    },
  });
}

function createChoiceQuestion(t: Translate, question: WorkflowQuestion): ChoiceQuestion {
  // Options are identified by their label, so labels must be unique within a question. The set
  // also keeps the order of picking.
  const picked = new Set<string>();
  const buttons = question.options.map((option) => createOption(option, () => pick(option.label)));
  const other = createPart('input', 'card-field');
  other.maxLength = PLAN_FOLLOW_UP_MAX_CHARS;
  other.placeholder = t('choice.otherPlaceholder');
  other.ariaLabel = t('choice.otherPlaceholder');
  other.addEventListener('input', () => {
    // In a single-choice question, typed text and a picked option replace each other. Spaces alone
    // leave the pick in place.
    if (!question.multiSelect && other.value.trim()) picked.clear();
    showPicked();
  });

  function pick(label: string): void {
    if (question.multiSelect) {
      // `delete` returns false if the label wasn't picked, which makes this a toggle. Picking B,
      // then A, then B twice more gives A, B, because a label picked again goes to the end.
      if (!picked.delete(label)) picked.add(label);
    } else {
      picked.clear();
      picked.add(label);
      // Typed text left here would count as a second answer to a single-choice question.
      other.value = '';
    }
    showPicked();
  }

  function showPicked(): void {
    for (const [index, { label }] of question.options.entries()) {
      const button = buttons[index];
      if (button) button.ariaPressed = String(picked.has(label));
    }
  }

  const text = createPart('span', 'question-text', question.question);
  text.role = 'alert'; // the turn waits, so screen readers announce the question at once
  const head = createPart('legend', 'question-head');
  head.append(createPart('span', 'question-tag', question.header), text);
  const options = createPart('div', 'question-options');
  options.append(...buttons);
  const element = createPart('fieldset', 'question');
  element.ariaLabel = question.question;
  element.append(head, options, other);
  // Gives every button `aria-pressed="false"` before the first pick. Card drafts find option
  // buttons by this attribute.
  showPicked();
  return { element, selected: () => [...picked, other.value.trim()].filter(Boolean) };
}

function createOption({ label, description }: QuestionOption, onPick: () => void): HTMLButtonElement {
  // The button starts without text because the label and the description go into separate spans.
  const button = createButton('question-option', '', onPick);
  button.append(createPart('span', 'question-option-label', label));
  if (description) button.append(createPart('span', 'question-option-description', description));
  return button;
}
