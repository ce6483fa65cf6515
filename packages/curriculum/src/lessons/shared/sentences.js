import { both } from './lesson.js';

/**
 * Adds a switch for each feature of a scene to `#switches`. While a switch is on, `#sentences` shows how to ask an AI
 * for that feature. Calls `onSwitch` after every change.
 *
 * @param {{ id: string, name: Texts, sentence: Texts }[]} things
 * @param {(id: string, isOn: boolean) => void} onSwitch
 * @returns {Record<string, boolean>} whether each switch is on, by id; always up to date
 * @typedef {{ ko: string, en: string }} Texts
 */
export function sentenceSwitches(things, onSwitch = () => {}) {
  const isOn = Object.fromEntries(things.map(({ id }) => [id, false]));
  const sentences = document.getElementById('sentences');
  const copyButton = document.querySelector('[data-copies="sentences"]');

  function showSentences() {
    const chosen = things.filter(({ id }) => isOn[id]);
    copyButton.disabled = chosen.length === 0;
    sentences.replaceChildren(...(chosen.length > 0 ? chosen.map(line) : [both(NOTHING_YET)]));
  }

  document.getElementById('switches').append(
    ...things.map(({ id, name }) => {
      const input = Object.assign(document.createElement('input'), { type: 'checkbox' });
      input.role = 'switch';
      input.addEventListener('change', () => {
        isOn[id] = input.checked;
        // After a mouse click, the switch gives up the focus, so that keys control the scene again.
        if (!input.matches(':focus-visible')) input.blur();
        showSentences();
        onSwitch(id, input.checked);
      });
      const label = Object.assign(document.createElement('label'), { className: 'switch' });
      label.append(input, both(name));
      return label;
    }),
  );
  showSentences();
  return isOn;
}

const NOTHING_YET = {
  ko: '스위치를 켜면 AI에게 보낼 문장이 여기 생겨요.',
  en: 'Turn on a switch, and a sentence for the AI appears here.',
};

function line({ sentence }) {
  const element = document.createElement('div');
  element.append(both(sentence));
  return element;
}
