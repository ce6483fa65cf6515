import { both, make } from './lesson.js';

/**
 * Adds a button for each thing to `parent`. One button is always selected, initially the first. Calls `onChoose` with
 * the selected thing, initially and after every click.
 *
 * @template {{ name: { ko: string, en: string } }} Thing
 * @param {HTMLElement} parent
 * @param {Thing[]} things
 * @param {(thing: Thing) => void} onChoose
 */
export function chooseOne(parent, things, onChoose) {
  const buttons = things.map((thing) => {
    const button = make('button', { type: 'button' }, both(thing.name));
    button.addEventListener('click', () => choose(thing));
    return button;
  });
  function choose(chosen) {
    for (const [index, button] of buttons.entries()) {
      button.setAttribute('aria-pressed', String(things[index] === chosen));
    }
    onChoose(chosen);
  }
  parent.append(...buttons);
  choose(things[0]);
}

/**
 * Returns an element with the question `about` and a button for each answer. Pressing a button shows its reply, `says`.
 *
 * @param {(Node | string)[]} about
 * @param {{ name: Texts, says: Texts }[]} answers
 * @param {() => void} onAnswer
 * @typedef {{ ko: string, en: string }} Texts
 */
export function question(about, answers, onAnswer = () => {}) {
  const reply = make('p', { ariaLive: 'polite' });
  const buttons = answers.map(({ name, says }) => {
    const button = make('button', { type: 'button', ariaPressed: 'false' }, both(name));
    button.addEventListener('click', () => {
      for (const other of buttons) other.ariaPressed = String(other === button);
      reply.replaceChildren(both(says));
      onAnswer();
    });
    return button;
  });
  return make(
    'div',
    { className: 'question' },
    ...about,
    make('div', { className: 'row' }, ...buttons),
    reply,
  );
}
