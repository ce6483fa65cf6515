/*
 * Runs a sorting game in which the student decides whether each card shows structured,
 * semi-structured or unstructured data. showCard draws the current card and resets the box
 * buttons, and put judges the chosen box. After a right choice a button leads to the next card,
 * and after the last card the game starts over.
 */
import { both, make } from '../shared/lesson.js';

const BOXES = [
  {
    id: 'structured',
    name: { ko: '정형', en: 'Structured' },
    sign: { ko: '모든 줄에 같은 칸', en: 'the same columns in every row' },
  },
  {
    id: 'semi',
    name: { ko: '반정형', en: 'Semi-structured' },
    sign: { ko: '칸은 없고 값마다 이름표', en: 'no columns, but a name tag on each value' },
  },
  {
    id: 'unstructured',
    name: { ko: '비정형', en: 'Unstructured' },
    sign: { ko: '정해진 틀이 없음', en: 'no set form' },
  },
];

/**
 * Each box must match an id in BOXES, or no button could solve the card. A card has either rows,
 * drawn as a table, or text, shown in a pre element that keeps its line breaks.
 */
const CARDS = [
  {
    box: 'structured',
    name: { ko: '달리기 기록', en: 'Running times' },
    rows: [
      [{ ko: '번호', en: 'No.' }, '50 m', '100 m'],
      ['1', '8.9', '17.2'],
      ['2', '9.4', '18.0'],
    ],
    why: {
      ko: '모든 줄에 번호, 50m, 100m 칸이 똑같이 있어요.',
      en: 'Every row has the same columns: number, 50 m, 100 m.',
    },
  },
  {
    box: 'unstructured',
    name: { ko: '단톡방', en: 'A group chat' },
    text: {
      ko: '오늘 체육 어디서 해?\n비 와서 강당일걸\n헐 나 실내화 없는데',
      en: 'where’s PE today?\nraining so probably the hall\noh no i have no indoor shoes',
    },
    why: {
      ko: '누구나 하고 싶은 말을 써요. 칸도 이름표도 없어요.',
      en: 'People write what they like. There are no columns and no name tags.',
    },
  },
  {
    box: 'semi',
    name: { ko: '게임 저장 파일', en: 'A saved game' },
    text: {
      ko: '{ "레벨": 7, "체력": 42,\n  "가방": ["열쇠", "사과"] }',
      en: '{ "level": 7, "health": 42,\n  "bag": ["key", "apple"] }',
    },
    why: {
      ko: '줄 맞춘 칸은 없지만 7이 레벨이라고 이름표가 알려 줘요.',
      en: 'There are no columns, but a name tag tells you that 7 is the level.',
    },
  },
  {
    box: 'unstructured',
    name: { ko: '음성 메모', en: 'A voice note' },
    text: { ko: '▁▃▅▂▇▅▃▁▂▆▃▁  0:04', en: '▁▃▅▂▇▅▃▁▂▆▃▁  0:04' },
    why: {
      ko: '귀로 들으면 말이지만, 파일에는 소리의 떨림만 있어요.',
      en: 'You hear words, but the file has only sound waves in it.',
    },
  },
  {
    box: 'structured',
    name: { ko: '버스 시간표', en: 'A bus timetable' },
    rows: [
      [
        { ko: '정류장', en: 'Stop' },
        { ko: '첫차', en: 'First bus' },
        { ko: '막차', en: 'Last bus' },
      ],
      [{ ko: '학교 앞', en: 'School' }, '05:40', '22:50'],
      [{ ko: '시장', en: 'Market' }, '05:52', '23:02'],
    ],
    why: {
      ko: '정류장마다 첫차와 막차 칸이 똑같이 있어요.',
      en: 'Each stop has the same columns for the first and the last bus.',
    },
  },
  {
    box: 'semi',
    name: { ko: '노래 정보', en: 'Song details' },
    text: {
      ko: '제목: 여름밤\n가수: 초록우산\n\n제목: 첫눈\n길이: 3분 12초\n만든 사람: 도담',
      en: 'title: Summer Night\nsinger: Green Umbrella\n\ntitle: First Snow\nlength: 3:12\nwritten by: Dodam',
    },
    why: {
      ko: '노래마다 적힌 것이 달라요. 그래도 값마다 이름표가 있어요.',
      en: 'Each song lists different things, but every value has a name tag.',
    },
  },
];

const AGAIN = { ko: '다시 하기', en: 'Play again' };
const NEXT = { ko: '다음 카드', en: 'Next card' };

const place = document.getElementById('card');
const why = document.getElementById('why');
let at = 0;

function showCard() {
  const { name, text, rows } = CARDS[at];
  const progress = `${at + 1}/${CARDS.length} `;
  place.replaceChildren(
    make(
      'figure',
      {},
      make('figcaption', {}, make('span', { className: 'muted' }, progress), both(name)),
      rows ? table(rows) : make('pre', {}, both(text)),
    ),
  );
  why.replaceChildren();
  // Undoes what put did for the previous card, where wrong boxes and, after the right choice, all
  // the other boxes were disabled.
  for (const button of buttons) {
    button.disabled = false;
    button.setAttribute('aria-pressed', 'false');
  }
}

function table(rows) {
  // A cell is either a plain string or a pair of translations. A string such as '8.9' has no ko
  // property, so it's used as it is.
  const cells = (row) => row.map((value) => make('td', {}, value.ko ? both(value) : value));
  return make('table', {}, ...rows.map((row) => make('tr', {}, ...cells(row))));
}

function put(button, { id, sign }) {
  const card = CARDS[at];
  if (id !== card.box) {
    // Rules out just this box, so the student can go on with the others. The hint repeats the sign
    // of the chosen box, not of the right one, to make the student check it against the card.
    button.disabled = true;
    why.replaceChildren(
      both({
        ko: `여기는 아니에요. ‘${sign.ko}’인지 다시 봐요.`,
        en: `Not this one. Look again: is it “${sign.en}”?`,
      }),
    );
    return;
  }
  // The right button stays enabled so that it keeps the focus. Its click handler ignores it while
  // it's pressed, so a second click doesn't build the explanation again.
  for (const other of buttons) other.disabled = other !== button;
  button.setAttribute('aria-pressed', 'true');
  const next = make('button', { className: 'primary' }, both(at === CARDS.length - 1 ? AGAIN : NEXT));
  next.addEventListener('click', () => {
    // Wraps around at the end: with six cards, index 5 goes back to 0.
    at = (at + 1) % CARDS.length;
    showCard();
    // showCard has just removed the button that was clicked, so the focus needs a new place. This
    // has to come after showCard, because a disabled box can't take the focus.
    buttons[0].focus();
  });
  why.replaceChildren(both(card.why), ' ', next);
}

/**
 * The buttons must exist before the first showCard call below, which loops over them.
 */
const buttons = BOXES.map((box) => {
  const button = make('button', {}, make('b', {}, both(box.name)), make('small', {}, both(box.sign)));
  button.addEventListener('click', () => {
    if (button.getAttribute('aria-pressed') !== 'true') put(button, box);
  });
  return button;
});
document.getElementById('boxes').append(...buttons);
showCard();
