/*
 * Builds a worksheet from lines of text with blanks and sends the entered values by blank id. One
 * control is made for each blank first; then the lines are split into segments, and a blank's
 * segment becomes its control where the id first occurs and a read-only echo after that. The
 * completeness check, the echoes and the decision all ask the controls for their current answer.
 * Input and click events that bubble up to the card refresh the echoes.
 */
import {
  type FillBlanksDecisionRequest,
  type FillBlanksSegment,
  PLAN_FOLLOW_UP_MAX_CHARS,
  splitFillBlanksLine,
} from '@zolt/agent-protocol/request-guards';
import type { FillBlank, FillBlanksRequest } from '@zolt/agent-runtime/protocol/cards';
import type { Needs, Translate } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { createQuestionCard } from './question-card';

/**
 * What a worksheet line needs from a blank, whether it is a text field or a group of options.
 */
interface BlankControl {
  parts: HTMLElement[];
  /** The element that gets the sentence around the blank as its accessible name. */
  labelled: HTMLElement;
  /**
   * Returns the answer untrimmed. Callers trim it, so spaces alone count as empty.
   */
  answer(): string;
}

const EMPTY_BLANK = '____';

/** A worksheet: sentences that the student completes. */
export function createFillBlanksCard(
  page: Needs<'column' | 'composer'>,
  request: FillBlanksRequest,
): HTMLElement {
  const { zolt, t } = page;
  const { conversationId, requestId, title, intro, lines, submitLabel } = request;
  const controls = new Map(
    request.blanks.map((blank) => [
      blank.id,
      blank.type === 'choice' ? createChoiceBlank(t, blank) : createTextBlank(blank),
    ]),
  );
  const answerOf = ({ id }: FillBlank) => controls.get(id)?.answer().trim() ?? '';

  const head = createPart('div', 'card-question');
  head.role = 'alert'; // the turn waits, so screen readers announce the worksheet at once
  if (title) head.append(createPart('h3', 'card-title', title));
  if (intro) head.append(createPart('p', 'card-summary', intro));

  /** Repeated blanks. Each one shows what the student enters where its blank first occurs. */
  const echoes = new Map<HTMLElement, BlankControl>();
  // An element can be in only one place, so inserting the same parts again would move them out of
  // their first line.
  const placed = new Set<BlankControl>();

  function placeBlank(id: string, sentence: string): (string | HTMLElement)[] {
    const control = controls.get(id);
    // An id without a control stays visible in its braces: an unknown `age` appears as `{age}`.
    if (!control) return [`{${id}}`];
    if (!placed.has(control)) {
      placed.add(control);
      control.labelled.ariaLabel = sentence;
      return control.parts;
    }
    const echo = createPart('span', 'blank-echo', EMPTY_BLANK);
    echoes.set(echo, control);
    return [echo];
  }

  function updateEchoes(): void {
    for (const [echo, control] of echoes) echo.textContent = control.answer().trim() || EMPTY_BLANK;
  }

  // The rows are built in line order, which decides where a blank first occurs. All segments of
  // the line are passed on, because the blank's accessible name is made from the whole sentence.
  const rows = lines.map(({ text }) => {
    const row = createPart('div', 'worksheet-line');
    const segments = splitFillBlanksLine(text);
    for (const segment of segments) {
      row.append(
        ...('text' in segment
          ? [segment.text]
          : placeBlank(segment.blankId, sentenceAround(t, segments, segment))),
      );
    }
    return row;
  });

  const card = createQuestionCard(page, {
    className: 'fill-blanks-card',
    content: [head, ...rows],
    skipLabel: t('fillBlanks.skip'),
    submitLabel: submitLabel?.trim() || t('fillBlanks.submit'),
    // Only blanks that aren't optional hold up submitting.
    isComplete: () => request.blanks.every((blank) => blank.optional || answerOf(blank)),
    send(answer) {
      const filled = request.blanks.map((blank) => [blank.id, answerOf(blank)] as const);
      // Empty answers are left out: with "Tea" in blank `a` and nothing in `b`, the decision
      // carries just `{ a: 'Tea' }`. A dismissal carries none.
      const decision: FillBlanksDecisionRequest =
        answer === 'dismissed'
          ? { conversationId, requestId, answers: {}, dismissed: true }
          : { conversationId, requestId, answers: Object.fromEntries(filled.filter(([, text]) => text)) };
      return zolt.sendFillBlanksDecision(decision);
    },
  });
  // Events reach the card after the listeners on the controls have run, so the echoes read the new
  // answer. Both kinds are needed, because picking an option or a suggestion is a click without an
  // input event.
  card.addEventListener('input', updateEchoes);
  card.addEventListener('click', updateEchoes);
  return card;
}

/** Returns the accessible name of a blank, such as "My (blank) is … for …". */
function sentenceAround(
  t: Translate,
  segments: readonly FillBlanksSegment[],
  blank: FillBlanksSegment,
): string {
  // Compares segments by identity, so `blank` must be an object from `segments` itself. If a line
  // has two blanks, the other one becomes "…".
  return segments
    .map((segment) => ('text' in segment ? segment.text : segment === blank ? t('fillBlanks.blank') : '…'))
    .join('')
    .trim();
}

function createTextBlank({ placeholder = '', multiline, suggestions = [] }: FillBlank): BlankControl {
  const field = createField(multiline ? 'textarea' : 'input', placeholder);
  const chips = suggestions.map((suggestion) =>
    createButton('blank-option', suggestion, () => {
      // Replaces whatever was typed. The field's value is the only state, so the suggestion can
      // still be edited afterwards.
      field.value = suggestion;
    }),
  );
  return { parts: [field, ...chips], labelled: field, answer: () => field.value };
}

function createChoiceBlank(t: Translate, { options = [], allowOther }: FillBlank): BlankControl {
  let answer = '';
  const other = createField('input', t('fillBlanks.otherPlaceholder'));
  // The sentence becomes the name of the group, so the field inside needs its own.
  other.ariaLabel = other.placeholder;
  other.addEventListener('input', () => choose(other.value));
  const buttons = options.map((option) => createButton('blank-option', option, () => choose(option)));

  function choose(text: string): void {
    answer = text;
    // When typing, the field already equals `text` and is left alone. When an option is chosen, it
    // usually differs and is emptied: "Blue" typed and then "Red" clicked leaves the answer "Red"
    // and an empty field.
    if (other.value !== text) other.value = '';
    // Buttons are matched by their text, so typing exactly an option's text also shows that option
    // as pressed.
    for (const button of buttons) button.ariaPressed = String(button.textContent === answer);
  }

  // Sets `aria-pressed` on the buttons before the first choice.
  choose('');
  const group = createPart('span', 'blank-options');
  group.role = 'group';
  // Without `allowOther` the field exists but never gets onto the page, so nothing can be typed
  // into it.
  group.append(...buttons, ...(allowOther ? [other] : []));
  return { parts: [group], labelled: group, answer: () => answer };
}

function createField(tag: 'input' | 'textarea', placeholder: string) {
  const field = createPart(tag, 'card-field');
  field.maxLength = PLAN_FOLLOW_UP_MAX_CHARS;
  field.placeholder = placeholder;
  return field;
}
