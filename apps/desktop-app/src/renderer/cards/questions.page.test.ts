/*
 * Checks the two kinds of question cards, choices and worksheets, from the student's input to the
 * answer that is sent, and from the closing event to what remains in the column. `open` builds a
 * page with its own column; its helpers find buttons by label and text fields by position. Unsent
 * answers are kept in `localStorage`, so a second `open` within a test stands for a reload. The
 * tests also cover cards that vanish without a closing event and questions of another
 * conversation.
 */
import { PLAN_FOLLOW_UP_MAX_CHARS } from '@zolt/agent-protocol/request-guards';
import type { AskChoiceRequest, FillBlanksRequest } from '@zolt/agent-runtime/protocol/cards';
import { afterEach, expect, it, vi } from 'vitest';
import { page as browserPage } from 'vitest/browser';
import { createTestPage, happen, install } from '../testing/test-page';

const question = { header: 'Game', allowOther: true, options: [{ label: 'Maze' }, { label: 'Quiz' }] };
/**
 * The two questions share their option labels, so tests tell the buttons apart by index: 0 for the
 * first question, 1 for the second. Only the first has a `requirementId`, which its answer has to
 * carry along.
 */
const choice: AskChoiceRequest = {
  conversationId: 'c',
  requestId: 'r',
  questions: [
    { ...question, id: '0', question: 'Which game?', multiSelect: false, requirementId: 'game' },
    { ...question, id: '1', question: 'Which more?', multiSelect: true },
  ],
};
/**
 * `{other}` has no entry in `blanks` and has to stay in the sentence as plain text. `who` is
 * optional, so `name` and `kind` are enough to send the worksheet.
 */
const worksheet: FillBlanksRequest = {
  conversationId: 'c',
  requestId: 'w',
  lines: [{ text: 'My {name} is {kind} for {who}, {other}.' }],
  blanks: [
    { id: 'name', type: 'text', suggestions: ['King'] },
    { id: 'kind', type: 'choice', options: ['calm', 'fast'], allowOther: true },
    { id: 'who', type: 'text', optional: true },
  ],
};

afterEach(() => localStorage.clear());

function open(activeClientId = 'c') {
  const column = document.createElement('div');
  const page = createTestPage({
    conversation: { activeClientId },
    column: { placeInColumn: (card) => column.append(card) },
  });
  document.body.append(column);
  const questions = install(page, 'questions');
  const buttons = (label: string) =>
    [...column.querySelectorAll('button')].filter(({ textContent }) => textContent === label);
  return {
    page,
    questions,
    column,
    press: (label: string, index = 0) => buttons(label)[index]?.click(),
    isPressed: (label: string, index = 0) => buttons(label)[index]?.ariaPressed === 'true',
    // False as well if there is no such button, so a missing card never counts as ready.
    isReady: (label: string) => buttons(label)[0]?.disabled === false,
    // Counts the inputs of all cards in document order. A worksheet alone has `name` at 0, the
    // student's own `kind` at 1 and `who` at 2; below a choice card, which has two inputs, `name`
    // is at 2.
    field: (index: number) => column.querySelectorAll('input')[index] as HTMLInputElement,
    // The event must bubble, because the card's form listens for `input` to enable or disable its
    // submit button.
    type(index: number, text: string) {
      this.field(index).value = text;
      this.field(index).dispatchEvent(new InputEvent('input', { bubbles: true }));
    },
  };
}

it('sends one option or the student’s own text, and several if the question allows it', () => {
  const card = open();
  card.questions.renderChoiceCard(choice);
  card.press('Maze');
  // In a question with a single answer, typed text and options replace each other: the text
  // releases `Maze`, then `Quiz` empties the field, then the new text takes the place of `Quiz`.
  card.type(0, ' Chess ');
  expect(card.isPressed('Maze')).toBe(false);
  card.press('Quiz');
  expect(card.field(0).value).toBe('');
  card.type(0, 'Chess ');
  // Spaces alone are no answer, so the second question still keeps the card from being sent.
  card.type(1, '  ');
  expect(card.isReady('Send')).toBe(false);
  // Pressing an option again releases it. `Quiz` goes on, off and on again and `Maze` stays on, so
  // both are selected, and the typed text is added to them.
  for (const label of ['Quiz', 'Maze', 'Quiz', 'Quiz']) card.press(label, 1);
  card.type(1, 'Sound');
  card.press('Send');
  // The first press has already disabled the controls, so the second sends nothing. The whole list
  // of calls is compared below to prove it.
  card.press('Send');
  expect(vi.mocked(card.page.zolt.sendAskChoiceDecision).mock.calls).toEqual([
    [
      {
        conversationId: 'c',
        requestId: 'r',
        answers: [
          {
            questionId: '0',
            requirementId: 'game',
            question: 'Which game?',
            header: 'Game',
            selected: ['Chess'],
          },
          { questionId: '1', question: 'Which more?', header: 'Game', selected: ['Maze', 'Quiz', 'Sound'] },
        ],
      },
    ],
  ]);
  expect(card.field(0).maxLength).toBe(PLAN_FOLLOW_UP_MAX_CHARS);
});

it('can send a worksheet once all required blanks are filled', () => {
  const card = open();
  card.questions.renderFillBlanksCard(worksheet);
  expect(card.column.textContent).toContain('{other}');
  card.press('King');
  card.press('calm');
  // Text of the student's own replaces the chosen option. The worksheet is ready although `who` is
  // empty.
  card.type(1, 'wild');
  expect([card.isPressed('calm'), card.isReady('Done')]).toEqual([false, true]);
  // Typing exactly the label of an option presses that option.
  card.type(1, 'fast');
  expect(card.isPressed('fast')).toBe(true);
  card.press('calm');
  expect(card.field(1).value).toBe('');
  card.type(0, ' ');
  expect(card.isReady('Done')).toBe(false);
  card.type(0, 'Star ');
  card.press('Done');
  // The space after `Star` is gone, and the empty optional blank is left out.
  const answers = { name: 'Star', kind: 'calm' };
  expect(card.page.zolt.sendFillBlanksDecision).toHaveBeenCalledWith({
    conversationId: 'c',
    requestId: 'w',
    answers,
  });
});

it('labels each blank with its sentence, and options with their question', () => {
  const card = open();
  card.questions.renderFillBlanksCard(worksheet);
  card.questions.renderChoiceCard(choice);
  const within = browserPage.elementLocator(card.column);
  // `(blank)` marks the place of the field itself and `…` the other blanks. Names without `exact`
  // match a part of the full name, so the end of the sentence can be left out. `Which game?` has
  // to match in full.
  const named = [
    within.getByRole('textbox', { name: 'My (blank) is … for …' }),
    within.getByRole('group', { name: 'My … is (blank) for …' }),
    within.getByRole('group', { name: 'Which game?', exact: true }),
  ];
  expect(named.map((locator) => locator.elements().length)).toEqual([1, 1, 1]);
});

it('repeats the student’s text where a blank occurs again', () => {
  const card = open();
  const blanks = [{ id: 'name', type: 'text' as const, suggestions: ['King'] }];
  card.questions.renderFillBlanksCard({
    ...worksheet,
    lines: [{ text: 'I am {name}.' }, { text: '{name}!' }],
    blanks,
  });
  const lines = () =>
    [...card.column.querySelectorAll('.worksheet-line')].map(({ textContent }) => textContent);
  // `King` in the first line is the label of the suggestion button, since the value of an input
  // isn't text content. The second line shows a gap until the blank is filled.
  expect(lines()).toEqual(['I am King.', '____!']);
  card.type(0, 'Star');
  expect(lines()[1]).toBe('Star!');
  card.press('King');
  expect(lines()[1]).toBe('King!');
});

it('can be answered again if sending fails', async () => {
  const card = open();
  vi.mocked(card.page.zolt.sendFillBlanksDecision).mockRejectedValue(new Error('gone'));
  card.questions.renderFillBlanksCard(worksheet);
  const controls = card.column.querySelector('fieldset');
  // Skipping works although required blanks are empty. The controls are disabled at once and come
  // back when the rejected call is caught.
  card.press('Skip');
  expect(controls?.disabled).toBe(true);
  await vi.waitFor(() => expect(controls?.disabled).toBe(false));
  expect(card.page.zolt.sendFillBlanksDecision).toHaveBeenCalledWith({
    conversationId: 'c',
    requestId: 'w',
    answers: {},
    dismissed: true,
  });
});

it('replaces the card with the answer, unless the history already shows it', () => {
  const card = open();
  const ids = { conversationId: 'c', requestId: 'r' };
  const answer = { questionId: '0', question: 'Which game?', header: 'Game', selected: ['Maze', 'Quiz'] };
  const closed = { ...ids, reason: 'answered', decision: { ...ids, answers: [answer] } };
  card.questions.renderChoiceCard(choice);
  happen(card.page, 'onAskChoiceClosed', closed);
  expect(card.column.textContent).toBe('Decision recordedGame · Which game?Maze, Quiz');

  card.page.tell('columnCleared');
  card.column.replaceChildren();
  // Has the same request id as the closing event that follows. The event must not add a second
  // summary, so the column shows only this one, without its `response`.
  const left = { kind: 'dismissed' as const, selected: [], response: 'The turn has ended.' };
  card.questions.renderDecisionSummary({ decisionId: 'd', requestId: 'r', ...left });
  happen(card.page, 'onAskChoiceClosed', closed); // the history already shows the decision
  expect(card.column.textContent).toBe('Decision recordedUser decisionNo answer');
});

// Answers are trimmed, and blank ones are left out. If none remain, or there is no decision at
// all, the card goes away without leaving a line.
it.each([
  ['answered', { name: ' King ', kind: 'calm', who: ' ' }, '✅ name: King · kind: calm'],
  ['answered', { who: ' ' }, ''],
  ['turn_cancelled', undefined, ''],
])('closes a worksheet that was %s: %j', (reason, answers, line) => {
  const card = open();
  const ids = { conversationId: 'c', requestId: 'w' };
  card.questions.renderFillBlanksCard(worksheet);
  happen(card.page, 'onFillBlanksClosed', {
    ...ids,
    reason,
    ...(answers && { decision: { ...ids, answers } }),
  });
  expect(card.column.textContent).toBe(line);
});

it('keeps what is typed into a card while the student looks at another conversation', () => {
  const card = open();
  card.questions.renderFillBlanksCard(worksheet);
  card.type(0, 'Maze King');
  card.column.replaceChildren();
  // The same page renders the worksheet again here, as when the student returns to the
  // conversation.
  card.page.tell('columnCleared');
  card.questions.renderFillBlanksCard(worksheet);
  expect(card.field(0).value).toBe('Maze King');
});

it('keeps unsent answers when the page is reloaded, until the question is closed', () => {
  const show = () => {
    const card = open();
    card.questions.renderChoiceCard(choice);
    card.questions.renderFillBlanksCard(worksheet);
    return card;
  };
  const first = show();
  first.press('Maze');
  first.press('Quiz', 1);
  first.type(1, 'Sound');
  first.type(2, 'Maze King');
  first.press('fast');

  const second = show();
  // Field 0 is empty because the first question was answered with an option. Field 1 keeps its
  // text next to the pressed `Quiz`, as its question allows several answers.
  expect([0, 1, 2].map((index) => second.field(index).value)).toEqual(['', 'Sound', 'Maze King']);
  expect(['Maze', 'Quiz', 'fast'].map((label) => second.isPressed(label))).toEqual([true, false, true]);
  expect([second.isPressed('Quiz', 1), second.isReady('Send'), second.isReady('Done')]).toEqual([
    true,
    true,
    true,
  ]);
  const closed = { conversationId: 'c', reason: 'turn_cancelled' };
  happen(second.page, 'onAskChoiceClosed', { ...closed, requestId: 'r' });
  happen(second.page, 'onFillBlanksClosed', { ...closed, requestId: 'w' });
  // Closing each question removes its draft, which leaves an empty list in storage.
  expect(localStorage.getItem('zolt-card-drafts')).toBe('[]');
});

it('moves typed text to the message box if its card is gone without an answer', () => {
  const card = open();
  const { takeBack } = card.page.composer;
  card.questions.renderFillBlanksCard(worksheet);
  card.type(0, 'Maze King');
  card.type(2, 'my class');
  // The card is still in the column, so its text stays there.
  card.page.tell('conversationShown');
  expect(takeBack).not.toHaveBeenCalled();
  card.column.replaceChildren(); // the card is gone, but no event has closed it
  card.page.tell('conversationShown');
  // The second time there is nothing left to move: the text is handed over once, with the filled
  // blanks on separate lines.
  card.page.tell('conversationShown');
  expect(vi.mocked(takeBack).mock.calls).toEqual([[{ text: 'Maze King\nmy class' }]]);
});

it('ignores questions of other conversations', () => {
  // Both requests belong to the conversation `c`, which isn't the active one here.
  const card = open('other');
  card.questions.renderChoiceCard(choice);
  card.questions.renderFillBlanksCard(worksheet);
  expect(card.column.children).toHaveLength(0);
});
