/*
 * Shows twelve days of shop sales as a scatter plot whose axes the learner can choose, then asks
 * which sentences say only what the dots show. The dots are made once, and draw moves them
 * whenever across or up changes. The sentence exercise below works separately: it compares the
 * hasReason flag of the pressed button with that of the sentence.
 */
import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

/**
 * most is the value at the far end of an axis, so no number in that column of DAYS may exceed it
 * if its dot is to stay inside the plot. A column's place in this list is also its index in each
 * row.
 */
const COLUMNS = [
  { name: { ko: '기온', en: 'Temperature' }, unit: { ko: '도', en: ' °C' }, most: 36 },
  { name: { ko: '아이스크림', en: 'Ice creams' }, unit: { ko: '개', en: '' }, most: 50 },
  { name: { ko: '호빵', en: 'Hot buns' }, unit: { ko: '개', en: '' }, most: 50 },
  { name: { ko: '연필', en: 'Pencils' }, unit: { ko: '자루', en: '' }, most: 12 },
];

/** Each row is one day, with its values in the order of the columns. */
const DAYS = [
  [3, 4, 44, 5],
  [6, 6, 38, 9],
  [8, 9, 39, 3],
  [11, 12, 30, 7],
  [13, 11, 28, 10],
  [16, 19, 24, 4],
  [18, 20, 20, 8],
  [21, 27, 17, 2],
  [23, 8, 14, 6],
  [26, 34, 9, 10],
  [29, 38, 7, 3],
  [32, 45, 3, 7],
];

const SENTENCES = [
  {
    text: {
      ko: '더운 날일수록 아이스크림이 많이 팔렸다.',
      en: 'The hotter the day, the more ice creams were sold.',
    },
    hasReason: false,
    answer: {
      ko: '오른쪽으로 갈수록 점이 높아요. 그림에 있는 그대로예요.',
      en: 'The dots climb as you go right. That’s just what the picture shows.',
    },
  },
  {
    text: {
      ko: '아이스크림이 잘 팔려서 호빵이 안 팔렸다.',
      en: 'Hot buns didn’t sell because ice cream did.',
    },
    hasReason: true,
    answer: {
      ko: '‘팔려서’가 까닭이에요. 점들은 거꾸로 움직이는 것까지만 보여 줘요.',
      en: '“Because” gives a reason. The dots only show one going up while the other goes down.',
    },
  },
  {
    text: {
      ko: '기온과 연필은 점이 여기저기 흩어져 있다.',
      en: 'With temperature and pencils, the dots are all over the place.',
    },
    hasReason: false,
    answer: {
      ko: '보이는 대로 말했어요. 아무 모양이 없는 것도 본 것이에요.',
      en: 'It says what you see. No pattern is something you can see too.',
    },
  },
  {
    text: { ko: '연필을 많이 사면 날이 추워진다.', en: 'Buying pencils makes the day colder.' },
    hasReason: true,
    answer: {
      ko: '하나가 다른 하나를 바꾼다고 했어요. 그림만 보고는 알 수 없는 말이에요.',
      en: 'It says that one thing changes the other. The picture can’t show that.',
    },
  },
];
const KINDS = [
  { hasReason: false, name: { ko: '그림에서 보여요', en: 'I can see it' } },
  { hasReason: true, name: { ko: '까닭이 섞였어요', en: 'There’s a reason in it' } },
];

const day = document.getElementById('day');
/**
 * The axes start as the first two columns, temperature and ice creams.
 */
let [across, up] = COLUMNS;

/**
 * Finds the number through the column object's identity, so callers must pass an object from
 * COLUMNS itself and not a copy of one.
 */
const value = (row, column) => {
  const number = row[COLUMNS.indexOf(column)];
  return {
    ko: `${column.name.ko} ${number}${column.unit.ko}`,
    en: `${column.name.en} ${number}${column.unit.en}`,
  };
};

const dots = DAYS.map((row, index) => {
  const dot = make('button', { type: 'button' });
  // Reads across and up when the event happens, not when the dot is made, so the listeners stay
  // right after an axis changes.
  const showDay = () => {
    const [one, other] = [value(row, across), value(row, up)];
    day.replaceChildren(
      both({
        ko: `${index + 1}번째 날: ${one.ko}, ${other.ko}`,
        en: `Day ${index + 1}: ${one.en}, ${other.en}`,
      }),
    );
  };
  // Pointer, keyboard and touch can all bring up a day's values this way.
  for (const event of ['pointerenter', 'focus', 'click']) dot.addEventListener(event, showDay);
  document.getElementById('plot').append(dot);
  return dot;
});

function draw() {
  // Turns a value into a share of its axis: on day 7, 18 degrees out of 36 gives 50% and 20 ice
  // creams out of 50 gives 40%.
  const at = (row, column) => `${(row[COLUMNS.indexOf(column)] / column.most) * 100}%`;
  for (const [index, row] of DAYS.entries()) {
    dots[index].style.left = at(row, across);
    dots[index].style.bottom = at(row, up);
    // A dot has no visible text, so its day number is added as a label in the unseen class.
    dots[index].replaceChildren(
      make('span', { className: 'unseen' }, both({ ko: `${index + 1}번째 날`, en: `Day ${index + 1}` })),
    );
  }
  // The values shown before belonged to the old axes, so the hint takes their place.
  day.replaceChildren(both(TOUCH_A_DOT));
}
/**
 * Has to stand above the chooseOne calls: draw reads it, and a const cannot be read before its
 * line has run.
 */
const TOUCH_A_DOT = {
  ko: '점을 누르면 그날의 값이 나와요. 혼자 떨어진 점도 있나요?',
  en: 'Press a dot to see that day’s values. Is any of them off on its own?',
};

chooseOne(document.getElementById('across'), COLUMNS, (column) => {
  across = column;
  draw();
});
// Temperature is left out as a choice for the upward axis. toSpliced returns a new list with the
// same column objects, so COLUMNS stays whole and indexOf still finds them.
chooseOne(document.getElementById('up'), COLUMNS.toSpliced(0, 1), (column) => {
  up = column;
  draw();
});

document.getElementById('sentences').append(
  ...SENTENCES.map(({ text, hasReason, answer }) => {
    const reply = make('p', { ariaLive: 'polite' });
    const buttons = KINDS.map((kind) => {
      const button = make('button', { type: 'button' }, both(kind.name));
      // Marks the pressed button and unmarks the other one, so a learner can change their mind.
      // The sentence's own explanation appears only for the matching kind; otherwise the hint to
      // look again does.
      button.addEventListener('click', () => {
        for (const other of buttons) other.setAttribute('aria-pressed', String(other === button));
        reply.replaceChildren(both(kind.hasReason === hasReason ? answer : LOOK_AGAIN));
      });
      return button;
    });
    return make(
      'div',
      { className: 'sentence' },
      make('p', {}, both(text)),
      make('div', { className: 'row' }, ...buttons),
      reply,
    );
  }),
);
const LOOK_AGAIN = {
  ko: '한 번 더 봐요. 이 말에서 점의 자리만으로 알 수 없는 부분이 있나요?',
  en: 'Look again. Is there a part that you can’t tell from where the dots are?',
};
